/*
 * Covers dunning from the choice of the stage to the printed letter. Pure functions come first:
 * the suggested stage, the check of dates and the texts. The tests on the Dunning fixture then
 * save invoices and payments, log letters through DunningEvents and look at what the dunning list,
 * the history and the letter context make of them. The present day is passed in as TODAY, so
 * results do not depend on the clock. Logging a letter changes later answers, such as the next
 * letter number and who is a candidate, so the order of calls matters there.
 */
#include "finance/dunning/dunning_context.h"
#include "finance/dunning/dunning_events.h"
#include "finance/dunning/dunning_list.h"
#include "parties/companies.h"
#include "pdf/letter/letter.h"
#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr Date day(int month, int day)
{
    return {std::chrono::year(2026), std::chrono::month(unsigned(month)), std::chrono::day(unsigned(day))};
}
constexpr Date TODAY = day(3, 31);
// Days to wait before the next stage, added up from the due date: stage 2 after 10 days, stage 3
// after 10 + 14 = 24, stage 4 after 45.
const DunningDays DAYS{{10, 14, 21}};

TEST(DunningStage, FollowsTheDaysOverdue)
{
    // TODAY is March 31, so a due date of March 22 is 9 days overdue and one short of stage 2,
    // while March 21 reaches it. A deadline already granted holds the stage back through its last
    // day, even if enough days have passed; with March 30 it has run out.
    struct {
        const char* due;
        int current;
        const char* next_due;
        int stage;
        const char* reason;
    } const cases[] = {
        {"", 0, "", 0, "Kein Fälligkeitsdatum"},
        {"bald", 0, "", 0, "Ungültiges Fälligkeitsdatum"},
        {"2026-03-31", 0, "", 0, "Noch nicht fällig"},
        {"30.03.2026", 0, "", 1, "1 Tage überfällig"},
        {"2026-03-22", 1, "", 1, "Wartet auf Stufe 2 (benötigt 10 Tage, aktuell 9)"},
        {"2026-03-21", 1, "", 2, "10 Tage überfällig"},
        {"2026-03-21", 1, "2026-03-31", 1, "Wartefrist bis 2026-03-31 läuft"}, // he may still pay today
        {"2026-03-07", 2, "2026-03-30", 3, "24 Tage überfällig"},
        {"2026-02-14", 3, "", 4, "45 Tage überfällig"},
        {"2026-01-01", 4, "", 4, "Höchste Mahnstufe erreicht"},
    };
    for (const auto& [due, current, next_due, stage, reason] : cases) {
        const auto suggestion = suggest_stage(due, current, next_due, DAYS, TODAY);
        EXPECT_EQ(suggestion.stage, stage) << due;
        EXPECT_EQ(suggestion.reason, reason) << due;
    }
}

TEST(DunningLetterDates, MustFollowEachOther)
{
    // An invoice due on the day of the letter is not overdue yet, and the new deadline has to lie
    // after that day. The due date is checked first, then the deadline.
    struct {
        const char *due, *deadline, *problem;
    } const cases[] = {
        {"", "2026-04-07", "Rechnungsfälligkeit fehlt"},
        {"2026-03-31", "2026-04-07", "Mahnung ist erst nach"},
        {"2026-03-30", "x", "Neue Zahlungsfrist fehlt"},
        {"2026-03-30", "2026-03-31", "Neue Zahlungsfrist muss nach"},
        {"2026-03-30", "07.04.2026", ""},
    };
    for (const auto& [due, deadline, problem] : cases)
        EXPECT_THAT(check_letter_dates(due, TODAY, deadline), StartsWith(problem)) << due << deadline;
}

class Dunning : public FinanceTest {
protected:
    // Returns the invoice numbers in the order of the list, so a test can move the day without
    // touching the stored data.
    std::vector<std::string> numbers(DunningMode mode, Date today = TODAY) const
    {
        std::vector<std::string> result;
        for (const auto& item : list_dunning_items(store_, repository_, DAYS, {mode, {}}, today))
            result.push_back(item.item.number);
        return result;
    }
};

TEST_F(Dunning, NobodyIsRemindedWhileHeHasTime)
{
    // Of the three, RE-7 is overdue and unpaid, RE-8 is not due before December and RE-9 is paid
    // in full.
    save(invoice("RE-7", 100, "2026-03-15"));
    save(invoice("RE-8", 100, "2026-12-15"));
    save(invoice("RE-9", 100, "2026-03-15"));
    pay("RE-9", 100);
    EXPECT_THAT(numbers(DunningMode::candidates), testing::ElementsAre("RE-7"));

    DunningEvents events(store_);
    EXPECT_EQ(events.next_letter_number("RE-7", "RE-7", 1), "M1-RE-7");
    // The customer was given thirty days, more than the stage's own ten.
    events.log_letter({"RE-7", 1, Decimal(5), {}, Decimal(105), add_days(TODAY, 30), {}}, DAYS, TODAY);
    // Stage 1 has been sent once, so another letter of that stage needs a number of its own.
    EXPECT_EQ(events.next_letter_number("RE-7", "RE-7", 1), "M1-RE-7-R2");
    EXPECT_THAT(numbers(DunningMode::in_dunning), testing::ElementsAre("RE-7"));
    // Thirty days after March 31 is April 30, which still belongs to the customer; he becomes a
    // candidate the day after.
    EXPECT_TRUE(numbers(DunningMode::candidates, add_days(TODAY, 30)).empty());
    EXPECT_FALSE(numbers(DunningMode::candidates, add_days(TODAY, 31)).empty());

    const auto history = events.get_history("RE-7");
    ASSERT_EQ(history.size(), 1u);
    EXPECT_EQ(history[0].total_due, Decimal(105));
    EXPECT_EQ(history[0].deadline, "30.04.2026");
    // The entry is dated with the day that was passed in.
    EXPECT_THAT(history[0].created_at, StartsWith(to_iso(TODAY)));
}

TEST_F(Dunning, AnInvoiceWhoseNumberIsOnlyDigitsHasItsOwnCase)
{
    run("INSERT INTO dunning_cases (invoice_id, stage) VALUES ('0014', 1)"); // kept as 14
    // Each would suffer if it were kept as a number: 0014 loses its zeros, 2026.10 becomes 2026.1,
    // both numbers with an E exceed the range of a double and turn into infinity, and the long one
    // loses its last digit. The 7 is the harmless case.
    const std::vector<std::string> dunned
        = {"0014", "2026.10", "7", "2026E305", "2026E306", "20260000000000000001"};
    // Saved but not dunned: if 2026.10 were shortened, its case would end up with this invoice.
    save(invoice("2026.1", 100, "2026-03-15"));
    for (const auto& number : dunned)
        save(invoice(number, 100, "2026-03-15"));
    for (const auto& number : dunned)
        DunningEvents(store_).log_letter(
            {number, 2, {}, {}, Decimal(100), add_days(TODAY, 10), {}}, DAYS, TODAY);
    const auto states = read_dunning_states(store_);
    // Six states for six numbers. The case inserted by hand for 0014 has to be raised from stage 1
    // to 2 rather than joined by a second one.
    EXPECT_EQ(states.size(), dunned.size());
    for (const auto& number : dunned) {
        ASSERT_TRUE(states.contains(number)) << number;
        EXPECT_EQ(states.at(number).stage, 2) << number;
        EXPECT_EQ(DunningEvents(store_).get_history(number).size(), 1u) << number;
    }
}

TEST(DunningSettings, OnlyTheUsersOwnWordsReplaceTheShippedOnes)
{
    const test::TemporaryAppData data;
    // Reads the settings as if the given text had been stored for stage 1. An empty result means
    // that no text of the user's own is in force.
    const auto own_intro = [](const std::string& stored) {
        return read_dunning_settings({{"dunning", {{"defaults", {{"dunning_intro_text_stage1", stored}}}}}})
            .of(1)
            .intro_text;
    };
    for (const auto* language : {"de", "en"})
        EXPECT_EQ(own_intro(default_dunning_intro(1, language)), "") << language;
    EXPECT_EQ(own_intro("Bitte zahlen."), "Bitte zahlen.");
}

TEST(DunningSettings, NameWhatTheCustomerWouldReadInBraces)
{
    // Single and double braces are both accepted, spaces within a name are not. A brace that is
    // never closed is reported up to the end of its line.
    const std::pair<const char*, const char*> cases[]
        = {{"{invoice_number} bis {{deadline}}, {total_due}", ""}, {"Zahlen Sie bis {Frist}.", "{Frist}"},
            {"{deadline} und {open amount}", "{open amount}"}, {"bis {deadline\nGruß", "{deadline"}};
    for (const auto& [text, unknown] : cases)
        EXPECT_EQ(unknown_dunning_placeholder(text), unknown) << text;
}

TEST(DunningSettings, EveryStageHasItsWords)
{
    // Both an unpaid and a partly paid invoice are tried, since the wording depends on whether
    // something has been paid.
    for (const auto* language : {"de", "en"})
        for (int stage = 1; stage <= LAST_STAGE; ++stage)
            for (const Decimal paid : {0, 1})
                EXPECT_THAT(default_dunning_intro(stage, language, paid), Not(HasSubstr("STAGE")))
                    << language;
}

TEST_F(Dunning, TheLetterClaimsWhatIsOwedInItsOwnLanguage)
{
    EXPECT_EQ(read_dunning_settings().of(2).intro_text, "") << "a shipped text is nobody's own";

    auto snapshot = invoice("RE-7", 1000, "2026-03-01");
    snapshot["payment"] = {{"remittance_info", "Projekt 4"},
        {"bank", {{"iban", "DE02120300000000202051"}, {"account_holder", "Wir"}}}};
    // The logo has to exist in the data folder; the snapshot names it relative to data, and the
    // letter gets it as a file URL.
    test::write_text(data_.root() / "data/assets/logos/wir.png", "png");
    snapshot["seller"] = {{"name", "Wir OHG"}};
    snapshot["paths"] = {{"logo", "assets/logos/wir.png"}};
    const LetterTerms terms{.stage = 2,
        .deadline = day(4, 7),
        .fee = Decimal(5),
        .interest_mode = InterestMode::annual_rate,
        .interest_rate = Decimal(5),
        .interest = default_interest(Decimal(1000), Decimal(5), 30),
        .closing_text = default_dunning_closing("de")};
    const DunnedInvoice dunned{"RE-7", "RE-7", Decimal(1000), "M2-RE-7"};
    const auto german = build_dunning_context(snapshot, dunned, terms, "de", TODAY);
    // 1000 at 5 percent for 30 of 365 days is 4.11. With the fee of 5 that makes 1009.11, which
    // also replaces the amount due, so the letter shows one sum throughout.
    EXPECT_EQ(number_at(german, "dunning.interest_amount"), 4.11);
    EXPECT_EQ(number_at(german, "dunning.total_due"), 1009.11);
    EXPECT_EQ(number_at(german, "amounts.amount_due"), 1009.11);
    // Stage 2 is the first one called Mahnung in the letter.
    EXPECT_EQ(text_at(german, "dunning.stage_label"), "1. Mahnung");
    EXPECT_THAT(text_at(german, "texts.intro_text"), HasSubstr("bis zum 07.04.2026"));
    EXPECT_THAT(text_at(german, "texts.footer_text"), testing::EndsWith("Mit freundlichen Grüßen\nWir OHG"));
    EXPECT_TRUE(flag_at(german, "qr_epc_enabled"));
    EXPECT_THAT(text_at(german, "paths.logo"), StartsWith("file://"));
    // The invoice's own remittance text gives way to the letter number, by which the payment can
    // be assigned.
    EXPECT_TRUE(text_at(german, "payment.remittance_info").empty());
    EXPECT_EQ(text_at(german, "payment.payment_reference"), "M2-RE-7");

    // The terms hold the shipped text for an invoice without payments. It has to be recognised as
    // such and replaced by the one that mentions the incomplete payment.
    auto in_part = dunned;
    in_part.paid = Decimal(400);
    auto shown = terms; // before the payment came
    shown.intro_text = default_dunning_intro(2, "de");
    EXPECT_THAT(text_at(build_dunning_context(snapshot, in_part, shown, "de", TODAY), "texts.intro_text"),
        HasSubstr("\n\nIhre Zahlung ist bisher noch nicht vollständig eingegangen."));

    auto own = terms;
    // The user's own text is kept, both kinds of braces are filled in, and the amounts follow the
    // English notation.
    own.intro_text = "{{open_amount}} und {total_due} zu {invoice_number}";
    const auto english = build_dunning_context(snapshot, dunned, own, "en", TODAY);
    EXPECT_EQ(text_at(english, "texts.intro_text"), "1,000.00 und 1,009.11 zu RE-7");
}

TEST_F(Dunning, TheLetterBeginsWithTheSumOfTheInvoice)
{
    // The invoice is over 1000 with 400 prepaid, so the letter starts at 600. Credit notes,
    // cancellations and payments are subtracted and a correction by changes is added; the result
    // is printed, followed by the fee of 5 and the total. Row 4: 600 - 100 - 150 = 350, and 355
    // with the fee. Without deductions there is no subtotal.
    struct {
        const char *number, *variant, *effect;
        double sum, paid;
        std::vector<std::string> amounts; // the last is the total
    } const cases[] = {
        {"1", "", "", 0, 0, {"600,00", "5,00", "605,00"}},
        {"2", "", "", 0, 150, {"600,00", "−150,00", "450,00", "5,00", "455,00"}},
        {"3", "CREDIT_NOTE", "", 100, 0, {"600,00", "−100,00", "500,00", "5,00", "505,00"}},
        {"4", "CREDIT_NOTE", "", 100, 150, {"600,00", "−100,00", "−150,00", "350,00", "5,00", "355,00"}},
        {"5", "CANCELLATION_INVOICE", "", 250, 0, {"600,00", "−250,00", "350,00", "5,00", "355,00"}},
        {"6", "CORRECTION_INVOICE", "CHANGES", 50, 0, {"600,00", "50,00", "650,00", "5,00", "655,00"}},
    };
    for (const auto& [number, variant, effect, sum, paid, amounts] : cases) {
        const auto id = std::string("RE-") + number;
        auto snapshot = invoice(id, 1000);
        snapshot["prepayments"] = {{{"amount_gross", 400.0}}};
        save(snapshot);
        if (sum > 0) {
            // The second document refers to the invoice through its preceding number. It has to be
            // saved before the open items are read.
            auto other = invoice(std::string("GS-") + number, sum);
            other["meta"]["preceding_effect"] = effect;
            other["invoice"].update({{"invoice_variant", variant}, {"preceding_number", id}});
            save(other);
        }
        if (paid > 0)
            pay(id, paid);
        // The open sum comes from the stored documents and payments, not from the snapshot, and is
        // handed to the letter together with what it is made up of.
        const auto payment = OpenItems(store_, repository_).find(id).value().payment;
        const auto context = build_dunning_context(snapshot,
            {id, id, payment.open(), "M1-" + id, payment.paid, payment.bank_fees, payment.claim},
            {.deadline = day(4, 7), .fee = Decimal(5)}, "de", TODAY);
        const auto letter = pdf::build_letter(context, pdf::LetterKind::dunning, pdf::LetterLanguage("de"));
        // The lines of the claim and the totals are joined in the order in which they are printed.
        std::vector<std::string> printed;
        for (const auto* rows : {"claims", "totals"})
            for (const auto& row : letter[rows])
                printed.push_back(text_at(row, "amount"));
        EXPECT_EQ(printed, amounts) << variant << paid;
    }
}

TEST_F(Dunning, TheMoneyIsWantedOnTodaysAccount)
{
    const std::string former = "DE02120300000000202051", today = "DE89370400440532013000";
    parties::Companies(store_).upsert_company(
        {.name = "Wir", .city = "Kiel", .hr_no = "HRA 7", .legal_form = "OHG", .iban = today});
    // The account is replaced only if the company still goes by the seller's name and the invoice
    // shows the seller's former account. A different account in the invoice is kept, and so is
    // that of a seller with another name.
    const struct {
        const char* seller;
        std::string account; // in the invoice
        std::string wanted;
    } cases[] = {{"Wir", former, today}, {"Wir", "DE02500105170137075030", "DE02500105170137075030"},
        {"Wir GbR", former, former}};
    for (const auto& [seller, account, wanted] : cases) {
        auto snapshot = invoice("RE-7", 1000);
        snapshot["seller"] = {{"name", seller}, {"iban", former}, {"city", "Ulm"}};
        snapshot["payment"] = {{"bank", {{"iban", account}, {"bic", "BYLADEM1001"}, {"name", "Altbank"}}}};
        take_present_account(snapshot, store_);
        EXPECT_EQ(text_at(snapshot, "payment.bank.iban"), wanted) << seller;
        // The old BIC must not stay next to the new IBAN, as it belongs to the former bank.
        EXPECT_EQ(text_at(snapshot, "payment.bank.bic").empty(), wanted == today) << "that of the former";
        EXPECT_EQ(text_at(snapshot, "payment.bank.account_holder"), wanted == today ? "Wir OHG" : "");
        EXPECT_EQ(text_at(snapshot, "seller.city"), "Ulm") << "who wrote the invoice";
    }

    // The name is the same, but the VAT IDs differ, so the present company is not the one that
    // wrote the invoice, and its account must not be put in.
    parties::Companies(store_).upsert_company({.name = "Wir", .vat_id = "DE811907980", .iban = today});
    auto of_former_owner = invoice("RE-8", 1000);
    of_former_owner["seller"] = {{"name", "Wir"}, {"vat_id", "DE136695976"}, {"iban", former}};
    of_former_owner["payment"] = {{"bank", {{"iban", former}}}};
    take_present_account(of_former_owner, store_);
    EXPECT_EQ(text_at(of_former_owner, "payment.bank.iban"), former);
}

}
}
