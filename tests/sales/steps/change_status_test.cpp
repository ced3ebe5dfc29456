/*
 * Checks what stops a document from changing its status and what the user is asked beforehand. The
 * fixture saves variants of a complete sample invoice; issue() runs change_status and returns the
 * refusal, while question() collects the facts and words them for a given document. A refusal
 * rests on what is stored, so an altered document must be saved again before issue(), whereas
 * question() sees the one in hand. Both also look at the other invoices in the repository, which
 * makes the order of saving and issuing part of each test.
 */
#include "sales/steps/change_status.h"

#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/legacy/core_files.h"
#include "foundation/paths.h"
#include "foundation/time.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "sales/document/snapshot_model.h"
#include "sales/parties/party_records.h"
#include "sales/rules/numbering.h"
#include "sales/steps/status_questions.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>

namespace orvedo::sales {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class ChangeStatusTest : public testing::Test {
protected:
    // names is the number of the invoice that this one cancels, corrects or credits, order the
    // confirmation it belongs to. The returned document is the one handed to the repository, so
    // tests can go on altering it.
    Json save(const std::string& number, const std::string& status, const std::string& variant = "STANDARD",
        const std::string& names = {}, const Json& prepayments = Json::array(), const std::string& order = {})
    {
        auto invoice = test::sample_invoice();
        set_document_number(invoice, number);
        // The status stands at three places, which have to agree whichever one is read.
        for (const auto* path : {"status", "meta.status", "doc.status"})
            set_path(invoice, path, status);
        set_path(invoice, "invoice.invoice_variant", variant);
        set_path(invoice, "invoice.preceding_number", names);
        invoice["prepayments"] = prepayments;
        set_path(invoice, "reference.source_oc_id", order);
        // A due date of today is neither missing nor past, so it adds nothing to the questions of
        // tests that are about something else.
        set_path(invoice, "invoice.due_date", to_iso(today()));
        repository_.save_document_snapshot(invoice, {.based_on = ""});
        return invoice;
    }
    // The refusal, or nothing.
    std::string issue(const std::string& number, const std::string& to = "FINAL")
    {
        // Only a SalesError becomes text. Any other exception passes through and fails the test.
        try {
            change_status(repository_, {"INVOICE", number, "DRAFT", to});
            return {};
        } catch (const SalesError& refusal) {
            return refusal.what();
        }
    }

    // Asks without changing the status, so the same document can be asked about again after others
    // have been issued.
    std::string question(const Json& document, const std::string& to = "FINAL") const
    {
        return question_before_status(
            repository_, facts_before_status(repository_, document, to), document, to);
    }

    test::TemporaryAppData data_;
    SalesRepository repository_;
};

TEST_F(ChangeStatusTest, ACancellationNeedsTheDownPaymentsOfItsInvoice)
{
    const Json paid = {{{"invoice_reference", "AZ-1"}, {"amount_gross", 119}, {"tax_rate", 19}}};
    save("SR-1", "FINAL", "FINAL_INVOICE", {}, paid);
    // "SR 1" has to find SR-1: a space or a hyphen makes no difference when an invoice is named.
    save("ST-1", "DRAFT", "CANCELLATION_INVOICE", "SR 1");
    EXPECT_THAT(issue("ST-1"), HasSubstr("verrechnet Abschläge, die hier fehlen"));
    save("ST-2", "DRAFT", "CANCELLATION_INVOICE", "SR 1", paid);
    EXPECT_EQ(issue("ST-2"), "");

    auto difference = save("KR-1", "DRAFT", "CORRECTION_INVOICE", "SR 1", paid);
    // A total of -10 makes this correction a mere difference. The invoice keeps its down payments
    // then, and deducting them here again is refused until the list is cleared.
    set_path(difference, "amounts.total_gross", -10);
    repository_.save_document_snapshot(difference);
    EXPECT_THAT(issue("KR-1"), HasSubstr("nur der Unterschied zur Rechnung SR-1"));
    difference["prepayments"].clear();
    repository_.save_document_snapshot(difference);
    EXPECT_EQ(issue("KR-1"), "");
    // KR-1 has no down payments of its own any more, so the search has to go on to the invoice
    // behind it: the refusal names SR-1, not KR-1.
    save("KR-2", "DRAFT", "CORRECTION_INVOICE", "KR-1");
    EXPECT_THAT(issue("KR-2"), HasSubstr("SR-1 verrechnet Abschläge, die hier fehlen"));
}

TEST_F(ChangeStatusTest, ACancelledPartLeavesTheDownPaymentsWithItsInvoice)
{
    const Json paid = {{{"invoice_reference", "AZ-1"}, {"amount_gross", 119}, {"tax_rate", 19}}};
    const auto whole = number_at(save("SR-1", "FINAL", "FINAL_INVOICE", {}, paid), "amounts.total_gross");
    const auto* invoice = "SR-1";
    // Takes the invoice by reference, so pointing the variable at RE-1 further down redirects the
    // later calls.
    const auto cancel = [&](const char* number, double total, const Json& deducted) {
        auto cancellation = save(number, "DRAFT", "CANCELLATION_INVOICE", invoice, deducted);
        set_path(cancellation, "amounts.total_gross", total);
        repository_.save_document_snapshot(cancellation);
        return issue(number);
    };
    // Of the full sum only 100 are cancelled, so the down payments stay with the invoice and may
    // not be listed. The next attempt leaves them out and is issued.
    EXPECT_THAT(cancel("ST-1", 100, paid), HasSubstr("nur ein Teil der Rechnung SR-1"));
    EXPECT_EQ(cancel("ST-2", 100, Json::array()), "");
    // Together with the 100 already cancelled this uses up the invoice, so its last part has to
    // carry the down payments. That depends on ST-2 having been issued before.
    EXPECT_THAT(cancel("ST-3", whole - 100, Json::array()), HasSubstr("Abschläge, die hier fehlen"));
    EXPECT_EQ(cancel("ST-4", whole - 100, paid), "") << "the rest";

    // This payment names no invoice and covers the full sum. Here even the last part goes without
    // it: it is refused with the payment and issued without.
    const Json cash = {{{"amount_gross", whole}, {"tax_rate", 19}, {"date", "2026-01-02"}}}; // in advance
    invoice = "RE-1";
    save(invoice, "FINAL", "STANDARD", {}, cash);
    EXPECT_EQ(cancel("ST-5", 100, Json::array()), "");
    EXPECT_THAT(cancel("ST-6", whole - 100, cash), HasSubstr("nur ein Teil")) << "it asked for 100";
    EXPECT_EQ(cancel("ST-7", whole - 100, Json::array()), "");
}

TEST_F(ChangeStatusTest, ADraftIsArchivedOnlyWhenItIsComplete)
{
    auto draft = save("RE-1", "DRAFT");
    EXPECT_EQ(issue("RE-1", "ARCHIVED"), "");
    draft = save("RE-2", "DRAFT");
    // Going straight from draft to the archive passes by FINAL, so the check for missing entries
    // has to apply on this way too.
    draft["buyer"].erase("street");
    repository_.save_document_snapshot(draft);
    EXPECT_THAT(issue("RE-2", "ARCHIVED"), HasSubstr("Straße des Kunden"));
}

TEST_F(ChangeStatusTest, AsksBeforeAClaimIsLostOrNeverFound)
{
    const auto invoice = save("RE-1", "FINAL");
    EXPECT_THAT(question(invoice, "ARCHIVED"),
        AllOf(HasSubstr("Auf dieser Rechnung sind noch"), HasSubstr("sagen Sie es bitte Ihrem Steuerberater"),
            Not(HasSubstr("rückgängig"))));
    // No RE-11 is stored, so the number is quoted for the user to compare; the cancellation would
    // otherwise leave RE-1 open.
    const auto typing_error = save("ST-1", "DRAFT", "CANCELLATION_INVOICE", "RE-11");
    EXPECT_THAT(question(typing_error, "FINAL"),
        AllOf(HasSubstr("„RE-11“"), HasSubstr("„Final“ lässt sich nicht rückgängig machen")));
    auto undated = save("RE-2", "DRAFT");
    EXPECT_THAT(question(undated), Not(HasSubstr("Fällig am")));
    auto outdated = undated;
    outdated["allowances"]
        = {{{"percent", 10}, {"amount", 401.86}, {"base_amount", 4018.6}, {"tax_rate", 7}}};
    EXPECT_THAT(question(outdated), HasSubstr("richtig sind"));
    set_path(undated, "invoice.due_date", "");
    EXPECT_THAT(question(undated),
        AllOf(HasSubstr("„Fällig am“ fehlt"), HasSubstr("nicht angemahnt"), HasSubstr("E-Rechnung")));
    // This is the full sum of the sample invoice. With nothing left to pay, a missing due date is
    // not worth a question.
    const auto paid = Json{{{"amount_gross", 4782.14}, {"tax_rate", 7}}};
    auto nothing_owed = save("RE-3", "DRAFT", "STANDARD", {}, paid);
    set_path(nothing_owed, "invoice.due_date", "");
    EXPECT_THAT(question(nothing_owed), Not(HasSubstr("Fällig am")));
    set_path(undated, "invoice.due_date", "2001-01-31");
    EXPECT_THAT(question(undated), HasSubstr("Fällig ist die Rechnung am 31.01.2001, also vor"));
    const auto cancellation = save("ST-2", "DRAFT", "CANCELLATION_INVOICE", "re 1");
    // The question opens with the warning that Final cannot be undone when there is nothing to
    // report before it. StartsWith is therefore how these tests say that no doubt was found.
    EXPECT_THAT(question(cancellation), StartsWith("„Final“ lässt sich"));
    // Issuing the cancellation settles RE-1, so archiving it, which raised a question at the
    // start, now raises none.
    EXPECT_EQ(issue("ST-2"), "");
    EXPECT_EQ(question(invoice, "ARCHIVED"), "") << "nothing is owed";
}

TEST_F(ChangeStatusTest, AsksBeforeMoneyIsSentToNoAccount)
{
    auto invoice = save("RE-1", "DRAFT");
    // Writes the same IBAN to both places, so the answer depends on the IBAN and not on a
    // difference between the two.
    const auto with_iban = [&](const char* iban) {
        set_path(invoice, "payment.bank.iban", iban);
        set_path(invoice, "seller.iban", iban);
        return question(invoice);
    };
    // Small letters and spaces are no fault. Swapping the last two digits in the next line is one,
    // as the check digits no longer fit.
    EXPECT_THAT(with_iban("de02 1203 0000 0000 2020 51"), StartsWith("„Final“ lässt sich"));
    EXPECT_THAT(with_iban("DE02 1203 0000 0000 2020 15"), HasSubstr("ist ungültig"));
    EXPECT_THAT(with_iban(""), HasSubstr("keine IBAN"));
    set_path(invoice, "payment.means_code", "10");
    EXPECT_THAT(question(invoice), StartsWith("„Final“ lässt sich")) << "cash";

    // Both accounts of the customer are broken, but they matter only where money moves through
    // them: by direct debit, means code 59, or with a credit note that pays it back.
    for (const auto* path : {"payment.debit_iban", "buyer.bank_iban"})
        set_path(invoice, path, "DE12 3456");
    EXPECT_THAT(question(invoice), Not(HasSubstr("des Kunden"))) << "neither account is used";
    set_path(invoice, "payment.means_code", "59");
    EXPECT_THAT(question(invoice), HasSubstr("„DE12 3456“ des Kunden ist ungültig")) << "direct debit";
    auto refund = save("GS-1", "DRAFT", "CREDIT_NOTE", "RE-1");
    set_path(refund, "buyer.bank_iban", "DE12 3456");
    EXPECT_THAT(question(refund), HasSubstr("„DE12 3456“ des Kunden ist ungültig"));
}

TEST_F(ChangeStatusTest, NamesWhatIsIssuedAndWhatHasChangedSince)
{
    const auto invoice = save("RE-1", "DRAFT");
    const auto issued = "Rechnung RE-1 vom 12.03.2026 an Heimatverein Süderklint e. V. über 4.782,14 EUR";
    EXPECT_THAT(question(invoice), AllOf(StartsWith("„Final“ lässt sich"), HasSubstr(issued)));

    const database::SQLiteStore store(repository_.db_path());
    auto own = parties::company_from_json(invoice["seller"]);
    // From here on the stored company has another IBAN than the invoice. By itself that is no
    // contradiction, as an invoice may name an account of its own.
    own.iban = "DE89370400440532013000";
    parties::Companies(store).upsert_company(own);
    EXPECT_THAT(question(invoice), StartsWith("„Final“ lässt sich")) << "an account of its own";
    // Now the invoice gives its IBAN as the seller's too, so it claims to be the company's and is
    // held against the stored one.
    auto of_company = invoice;
    set_path(of_company, "seller.iban", get_path(invoice, "payment.bank.iban"));
    EXPECT_THAT(question(of_company), HasSubstr("IBAN: DE89370400440532013000, auf der Rechnung"));

    EXPECT_THAT(question(save("GU-1", "DRAFT", "CREDIT_NOTE")), HasSubstr("Gutschrift GU-1 vom "));

    // With a second company stored, the question has to say who issues the invoice. The sentence
    // expected above goes straight from the date to the customer.
    parties::Companies(store).upsert_company({.name = "Zweite Firma"});
    EXPECT_THAT(question(invoice), HasSubstr(" von Hollerbusch & Wiek OHG an "));
}

TEST_F(ChangeStatusTest, NamesACustomerWhoHasMovedAndATaxationThatHasEnded)
{
    const auto invoice = save("RE-1", "DRAFT");
    const database::SQLiteStore store(repository_.db_path());
    // The stored name differs from the invoice only by a space in "e.V.", which must not count as
    // a change; the test ends by ruling out a line for the name.
    parties::Customers(store).upsert_customer({.customer_number = "10482",
        .name = "Heimatverein Süderklint e.V.",
        .street = "Neue Gasse 1",
        .city = "Süderklint",
        .vat_id = "DE123456789",
        .zip = "21039"});
    auto own = parties::company_from_json(invoice["seller"]);
    own.small_business = true;
    parties::Companies(store).upsert_company(own);
    const auto moved
        = "Anschrift: Neue Gasse 1, 21039 Süderklint, auf der Rechnung steht: Alte Ölmühle 8, 21039";
    EXPECT_THAT(question(invoice),
        AllOf(HasSubstr(moved), HasSubstr("USt-IdNr.: DE123456789, auf der Rechnung steht: nichts"),
            HasSubstr("Kleinunternehmer, ohne MwSt, auf der Rechnung steht: mit MwSt"),
            HasSubstr("vor dem Wechsel"), Not(HasSubstr("• Name"))));
    save("RE-2", "FINAL");
    // The variant serves as the number too. These documents follow the taxation of RE-2, so the
    // company's change to small business is no doubt here, while the customer's new address still
    // is.
    for (const auto* variant : {"CORRECTION_INVOICE", "CANCELLATION_INVOICE", "CREDIT_NOTE"})
        EXPECT_THAT(question(save(variant, "DRAFT", variant, "RE-2")),
            AllOf(HasSubstr(moved), Not(HasSubstr("Kleinunternehmer"))))
            << "is taxed as that one was";
    EXPECT_THAT(question(save("GS-1", "DRAFT", "CREDIT_NOTE")), HasSubstr(moved)) << "names no other one";
}

TEST_F(ChangeStatusTest, NamesNothingThatIsStoredNowhere)
{
    const auto invoice = save("RE-1", "DRAFT");
    const database::SQLiteStore store(repository_.db_path());
    // Stores a company with nothing but its name. An empty field in the records says nothing about
    // the invoice and must not be reported as a difference.
    parties::Companies(store).upsert_company({.name = text_at(invoice, "seller.name")});
    EXPECT_THAT(question(invoice), StartsWith("„Final“ lässt sich"));
}

TEST_F(ChangeStatusTest, ComparesWithTheTeamsCompanyNotWithAnOlderPreset)
{
    auto invoice = save("RE-1", "DRAFT");
    set_path(invoice, "seller.iban", get_path(invoice, "payment.bank.iban"));
    auto own = parties::company_from_json(invoice["seller"]);
    // The order matters: the preset is written with the old IBAN, and only then does the company
    // in the database get the new one. The fact expected below quotes the database.
    write_suppliers({company_preset(own, own.name)});
    set_path(invoice, "seller_profile", own.name);
    own.iban = "DE89370400440532013000";
    parties::Companies(database::SQLiteStore(repository_.db_path())).upsert_company(own);

    // Opens the same database read-only and shared, so gathering the facts has to work without
    // writing.
    const SalesRepository team({.db_path = repository_.db_path(), .read_only = true, .shared_mode = true});
    EXPECT_THAT(facts_before_status(team, invoice, "FINAL"),
        testing::Contains(HasSubstr("IBAN: DE89370400440532013000, auf der Rechnung")));
    // The profile still points to the stored company while the name on the invoice is another, and
    // this is reported as well.
    set_path(invoice, "seller.name", "Wiek Druck GmbH");
    EXPECT_THAT(facts_before_status(team, invoice, "FINAL"),
        testing::Contains(StartsWith("Zu Hollerbusch & Wiek OHG ist")))
        << "typed for this invoice";
}

TEST_F(ChangeStatusTest, ACancellationMayLackWhatItsInvoiceLacked)
{
    // Saves the complete invoice first and then once more without the seller's VAT number.
    const auto lacking = [&](const char* number, const char* status, const char* variant, const char* names) {
        auto invoice = save(number, status, variant, names);
        invoice["seller"].erase("vat_id");
        repository_.save_document_snapshot(invoice);
    };
    lacking("RE-1", "DRAFT", "STANDARD", "");
    EXPECT_THAT(issue("RE-1"), HasSubstr("USt-IdNr. der eigenen Firma"));
    auto old = save("RE-0", "DRAFT");
    old["seller"].erase("vat_id");
    // Made FINAL by hand, since change_status would refuse it just as it refused RE-1.
    for (const auto* path : {"status", "meta.status", "doc.status"})
        set_path(old, path, "FINAL");
    repository_.save_document_snapshot(old);
    // The cancellation has the same gap as the invoice it names. Refusing it would mean that RE-0
    // could never be cancelled.
    lacking("ST-1", "DRAFT", "CANCELLATION_INVOICE", "RE-0");
    EXPECT_EQ(issue("ST-1"), "");
}

TEST_F(ChangeStatusTest, AsksBeforeAnInvoiceTakesTheNumberOfAnOffer)
{
    for (const auto* number : {"AN-1", "RE-1"}) {
        Json offer = {{"meta", {{"doc_type", "OFFER"}}}, {"doc", {{"document_number", number}}}};
        repository_.save_document_snapshot(offer);
    }
    EXPECT_THAT(question(save("AN-1", "DRAFT")), HasSubstr("So heißt schon: Angebot AN-1."));
    // RE-1 is the number of an offer as well and still raises no question; AN-2 belongs to
    // neither.
    for (const auto* number : {"RE-1", "AN-2"}) // one may count both in one row
        EXPECT_THAT(question(save(number, "DRAFT")), StartsWith("„Final“ lässt sich")) << number;
}

// The next number would else follow the default template without a word.
TEST_F(ChangeStatusTest, DamagedNumberTemplatesAreStillToldAfterTheQuestion)
{
    // The shared numbering is kept between calls, so it is reset to make it read the damaged file,
    // and again at the end so that later tests do not inherit it.
    reset_numbering_cache();
    test::write_text(get_data_dir() / "numbering_config.json", "{");
    // The answer does not matter here. Asking may load the templates, but must not use up the
    // notice that the defaults apply.
    question(save("RE-1", "DRAFT"));
    EXPECT_TRUE(shared_numbering().defaults_apply());
    reset_numbering_cache();
}

TEST_F(ChangeStatusTest, AsksWithoutTouchingASharedDatabase)
{
    const auto invoice = save("RE-1", "FINAL");
    // Opens a connection for each statement, so the second call reads the mode from the file and
    // not from a setting left in memory.
    const auto journal_mode = [&](const char* statement) {
        auto db = database::open_connection(repository_.db_path(), database::Access::write);
        return database::query_value(db, statement);
    };
    journal_mode("PRAGMA journal_mode=DELETE"); // as on every share
    EXPECT_NE(question(invoice, "ARCHIVED"), "");
    // SQLite records WAL mode in the database file. Had the question switched to it, this new
    // connection would still see it.
    EXPECT_EQ(journal_mode("PRAGMA journal_mode"), "delete");
}

TEST_F(ChangeStatusTest, AsksBeforeACancellationLeavesSomethingBehind)
{
    for (const auto* number : {"RE-1", "RE-2"})
        save(number, "FINAL");
    save("KR-1", "DRAFT", "CORRECTION_INVOICE", "RE-1");
    save("ST-2", "DRAFT", "CANCELLATION_INVOICE", "RE-2");
    // Correction and cancellation are issued, not merely saved, before the questions about RE-1
    // and RE-2 are asked.
    for (const auto* number : {"KR-1", "ST-2"})
        ASSERT_EQ(issue(number), "");
    // KR-1 has taken the place of RE-1, so the user is pointed to it. Cancelling KR-1 itself,
    // further down, is in order.
    EXPECT_THAT(
        question(save("ST-1", "DRAFT", "CANCELLATION_INVOICE", "RE-1")), HasSubstr("ist KR-1 zu stornieren"));
    EXPECT_THAT(
        question(save("ST-3", "DRAFT", "CANCELLATION_INVOICE", "re 2")), HasSubstr("schon storniert"));
    auto cancellation = save("ST-4", "DRAFT", "CANCELLATION_INVOICE", "KR-1");
    EXPECT_THAT(question(cancellation), StartsWith("„Final“ lässt sich"));
    // Only 100 of the full sum are cancelled now, which the user must be told, as the rest stays
    // owed.
    set_path(cancellation, "amounts.total_gross", 100);
    EXPECT_THAT(question(cancellation), HasSubstr("Storniert werden 100,00 EUR"));

    save("AR-1", "FINAL", "DOWN_PAYMENT");
    const Json paid = {{{"invoice_reference", "AR-1"}, {"amount_gross", 100}, {"tax_rate", 19}}};
    save("SR-1", "FINAL", "FINAL_INVOICE", {}, paid);
    cancellation = save("ST-5", "DRAFT", "CANCELLATION_INVOICE", "AR-1");
    // SR-1 counts AR-1 as paid, so cancelling AR-1 alone would leave a deduction without its
    // invoice. Once ST-6 has cancelled SR-1, the same document raises no doubt.
    EXPECT_THAT(question(cancellation), HasSubstr("Die Rechnung SR-1 zieht AR-1 als bezahlt ab"));
    save("ST-6", "FINAL", "CANCELLATION_INVOICE", "SR-1", paid);
    EXPECT_THAT(question(cancellation), StartsWith("„Final“ lässt sich"));
}

TEST_F(ChangeStatusTest, NamesDownPaymentsThatAFinalInvoiceForgets)
{
    // Two issued down payments for different orders: only the one for AB-1 may be missed in a
    // final invoice for AB-1.
    save("AR-1", "DRAFT", "DOWN_PAYMENT", {}, Json::array(), "AB-1");
    save("AR-2", "DRAFT", "DOWN_PAYMENT", {}, Json::array(), "AB-2");
    for (const auto* number : {"AR-1", "AR-2"})
        ASSERT_EQ(issue(number), "");

    const auto forgetful = save("SR-1", "DRAFT", "FINAL_INVOICE", {}, Json::array(), "AB-1");
    EXPECT_THAT(question(forgetful), AllOf(HasSubstr("AR-1 (4.782,14 EUR)"), Not(HasSubstr("AR-2"))));
    // A further down payment is not expected to deduct the earlier ones; that is for the final
    // invoice.
    EXPECT_THAT(
        question(save("AR-3", "DRAFT", "DOWN_PAYMENT", {}, Json::array(), "AB-1")), Not(HasSubstr("AR-1")));

    // Written as "ar 1", the reference still has to be recognized as AR-1.
    const Json paid = {{{"invoice_reference", "ar 1"}, {"amount_gross", 4782.14}, {"amount_tax", 476.14}}};
    EXPECT_THAT(question(save("SR-2", "DRAFT", "FINAL_INVOICE", {}, paid, "AB-1")), Not(HasSubstr("AR-1")));
    ASSERT_EQ(issue("SR-2"), "");
    // Asked again with the unchanged document: AR-1 is spent once SR-2 is issued, so leaving it
    // out is right now.
    EXPECT_THAT(question(forgetful), Not(HasSubstr("AR-1"))) << "deducted in another invoice";
}

TEST_F(ChangeStatusTest, AsksBeforeACreditGoesToTheWrongPlace)
{
    save("RE-1", "FINAL");
    // Without a preceding number the credit cannot be matched to an invoice, so the question names
    // the field to fill in.
    EXPECT_THAT(question(save("GS-1", "DRAFT", "CREDIT_NOTE")),
        AllOf(HasSubstr("nennt keine Rechnung"), HasSubstr("„Vorl. RE-Nr“")));
    auto credit = save("GS-2", "DRAFT", "CREDIT_NOTE", "RE-1");
    EXPECT_THAT(question(credit), StartsWith("„Final“ lässt sich"));
    // Only the copy in hand gets the other customer. The stored credit keeps the right one, which
    // the question does not look at.
    credit["buyer"].update({{"name", "Schulze"}, {"customer_number", "K-9"}});
    EXPECT_THAT(question(credit), AllOf(HasSubstr("RE-1 ging an"), HasSubstr("geht an Schulze")));
    set_path(credit, "doc.currency", "CHF");
    EXPECT_THAT(question(credit), HasSubstr("RE-1 lautet auf EUR, diese hier auf CHF"));
    set_path(credit, "doc.currency", "EUR");

    // 11.90 are credited and issued, with buyer and currency as on RE-1 again. Cancelling all of
    // RE-1 afterwards would give the customer these 11.90 a second time.
    set_path(credit, "amounts.total_gross", 11.9);
    credit["buyer"] = test::sample_invoice()["buyer"];
    repository_.save_document_snapshot(credit);
    ASSERT_EQ(issue("GS-2"), "");
    EXPECT_THAT(question(save("ST-1", "DRAFT", "CANCELLATION_INVOICE", "RE-1")),
        HasSubstr("gutgeschrieben: GS-2 (11,90 EUR). Der Kunde bekäme 11,90 EUR zu viel."));
}

TEST_F(ChangeStatusTest, AsksBeforeMoneyIsDeductedThatNobodyAskedForOrTwice)
{
    // Builds one deduction of 595 gross, which is 500 net and 95 tax at 19 %. It is known either
    // by its invoice or, if that is empty, by its reference text.
    const auto deducting = [](const char* invoice, const char* reference = "", const char* currency = "EUR") {
        return Json{{{"invoice_reference", invoice}, {"reference", reference}, {"amount_gross", 595},
            {"tax_rate", 19}, {"currency", currency}}};
    };
    auto down_payment = save("AR-1", "DRAFT", "DOWN_PAYMENT");
    // AR-1 has to ask for exactly the 595 and the 95 tax deducted below, so that the amounts raise
    // no question of their own.
    set_path(down_payment, "amounts.total_gross", 595);
    set_path(down_payment, "amounts.tax_total", 95);
    repository_.save_document_snapshot(down_payment);
    const auto first = save("SR-1", "DRAFT", "FINAL_INVOICE", {}, deducting("AR-1"));
    EXPECT_THAT(question(first), HasSubstr("Abgezogen wird AR-1. Diese Rechnung ist noch ein Entwurf"));
    // A draft has not asked for money yet. Issuing AR-1 removes the doubt, and issuing SR-1 then
    // uses it up: SR-2 would bring the deductions to 2 × 595 = 1190.
    ASSERT_EQ(issue("AR-1"), "");
    EXPECT_THAT(question(first), StartsWith("„Final“ lässt sich"));
    ASSERT_EQ(issue("SR-1"), "");
    EXPECT_THAT(question(save("SR-2", "DRAFT", "FINAL_INVOICE", {}, deducting("AR-1"))),
        HasSubstr("wird schon abgezogen: SR-1 (595,00 EUR). Mit dieser Rechnung wären es 1.190,00 EUR."));
    // The correction takes the place of SR-1, so repeating its deduction is not a second one.
    EXPECT_THAT(question(save("KR-1", "DRAFT", "CORRECTION_INVOICE", "SR-1", deducting("AR-1"))),
        StartsWith("„Final“ lässt sich"));

    // This payment has no invoice, so only its text, its amount and the order can show that it is
    // the same. For AB-1 it counts as deducted twice, for AB-2 as another payment.
    save("RE-1", "FINAL", "STANDARD", {}, deducting("", "Anzahlung"), "AB-1");
    EXPECT_THAT(question(save("RE-2", "DRAFT", "STANDARD", {}, deducting("", "Anzahlung"), "AB-1")),
        HasSubstr("„Anzahlung“ über 595,00 EUR zieht schon die Rechnung RE-1 ab"));
    EXPECT_THAT(question(save("RE-3", "DRAFT", "STANDARD", {}, deducting("", "Anzahlung"), "AB-2")),
        StartsWith("„Final“ lässt sich"));
    EXPECT_THAT(question(save("RE-4", "DRAFT", "STANDARD", {}, deducting("", "Anzahlung", "CHF"))),
        HasSubstr("„Anzahlung“ lautet auf CHF, die Rechnung aber auf EUR"));
}

TEST_F(ChangeStatusTest, KnowsADownPaymentByTheCorrectionThatStandsForIt)
{
    save("AR-1", "DRAFT", "DOWN_PAYMENT", {}, Json::array(), "AB-1");
    ASSERT_EQ(issue("AR-1"), "");
    // The correction stands in for AR-1 from here on. A final invoice that forgets the down
    // payment must be told KR-1.
    save("KR-1", "DRAFT", "CORRECTION_INVOICE", "AR-1", Json::array(), "AB-1");
    ASSERT_EQ(issue("KR-1"), "");
    EXPECT_THAT(question(save("SR-1", "DRAFT", "FINAL_INVOICE", {}, Json::array(), "AB-1")),
        HasSubstr("nicht abgezogen werden: KR-1 ("));
    const Json paid = {{{"invoice_reference", "KR-1"}, {"amount_gross", 595}, {"tax_rate", 19}}};
    save("SR-2", "DRAFT", "FINAL_INVOICE", {}, paid, "AB-1");
    ASSERT_EQ(issue("SR-2"), "");
    // The link works the other way as well: SR-2 deducts the correction, so cancelling that one
    // would pull the payment from under it.
    EXPECT_THAT(question(save("ST-1", "DRAFT", "CANCELLATION_INVOICE", "KR-1")),
        HasSubstr("Die Rechnung SR-2 zieht KR-1 als bezahlt ab"));
}

}
