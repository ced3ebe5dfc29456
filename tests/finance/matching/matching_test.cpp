/*
 * Checks how bank bookings are matched to the invoices and received documents they pay, from
 * finding a number in a purpose text, through scoring, to writing the links. The first tests call
 * the number index and the scoring directly with tables of inputs. The others save invoices,
 * parties and bookings in a store, then ask either from the booking's side for proposals or from
 * the invoice's side for a payment still waiting. Both answers depend on the links, statuses and
 * archived invoices stored at that moment, so they are asked for anew after a change. Where a loop
 * reuses one store, its bookings are deleted between cases, since a leftover would answer for the
 * next one.
 */
#include "einvoice/incoming/incoming_documents.h"
#include "finance/matching/number_index.h"
#include "finance/matching/reconciliation_queue.h"
#include "finance/matching/vendor_suggestion.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "support/finance_fixture.h"

namespace orvedo::finance {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A number must be recognised in other spellings without being read out of amounts, dates or
// longer numbers. A long one such as RE-2026-0040 may have its hyphens replaced by spaces or
// dropped, while the short RE-1 is not found in "RE 1".
TEST(NumberIndex, FindsWholeNumbersHoweverTheyAreWritten)
{
    // The false rows guard the limits of joining and splitting digits. Joining "RE-2026-10 3 %
    // Skonto" would give RE-2026-103, and taking 12 out of "12,50" or "12.03.2026" would turn an
    // amount or a date into an invoice. A bare 12 is found in "Rechnung 12 EUR 1.119,00" but not
    // in "Zahlung 12 EUR", where it is the sum itself. An empty number matches nothing.
    struct {
        const char *number, *purpose;
        bool found;
    } const cases[] = {
        {"RE-2026-0040", "Rechnung RE 2026 0040 vom 3.3.", true},
        {"RE-2026-0040", "SVWZ+re20260040", true},
        {"RE-2026-0040", "RE-2026-00401", false},
        {"RE-1", "RE-1 danke", true},
        {"#1070", "Rechnung #1070", true},
        {"#1070", "Rechnung 1070 danke", true},
        {"#1070", "Rechnung 1070,50", false},
        {"#1070", "10.70 1070 EUR", false},
        {"#12070", "Rechnung 12070", true},
        {"12070", "12069, 12070 danke", true},
        {"Nr. 1070", "Rechnungsnr. 1070", true},
        {"Nr. 1070", "Rechnung 1070", true},
        {"Nr. 1070", "Wartung 10.70", false},
        {"2027/1070", "Rechnung 2027/1070.", true},
        {"2027-1070", "RE 2027-1070", true},
        {"2027.1070", "2027.1070", true},
        {"2027 1070", "Rechnung 2027 1070 vom", true},
        {"RE-1", "RE-10", false},
        {"RE-1", "RE 1", false},
        {"RE-1", "RE-1-2", false},
        {"RE-2026-101", "RE-2026-10 1.297,10 RE-2026-11 1.309,00", false},
        {"RE-2026-103", "RE-2026-10 3 % Skonto", false},
        {"RE-2026-150", "RE-2026-1 50 EUR", false},
        {"RE-2026-0040", "RE-2026-00 40 EUR 119", true},
        {"RE-7", "M2-RE-7", true},
        {"12", "Rechnung 12", true},
        {"12", "Zahlung vom 12.03.2026", false},
        {"12", "Zahlung 12,50", false},
        {"12", "Zahlung 12 EUR", false},
        {"12", "Rechnung 12 EUR 1.119,00", true},
        {"3", "Rechnung 12 abzgl. 3 % Skonto", false},
        {"60", "Beitrag 60 EUR 2026", false},
        {"60", "Beitrag 60 EUR 24.12.26", false},
        {"RE-7", "RE-7 EUR 119", true},
        {"20260040", "Nr. 20260040.", true},
        {"20260040", "Nr. 2026 0040", false},
        {"2026001", "M1-2026001", true},
        {"2026001", "2026002/2026001", true},
        {"2026001", "RE2026001", true},
        {"2026001", "2026001 EUR 119,00", true},
        {"2026001", "RE 2026001.12.03.26", true},
        {"2026001", "12026001", false},
        {"12032026", "12.03.2026", false},
        {"119000", "1190,00", false},
        {"119000", "119000,00 EUR", false},
        {"2026/0042", "M1-2026/0042", true},
        {"2026-03", "Miete 2026-03-15.", false},
        {"0014", "M2-0014", true},
        {"0014", "2-0014", false},
        {"RE-2026-K1001-T1-01-M", "RE-2026-K1001-T1-01-M", true},
        {"RE-2026-K1001-T1-01-M", "Rechnung RE-2026-K10 01-T1-01-M vom", true},
        {"", "egal", false},
    };
    for (const auto& [number, purpose, found] : cases) {
        // A new index for each row keeps the number of one case from being found in the text of
        // another.
        NumberIndex index;
        // The 7 is an arbitrary key, since only whether anything was found is checked.
        index.add(number, 7);
        EXPECT_EQ(!index.find(purpose).empty(), found) << number << " in " << purpose;
    }
}

// The rows fix the weights. An exact amount gives 35, a close one 20, the number 60, and a part or
// an excess nothing. Another IBAN takes 40 away, so 35 + 60 - 40 = 55. The total stays within 0
// and 100: a part from a foreign account ends at 0 and not at -40. Another currency ends the
// scoring with 0 and a single reason, even where number and IBAN agree.
TEST(MatchScore, AddsWhatAgrees)
{
    // The one invoice that every row is measured against, so 119.04 counts as close, 50 as a part
    // and 200 as neither.
    const MatchSide invoice{119, "EUR", "DE1", "Müller GmbH"};
    struct {
        MatchSide payment;
        bool number;
        int score;
        std::vector<std::string> reasons;
    } const cases[] = {
        {{119, "EUR", "", ""}, true, 95, {"AMOUNT_EXACT", "INVOICE_NO_EXACT"}},
        {{119.04, "EUR", "", ""}, true, 80, {"AMOUNT_CLOSE", "INVOICE_NO_EXACT"}},
        {{50, "EUR", "", ""}, true, 60, {"PARTIAL_PAYMENT", "INVOICE_NO_EXACT"}},
        {{200, "EUR", "", ""}, true, 60, {"INVOICE_NO_EXACT"}},
        {{119, "EUR", "", ""}, false, 35, {"AMOUNT_EXACT"}},
        {{119, "CHF", "DE1", ""}, true, 0, {"CURRENCY_MISMATCH"}},
        {{119, "EUR", "DE2", ""}, true, 55, {"AMOUNT_EXACT", "INVOICE_NO_EXACT", "CONFLICT_IBAN"}},
        {{119, "EUR", "DE1", "MÜLLER"}, true, 100,
            {"AMOUNT_EXACT", "INVOICE_NO_EXACT", "IBAN_MATCH", "NAME_SIMILAR"}},
        {{5, "EUR", "DE2", ""}, false, 0, {"PARTIAL_PAYMENT", "CONFLICT_IBAN"}},
    };
    for (const auto& [payment, number, score, reasons] : cases) {
        const auto match = score_match(payment, invoice, number);
        EXPECT_EQ(match.score, score) << payment.amount;
        // The order of the reasons is compared too: amount, number, IBAN, name.
        EXPECT_EQ(match.reasons, reasons) << payment.amount;
    }
}

// Banks often write names in capitals and without accents. An umlaut may arrive as two letters, as
// in JOERG for Jörg, while letters such as Ł, ş, İ and Đ arrive as their plain base letter.
TEST(MatchScore, KnowsNamesAsBanksWriteThem)
{
    for (const auto& [name, payer] :
        {std::pair("André Schulz", "ANDRE SCHULZ"), {"Łukasz Gołąb", "LUKASZ GOLAB"},
            {"Ayşe Yılmaz", "AYSE YILMAZ"}, {"İpek Çelik", "IPEK CELIK"}, {"Jörg Đurić", "JOERG DURIC"}})
        EXPECT_THAT(
            score_match({1, "EUR", "", payer}, {2, "EUR", "", name}, false).fields, ElementsAre("name"))
            << name;
}

TEST(MatchScore, ItsReasonsAreSaidInGerman)
{
    EXPECT_EQ(match_reasons_text({"PARTIAL_PAYMENT", "CONFLICT_IBAN"}), "Teilzahlung, andere IBAN");
}

// Gives the tests below short ways to ask the services about the store. Nothing is cached here:
// each helper reads the store again, so its answer includes links made just before.
class Matching : public FinanceTest {
protected:
    std::vector<TransactionRow> rows() const { return list_transactions(store_, profile_); }
    Proposals proposals() const
    {
        return BankMatchingService(store_, repository_).get_all_proposals(profile_);
    }
    // Proposals are collected from the current rows and then linked in one go. Two bookings can
    // both be safe for the same invoice when collected; the second is then counted as skipped once
    // the first has paid it.
    BatchResult take_over()
    {
        return link_safe_proposals(store_, repository_, collect_safe_proposals(rows(), proposals()));
    }
    std::string status(const std::string& invoice) const
    {
        // value() throws if the open items do not know the invoice, so a mistyped number fails the
        // test instead of yielding an empty status.
        return payment_code(OpenItems(store_, repository_).find(invoice).value().payment.status);
    }
    static Json purpose(const char* text) { return {{"purpose", text}}; }
};

// A booking is linked without asking only if one invoice fits it clearly. Two named invoices, a
// part payment and a sum above what is open are left for review.
TEST_F(Matching, TakesOverOnlyWhatIsBeyondDoubt)
{
    save(invoice("RE-2026-0001", 119));
    save(invoice("RE-2026-0002", 119));
    save(invoice("RE-2026-0010", 50));
    // The sum fits either of the two invoices named, so neither may be chosen automatically.
    const auto both = book(119, purpose("RE-2026-0001 oder RE-2026-0002"));
    const auto first = book(50, purpose("Rechnung RE 2026 0010"));
    // Names the same invoice with the same sum as the booking before, so only one of the two can
    // be linked later.
    const auto second = book(50, purpose("noch einmal RE-2026-0010"));
    const auto part = book(20, purpose("Anzahlung RE-2026-0002"));
    save(invoice("RE-2026-0011", 60));
    // An ignored booking must stay out of the takeover, although its number and sum fit an open
    // invoice exactly. Were it taken, two links would be counted below instead of one.
    run("UPDATE bank_transactions SET status = 'IGNORED' WHERE id = ?", {book(60, purpose("RE-2026-0011"))});
    const auto found = proposals();
    EXPECT_EQ(queue_class(found, both), QueueClass::review);
    EXPECT_EQ(queue_class(found, first), QueueClass::auto_safe);
    EXPECT_EQ(queue_class(found, part), QueueClass::review);
    // The suggestion is limited by the booking: 20 of the 119 that are open.
    EXPECT_EQ(found.at(part)[0].suggested_allocation_amount, 20);
    EXPECT_STREQ(found.at(part)[0].confidence_level(), "MEDIUM");
    const auto newest = rows().front();
    // Asking for a single booking must give as many proposals as asking for all of them at once.
    EXPECT_EQ(BankMatchingService(store_, repository_).get_proposals_for_transaction(newest).size(),
        found.at(newest.id).size());
    // No booking has the id 999. One without proposals is classed as manual, so the lookup must
    // cope with an id that is absent.
    EXPECT_EQ(queue_class(found, 999), QueueClass::manual);

    save(invoice("RE-2026-0012", 70));
    save(invoice("RE-2026-0013", 30));
    // 70 is exactly the sum of the first invoice, but the text names a second one too, which makes
    // it doubtful.
    const auto of_two = book(70, purpose("RE-2026-0012, RE-2026-0013"));
    // Leaves 20 of 30 open. The next booking of 30 equals the full sum but exceeds the rest, so it
    // needs review.
    pay("RE-2026-0013", 10);
    const auto beyond_open = book(30, purpose("RE-2026-0013"));
    EXPECT_EQ(queue_class(proposals(), of_two), QueueClass::review);
    EXPECT_EQ(queue_class(proposals(), beyond_open), QueueClass::review);

    const auto result = take_over();
    EXPECT_EQ(result.linked, 1);
    EXPECT_EQ(result.skipped, 1);
    EXPECT_EQ(status("RE-2026-0010"), "PAID");
    EXPECT_EQ(status("RE-2026-0001"), "OVERDUE");
    const BankLinks links(store_);
    // Either of the two equal bookings may have won, so their links are added up and must come to
    // one.
    EXPECT_EQ(links.get_links_for_bank_tx(first).size() + links.get_links_for_bank_tx(second).size(), 1u);
    // A second run finds nothing safe left, so repeating the takeover creates no double links.
    EXPECT_EQ(take_over().linked, 0);
}

// Asks from the invoice's side whether money that names it is still unassigned. What counts is the
// unlinked rest of a booking, not its full sum.
TEST_F(Matching, FindsThePaymentThatNobodyHasLinked)
{
    for (const auto* number : {"RE-2026-0001", "RE-2026-0002", "RE-2026-0003"})
        save(invoice(number, 119));
    // Gives the cents still free on the payment found, or 0 if none is found. Open item and
    // payment are both looked up again on each call, since the links in between change the result.
    const auto left = [&](const char* id) {
        const auto item = OpenItems(store_, repository_).find(id).value();
        const auto payment = find_waiting_payment(store_, repository_, item);
        return payment ? payment->open_cents() : 0;
    };
    const auto payment = book(357, purpose("RE-2026-0001, RE-2026-0002"));
    EXPECT_EQ(left("RE-2026-0003"), 0);
    BankLinks(store_).create_bank_tx_link(payment, "RE-2026-0001", 119);
    // 357 less the 119 just linked leaves 238.00, written in cents.
    EXPECT_EQ(left("RE-2026-0002"), 238'00);
    // Uses up the rest of the booking. Its text still names RE-2026-0002, but with nothing left it
    // must no longer be offered.
    BankLinks(store_).create_bank_tx_link(payment, "RE-2026-0003", 238);
    EXPECT_EQ(left("RE-2026-0002"), 0);
    const auto ignored = book(119, purpose("RE-2026-0002"));
    run("UPDATE bank_transactions SET status = 'IGNORED' WHERE id = ?", {ignored});
    EXPECT_EQ(left("RE-2026-0002"), 0);

    parties::Customers(store_).upsert_customer(
        {.customer_number = "K-7", .name = "Müller", .bank_iban = "DE02120300000000202051"});
    // The customer's known IBAN differs from this one. The number in the text is enough to find
    // the payment all the same.
    book(20, {{"purpose", "RE-2026-0002"}, {"counterparty_iban", "DE89370400440532013000"}});
    EXPECT_EQ(left("RE-2026-0002"), 20'00) << "a part, from another account";
}

// Without a number, payer and sum have to decide. An exact sum, or the total of a reminder, counts
// even if booked before the invoice date; a part counts only if booked afterwards.
TEST_F(Matching, FindsThePaymentOfWhoNamesNoNumber)
{
    save(invoice("RE-2026-0001", 119));
    save(invoice("RE-2026-0002", 238));
    // The reminder asks for 119 + 5 = 124, which makes 124 an exact sum as well.
    run("INSERT INTO dunning_events (invoice_id, stage, action, note) VALUES ('RE-2026-0001', 1, 'GENERATED',"
        " '{\"fee_amount\": 5.0, \"interest_amount\": 0.0, \"total_due\": 124.0}')");
    struct {
        const char* what;
        const char* payer;
        double amount;
        const char* day;
        // 238 is refused because it is exactly the sum of the customer's other open invoice, and
        // 0.4 because it is too small to be taken for a part.
        bool found;
    } const cases[] = {{"the exact sum", "MUELLER + SOEHNE", 119, "2026-03-20", true},
        {"the exact sum, before the invoice was written", "Müller & Söhne", 119, "2026-02-20", true},
        {"what the reminder asked for", "Müller & Söhne", 124, "2026-02-20", true},
        {"a part", "Müller & Söhne", 50, "2026-03-20", true},
        {"for something older", "Müller & Söhne", 50, "2026-02-20", false},
        {"what he rounded up", "Müller & Söhne", 0.4, "2026-03-20", false},
        {"his other invoice", "Müller & Söhne", 238, "2026-03-20", false},
        {"another customer", "Schulze", 119, "2026-03-20", false}};
    const auto item = OpenItems(store_, repository_).find("RE-2026-0001").value();
    for (const auto& [what, payer, amount, day, found] : cases) {
        book(
            amount, {{"purpose", "Rechnung vom 10.1."}, {"counterparty_name", payer}, {"booking_date", day}});
        EXPECT_EQ(find_waiting_payment(store_, repository_, item).has_value(), found) << what;
        run("DELETE FROM bank_transactions");
    }
}

// The payer may be known by the name on the invoice, the customer's present name or a former one.
// A third party such as an insurer is accepted if the purpose holds the full name.
TEST_F(Matching, KnowsWhoHasPaidByEachOfHisNames)
{
    save(invoice("RE-2026-0001", 119)); // of "Müller & Söhne"
    // Both names go to the same customer number, so the second replaces the first. "LENA VOSS" is
    // expected to match even so, which requires that former names are kept.
    for (const auto* name : {"Lena Voß", "André Schulz"})
        parties::Customers(store_).upsert_customer({.customer_number = "K-7", .name = name});
    struct {
        const char* what;
        const char *payer, *purpose;
        bool found;
    } const cases[] = {{"his account with his wife", "ANDRE U. EVA SCHULZ", "Wartung", true},
        {"his name on the invoice", "MUELLER", "Wartung", true},
        {"his last name first", "SCHULZ,ANDRE", "Wartung", true},
        {"his name before", "LENA VOSS", "Wartung", true},
        {"an insurer", "Alpha Versicherung AG", "Schaden 4712 SCHULZ, ANDRE", true},
        {"an insurer, for another one", "Alpha Versicherung AG", "Schaden 4712 Andre Schulze", false},
        {"a namesake", "Eva Schulz", "Wartung", false}};
    const auto item = OpenItems(store_, repository_).find("RE-2026-0001").value();
    for (const auto& [what, payer, purpose, found] : cases) {
        book(119, {{"purpose", purpose}, {"counterparty_name", payer}});
        EXPECT_EQ(find_waiting_payment(store_, repository_, item).has_value(), found) << what;
        run("DELETE FROM bank_transactions");
    }
}

// For a family, a person with that last name is enough; for a named couple, it must be one of the
// two. Ott is not found inside CHARLOTTE, and a company called Müller is not the Müller family.
TEST_F(Matching, OneOfAFamilyPaysForAll)
{
    for (const auto& [family, payer, found] : {std::tuple("Familie Petersen", "HANS PETERSEN", true),
             {"Familie Petersen", "HANS PETERS", false}, {"Familie Ott", "CHARLOTTE VOSS", false},
             {"Familie Müller", "MUELLER GMBH", false}, {"Müller Bau GmbH", "MUELLER GMBH", false},
             {"Anna und Max Muster", "MUSTER, ANNA", true}, {"Anna und Max Muster", "EVA MUSTER", false}}) {
        auto own = invoice("RE-2026-0001", 119);
        own["buyer"] = {{"name", family}};
        // The number stays the same in every round, so saving replaces the buyer. The open item is
        // therefore read again below.
        save(own);
        book(119, {{"purpose", "Wartung"}, {"counterparty_name", payer}});
        const auto item = OpenItems(store_, repository_).find("RE-2026-0001").value();
        EXPECT_EQ(find_waiting_payment(store_, repository_, item).has_value(), found) << payer;
        run("DELETE FROM bank_transactions");
    }
}

// A person can pay for the family, but a sum that equals his own open invoice belongs to that one.
// The archived invoices of 60 are made out to the family and to a company, so they must not use up
// what Hans pays for himself.
TEST_F(Matching, WhoPaysForHimselfHasNotPaidForOthersOfHisName)
{
    for (const auto& [number, name, gross, status] :
        {std::tuple("RE-1", "Hans Müller", 60, "FINAL"), {"RE-2", "Familie Müller", 60, "ARCHIVED"},
            {"RE-3", "Hans Müller Bau GmbH", 60, "ARCHIVED"}, {"RE-4", "Familie Müller", 50, "FINAL"}}) {
        auto each = invoice(number, gross);
        each["buyer"] = {{"name", name}};
        each["meta"]["status"] = status;
        save(each);
    }
    // Books one payment, asks, and deletes it again, so the calls below do not affect each other.
    const auto is_asked = [&](const char* invoice, const char* payer, double amount) {
        book(amount, {{"purpose", "Beitrag"}, {"counterparty_name", payer}});
        const auto item = OpenItems(store_, repository_).find(invoice).value();
        const bool found = find_waiting_payment(store_, repository_, item).has_value();
        run("DELETE FROM bank_transactions");
        return found;
    };
    EXPECT_TRUE(is_asked("RE-1", "HANS MUELLER", 60));
    EXPECT_TRUE(is_asked("RE-1", "Müller, Hans", 60));
    // 50 is the family's exact sum, yet it also passes as a part of Hans's own 60. Both invoices
    // may therefore ask about it, as the next line shows.
    EXPECT_TRUE(is_asked("RE-1", "HANS MUELLER", 50));
    EXPECT_TRUE(is_asked("RE-4", "HANS MUELLER", 50));
    EXPECT_FALSE(is_asked("RE-4", "HANS MUELLER", 60)) << "that is his own";
}

// A property manager named after "c/o" in the address addition counts as payer for the customer.
// The case of "c/o" does not matter, and Brückner alone is enough to recognise the longer company
// name.
TEST_F(Matching, FindsThePaymentOfWhoPaysForTheCustomer)
{
    save(invoice("RE-2026-0001", 119));
    const auto item = OpenItems(store_, repository_).find("RE-2026-0001").value();
    book(119, {{"purpose", "Wartung"}, {"counterparty_name", "HAUSVERWALTUNG BRUECKNER GMBH"}});
    for (const auto& [addition, found] :
        {std::pair("2. OG", false), {"c/o Hausverwaltung Brückner", true}, {"Haus 2, C/O Brückner", true}}) {
        // The open item was read before this loop. The result still follows the changed address,
        // so the customer must be read at the time of the search.
        parties::Customers(store_).upsert_customer(
            {.customer_number = "K-7", .name = "WEG Hafenweg 7", .address_addition = addition});
        EXPECT_EQ(find_waiting_payment(store_, repository_, item).has_value(), found) << addition;
    }
    // The later booking of 50 would pass as a part, but the older one of exactly 119 has to win.
    book(50,
        {{"purpose", "Reparatur"}, {"counterparty_name", "Hausverwaltung Brückner GmbH"},
            {"booking_date", "2026-12-31"}});
    EXPECT_EQ(find_waiting_payment(store_, repository_, item).value().amount, 119)
        << "rather than a newer one of another sum";
}

// Many only archive what was paid, and link nothing.
TEST_F(Matching, WhatPaidAnArchivedInvoiceIsForNoOther)
{
    save(invoice("RE-2026-0001", 119));
    for (const auto& [number, gross] : {std::pair("RE-2026-0002", 119), {"RE-2026-0003", 238}}) {
        auto archived = invoice(number, gross);
        archived["meta"]["status"] = "ARCHIVED";
        save(archived);
    }
    struct {
        const char* purpose;
        double amount;
        bool found;
    } const cases[] = {{"Rechnung vom 10.1.", 238, false}, {"RE-2026-0003", 200, false},
        {"RE-2026-0002", 119, false}, {"Rechnung vom 10.1.", 119, true}, {"RE-2026-0003", 119, true}};
    const auto item = OpenItems(store_, repository_).find("RE-2026-0001").value();
    for (const auto& [text, amount, found] : cases) {
        book(amount, {{"purpose", text}, {"counterparty_name", "Müller & Söhne"}});
        EXPECT_EQ(find_waiting_payment(store_, repository_, item).has_value(), found)
            << text << ", " << amount;
        run("DELETE FROM bank_transactions");
    }
}

// Rent: who asks about last month's payment each time is soon answered without reading.
TEST_F(Matching, OfEqualPaymentsOneIsLeftOverWhenThereAreMoreThanArchivedInvoices)
{
    constexpr const char* ACCOUNT = "DE02120300000000202051";
    // Called again with the same number, this overwrites the closing date instead of adding
    // another archived invoice.
    const auto archive = [&](const char* number, const char* closed_on) {
        auto archived = invoice(number, 119);
        archived["meta"].update({{"status", "ARCHIVED"}, {"status_updated_at", closed_on}});
        save(archived);
    };
    const auto pay_on = [&](const char* day) {
        return book(119,
            {{"counterparty_name", "Müller & Söhne"}, {"counterparty_iban", ACCOUNT}, {"booking_date", day}});
    };
    save(invoice("RE-2026-0005", 119));
    const auto item = OpenItems(store_, repository_).find("RE-2026-0005").value();
    for (const auto& [number, paid_on, closed_on] : {std::tuple("RE-2026-0001", "2026-03-05", "2026-03-06"),
             {"RE-2026-0002", "2026-04-05", "2026-04-06"}, {"RE-2026-0003", "2026-05-05", "2026-05-06"}}) {
        pay_on(paid_on);
        archive(number, closed_on);
    }
    // The count must come out the same whether the payer is known by name only or by his account
    // too.
    for (const auto* known_account : {"", ACCOUNT}) {
        parties::Customers(store_).upsert_customer(
            {.customer_number = "K-7", .name = "Müller", .bank_iban = known_account});
        EXPECT_FALSE(find_waiting_payment(store_, repository_, item)) << known_account;
    }
    const auto last = pay_on("2026-06-05");
    // Of the four equal payments, the newest is the one reported as left over.
    EXPECT_EQ(find_waiting_payment(store_, repository_, item).value().id, last);
    // Closed on February 6, before the earliest booking of March 5, so none of these payments can
    // have settled it and the count stays at four against three.
    archive("RE-2026-0004", "2026-02-06"); // paid before the first statement
    EXPECT_EQ(find_waiting_payment(store_, repository_, item).value().id, last);
    // Closed after all four bookings, it now takes up the fourth.
    archive("RE-2026-0004", "2026-12-31");
    EXPECT_FALSE(find_waiting_payment(store_, repository_, item));
}

// Customers often pay with the number they were sent first. A correction is therefore found by the
// number it replaces, and a final invoice by that of its prepayment invoice.
TEST_F(Matching, FindsThePaymentThatNamesWhatTheInvoiceStandsFor)
{
    save(invoice("RE-2026-0001", 119));
    auto correction = invoice("RE-2026-0002", 100);
    correction["meta"]["preceding_effect"] = "REPLACES";
    correction["invoice"].update(
        {{"invoice_variant", "CORRECTION_INVOICE"}, {"preceding_number", "RE-2026-0001"}});
    save(correction);
    save(invoice("RE-2026-0003", 500));
    auto final_invoice = invoice("RE-2026-0004", 1000);
    final_invoice["prepayments"] = {{{"invoice_reference", "RE-2026-0003"}, {"amount_gross", 500.0}}};
    save(final_invoice);
    for (const auto& [named, asks] :
        {std::pair("RE-2026-0001", "RE-2026-0002"), {"RE-2026-0003", "RE-2026-0004"}}) {
        const auto item = OpenItems(store_, repository_).find(asks).value();
        // In the second round the booking of the first is still there, so this also shows that a
        // number unrelated to the final invoice does not lead to it.
        EXPECT_FALSE(find_waiting_payment(store_, repository_, item)) << asks;
        // 119 is neither the 100 of the correction nor the 500 or 1000 of the other two, so the
        // number has to carry the match.
        book(119, purpose(named));
        EXPECT_TRUE(find_waiting_payment(store_, repository_, item)) << asks;
    }
}

TEST_F(Matching, ProposesTheNextInvoiceWhileSomethingIsLeft)
{
    for (const auto* number : {"RE-2026-0001", "RE-2026-0002", "RE-2026-0003"})
        save(invoice(number, 119));
    // 357 is 3 x 119, so each link leaves exactly what the remaining invoices need.
    const auto payment = book(357, purpose("RE-2026-0001, RE-2026-0002, RE-2026-0003"));
    // Proposals must be fetched again for each step: a link lowers the rest of the booking and
    // removes the paid invoice from the list.
    const auto take_first = [&] {
        const auto first = proposals().at(payment).front();
        EXPECT_EQ(first.suggested_allocation_amount, 119);
        BankLinks(store_).create_bank_tx_link(payment, first.invoice_id, first.suggested_allocation_amount);
    };
    take_first();
    EXPECT_EQ(proposals().at(payment).size(), 2u);
    take_first();
    // The text still names three invoices, but two are paid. Only one candidate is left and its
    // sum equals the rest, so the doubt is gone.
    EXPECT_EQ(queue_class(proposals(), payment), QueueClass::auto_safe) << "the rest is the third one's sum";
    take_first();
    EXPECT_THAT(proposals(), IsEmpty());
}

// The discount is judged for each invoice by its own terms. On March 20 the 7 days of the first
// are over, while the 21 days of the others still run, so the sum is 100 + 3 x 97 = 391.
TEST_F(Matching, WhoPaysManyTakesTheDiscountThatEachStillOffers)
{
    const auto numbers = {"RE-2026-0001", "RE-2026-0002", "RE-2026-0003", "RE-2026-0004"};
    for (const auto* number : numbers) {
        auto each = invoice(number, 100); // of March 1, paid on March 20
        // Compares pointers, not text. That works because both come from the same list.
        const bool is_young = number != *numbers.begin();
        each["payment"]["terms_text"]
            = is_young ? "#SKONTO#TAGE=21#PROZENT=3.00#" : "#SKONTO#TAGE=7#PROZENT=5.00#";
        save(each);
    }
    const auto payment = book(391, purpose("RE-2026-0001, RE-2026-0002, RE-2026-0003, RE-2026-0004"));
    // Each link changes how the rest is divided, so the suggestions are taken one at a time.
    for (size_t i = 0; i < numbers.size(); ++i) {
        const auto first = proposals().at(payment).front();
        BankLinks(store_).create_bank_tx_link(payment, first.invoice_id, first.suggested_allocation_amount);
    }
    for (const auto* number : numbers)
        EXPECT_EQ(status(number), "PAID") << number;
}

// Some take their discount off the whole sum: it is a few cents beside that of each.
TEST_F(Matching, EachInvoiceBearsACentOfWhatADiscountOnTheirSumWasRounded)
{
    // Six times 10.17 less 3 % is 59.19, but 9.86 each makes only 59.16, three cents too few. With
    // 10.15 it is the other way round: 59.07 was paid, while 9.85 each makes 59.10. The difference
    // has to be spread in single cents so that all six still end as paid.
    for (const auto& [gross, paid] : {std::pair(10.17, 59.19), {10.15, 59.07}}) {
        std::string names;
        for (const char end : std::string("123456")) {
            auto each = invoice(std::string("RE-2026-000") + end, gross);
            each["payment"]["terms_text"] = "#SKONTO#TAGE=21#PROZENT=3.00#";
            save(each);
            names += text_at(each, "invoice.number") + " ";
        }
        const auto payment = book(paid, purpose(names.c_str()));
        for (int taken = 0; taken < 6; ++taken) {
            const auto first = proposals().at(payment).front();
            BankLinks(store_).create_bank_tx_link(
                payment, first.invoice_id, first.suggested_allocation_amount);
        }
        for (const char end : std::string("123456"))
            EXPECT_EQ(status((std::string("RE-2026-000") + end).c_str()), "PAID") << paid << " " << end;
        // The next pair saves the same six numbers again, so links and bookings of this one must
        // go first.
        run("DELETE FROM bank_tx_links");
        run("DELETE FROM bank_transactions");
    }
}

// The suggestion is the 124 of the reminder and not the 119 of the invoice, so the fee does not
// remain as an unassigned rest. The M1- in front of the number does not hide it.
TEST_F(Matching, TakesWhatAReminderAskedForWhole)
{
    save(invoice("RE-2026-0001", 119));
    run("INSERT INTO dunning_events (invoice_id, stage, action, note) VALUES ('RE-2026-0001', 1, 'GENERATED',"
        " '{\"fee_amount\": 5.0, \"interest_amount\": 0.0, \"total_due\": 124.0}')");
    const auto payment = book(124, purpose("M1-RE-2026-0001"));
    book(124, purpose("M1-RE-2026-0001, noch einmal"));
    ASSERT_EQ(proposals().at(payment).front().suggested_allocation_amount, 124);
    const auto result = take_over();
    EXPECT_EQ(result.linked, 1);
    EXPECT_EQ(result.skipped, 1) << "paid already";
    EXPECT_EQ(status("RE-2026-0001"), "PAID");
}

// The account alone can identify the payer when the text says nothing. The IBAN is stored with
// spaces and booked without, so both must be brought to one form before they are compared.
TEST_F(Matching, KnowsThePayerByHisAccount)
{
    parties::Customer payer{
        .customer_number = "K-7", .name = "Müller", .bank_iban = "DE02 1203 0000 0000 2020 51"};
    payer.id = parties::Customers(store_).upsert_customer(payer);
    save(invoice("RE-2026-0001", 119));
    const auto known = book(119, {{"purpose", "Danke"}, {"counterparty_iban", "DE02120300000000202051"}});
    const auto unknown = book(119, {{"purpose", "Danke"}});
    const auto found = proposals();
    ASSERT_TRUE(found.contains(known));
    // This is 25 above the 35 that an exact sum earns alone, and it is enough for a proposal. The
    // same sum without an account gets none.
    EXPECT_EQ(found.at(known)[0].confidence, 60);
    EXPECT_FALSE(found.contains(unknown));

    // With the id set, the upsert renumbers the existing customer. The invoice still holds K-7, so
    // the account must also be found by way of the former number.
    payer.customer_number = "K-8";
    parties::Customers(store_).upsert_customer(payer);
    EXPECT_TRUE(proposals().contains(known)) << "the invoice has his former number";
}

// Some statements give the user's own account as the counterparty. Taken as the payer's, it would
// contradict the customer's IBAN, cost 40 points and keep a certain match from being safe.
TEST_F(Matching, TheUsersOwnAccountSpeaksAgainstNobody)
{
    const std::string own = "DE02120300000000202051";
    parties::Companies(store_).upsert_company({.name = "Ich", .iban = own});
    parties::Customers(store_).upsert_customer(
        {.customer_number = "K-7", .name = "Müller", .bank_iban = "DE89370400440532013000"});
    save(invoice("RE-2026-0001", 119));
    const auto payment = book(119, {{"purpose", "RE-2026-0001"}, {"counterparty_iban", own}});
    EXPECT_EQ(queue_class(proposals(), payment), QueueClass::auto_safe);

    // One file has named nobody, and the number of the account in each row.
    run("INSERT INTO bank_import_runs (id, file_name, file_hash_sha256) VALUES (1, 'a', 'a')");
    // 0000202051 is the last ten digits of the user's IBAN, so the own account must be known in
    // this short form too. One row is money out and the other money in, both with the same
    // account.
    book(-5, {{"purpose", "Entgelt"}, {"counterparty_iban", "0000202051"}, {"bank_import_run_id", 1}});
    run("UPDATE bank_transactions SET counterparty_iban = '0000202051', bank_import_run_id = 1");
    EXPECT_EQ(queue_class(proposals(), payment), QueueClass::auto_safe);
}

// Money paid out is matched to received documents only. The incoming 80 has the same text and size
// but gets no proposal, and neither does the 3 paid to the vendor's account without a number.
TEST_F(Matching, ProposesReceivedDocumentsForMoneyPaid)
{
    parties::Vendors(store_).upsert_vendor(
        {.vendor_number = "L-1", .name = "Werke", .iban = "DE02120300000000202051"});
    einvoice::IncomingDocuments(store_).upsert_incoming_document({{"id", "in-1"}, {"vendor_number", "L-1"},
        {"invoice_number", "SW-77-2026"}, {"amount_gross", 80.0}, {"currency", "EUR"}});
    const auto paid = book(-80, purpose("SW 77 2026"));
    book(80, purpose("SW 77 2026"));
    const auto other = book(-3, {{"counterparty_iban", "DE02120300000000202051"}});
    const auto found = proposals();
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found.at(paid)[0].invoice_id, "in-1");
    EXPECT_EQ(found.at(paid)[0].target_type, "INCOMING_DOC");

    const auto listed = rows();
    const auto payments = find_payments(listed, found, "in-1");
    ASSERT_EQ(payments.size(), 1u);
    EXPECT_EQ(payments[0].payment->id, paid);

    const auto vendor = vendor_filter(store_, "L-1");
    std::vector<long long> concerned;
    for (const auto& row : rows()) {
        // A booking without proposals is missing from the result, so an empty list stands in for
        // it.
        const auto own = found.find(row.id);
        if (concerns_vendor(row, own == found.end() ? std::vector<MatchingProposal>() : own->second, vendor))
            concerned.push_back(row.id);
    }
    // The 3 belongs to the vendor by its account, while the 80 has no account and belongs by its
    // proposal for his document. The later booking is listed first.
    EXPECT_THAT(concerned, ElementsAre(other, paid));
    EXPECT_EQ(take_over().linked, 1);
    EXPECT_THAT(proposals(), IsEmpty());
}

// A document paid by card has nothing left to pay, but its debit still appears on the statement.
// The gross sum has to serve for matching; once that is linked, a second debit of the same kind
// gets no proposal.
TEST_F(Matching, ProposesWhatWasPaidByCardForItsPayment)
{
    einvoice::IncomingDocuments(store_).upsert_incoming_document(
        {{"id", "in-1"}, {"invoice_number", "OS-1-2026"}, {"amount_gross", 119.0}, {"amount_payable", 0.0},
            {"currency", "EUR"}});
    book(-119, purpose("OS-1-2026"));
    EXPECT_EQ(take_over().linked, 1);
    book(-119, purpose("OS-1-2026"));
    EXPECT_THAT(proposals(), IsEmpty());
}

// Three rents have the same sum and vendor, so only the dates can tell them apart.
TEST_F(Matching, ProposesTheRentOfThatMonth)
{
    const std::string account = "DE02120300000000202051";
    parties::Vendors(store_).upsert_vendor({.vendor_number = "L-1", .name = "Haus", .iban = account});
    for (const auto* day : {"2026-03-01", "2026-04-01", "2026-02-01"}) // in whichever order they came
        einvoice::IncomingDocuments(store_).upsert_incoming_document({{"id", day}, {"vendor_number", "L-1"},
            {"invoice_date", day}, {"amount_gross", 900.0}, {"currency", "EUR"}});
    const auto pay_on = [&](const char* day) {
        return book(
            -900, {{"counterparty_iban", account}, {"counterparty_name", "Haus"}, {"booking_date", day}});
    };
    const auto in_march = pay_on("2026-03-03"), in_april = pay_on("2026-04-03");
    const auto found = proposals();
    std::vector<std::string> order;
    for (const auto& proposal : found.at(in_march))
        order.push_back(proposal.invoice_id);
    // Nearness alone does not decide: on March 3 the rent of April 1 is 29 days away and that of
    // February 1 is 30, yet the earlier one comes first because it was already due.
    EXPECT_THAT(order, ElementsAre("2026-03-01", "2026-02-01", "2026-04-01"));
    const auto listed = rows();
    // Both bookings fit all three documents, so the order of the payments must put that of the
    // right month in front.
    EXPECT_EQ(find_payments(listed, found, "2026-03-01").front().payment->id, in_march);
    EXPECT_EQ(find_payments(listed, found, "2026-04-01").front().payment->id, in_april);
}

// The booking has no IBAN of its own, only one in the profile's raw data. It has to be taken from
// there, without spaces and in capitals.
TEST_F(Matching, SuggestsAVendorFromABookingOfDkb)
{
    parties::Vendors vendors(store_);
    vendors.upsert_vendor({.vendor_number = "L-1", .name = "Stadtwerke"});
    const auto id = book(-80,
        {{"counterparty_name", "Stadtwerke"},
            {"refs_json",
                R"({"csv_profile_id": "dkb_umsatzliste_v1", "dkb": {"iban_raw": "de02 1203 0000 0000 2020 51"}})"}});
    const auto number = "DKB-" + std::to_string(id);
    // Takes the number that would be suggested for this booking, so the suggestion has to move on
    // to the suffix -2 to stay unique.
    vendors.upsert_vendor({.vendor_number = number, .name = "Anderer"});
    const BankTransactions transactions(store_);
    const auto suggestion = suggest_vendor(store_, *transactions.get_bank_transaction(id));
    ASSERT_TRUE(suggestion);
    EXPECT_EQ(suggestion->prefill.vendor_number, number + "-2");
    EXPECT_EQ(suggestion->prefill.iban, "DE02120300000000202051");
    ASSERT_TRUE(suggestion->likely());
    // The existing vendor has no IBAN stored, so it is recognised by its name.
    EXPECT_EQ(suggestion->likely()->vendor_number, "L-1");
    // With neither a name nor an account there is nothing to fill in, so no suggestion is made.
    EXPECT_FALSE(suggest_vendor(store_, *transactions.get_bank_transaction(book(-3))));
}

}
}
