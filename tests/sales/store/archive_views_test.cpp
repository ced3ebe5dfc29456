/*
 * Checks the lists and lookups that the archive builds from stored snapshots, together with the
 * ways it falls back when a column, a payload or the whole table is missing. The tests save
 * through the repository and then often alter the database over a second connection, to leave it
 * as an older program or some damage would. The plain list functions also read the copies beside
 * the database, while those ending in _strict show the database alone. Later tests cover what is
 * derived from a document: dunning letters, duplicates, blank templates and order confirmations.
 */
#include "foundation/hash.h"
#include "repository_fixture.h"
#include "sales/worth/preceding.h"

namespace orvedo::sales {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class ArchiveViews : public RepositoryTest {
protected:
    static std::vector<std::string> numbers(const std::vector<ArchiveRow>& rows)
    {
        std::vector<std::string> result;
        for (const auto& row : rows)
            result.push_back(row.number);
        return result;
    }
    // Saving takes a snapshot it can write to, which a temporary cannot bind to. This overload
    // gives the temporary a name first; the other one lets a test read the new snapshot id
    // afterwards.
    void save(Json&& snapshot) { repository_.save_document_snapshot(snapshot); }
    void save(Json& snapshot) { repository_.save_document_snapshot(snapshot); }
    // A connection beside the repository's own, for SQL that the repository would not run itself.
    SQLite::Database open()
    {
        return database::open_connection(repository_.db_path(), database::Access::write);
    }
};

TEST_F(ArchiveViews, AListRowCarriesWhatTheDocumentSays)
{
    auto snapshot = invoice("RE-1", "FINAL");
    snapshot["invoice"]["due_date"] = "2026-03-15";
    snapshot["invoice"]["invoice_variant"] = "CORRECTION_INVOICE";
    snapshot["invoice"]["preceding_number"] = "RE-0";
    // The deducted 50 lowers the claim to 119 - 50 = 69 and leaves the gross amount as it is.
    snapshot["prepayments"] = {{{"amount_gross", 50}, {"invoice_reference", "AZ-1"}}};
    // The first discount names its base amount and the second does not, so the second is expected
    // with the default for that field.
    snapshot["payment"]["terms_text"]
        = "Netto 30 Tage #SKONTO#TAGE=7#PROZENT=3.00#BASISBETRAG=50.00#\n#SKONTO#TAGE=14#PROZENT=2.00#";
    save(snapshot);
    auto offer = document("OFFER", "AN-1");
    offer["prepayments"] = {{{"amount_gross", 50}}};
    save(offer);

    const auto row = repository_.list_invoices_for_archive().at(0);
    EXPECT_EQ(row.id, "RE-1");
    EXPECT_EQ(row.status, "FINAL");
    EXPECT_EQ(row.customer, "Müller & Söhne");
    EXPECT_EQ(row.customer_number, "K-7");
    EXPECT_EQ(row.date, "2026-03-01");
    EXPECT_EQ(row.due_date, "2026-03-15");
    EXPECT_EQ(row.snapshot_id, snapshot["meta"]["snapshot_id"]);
    EXPECT_EQ(std::tuple(row.net, row.tax, row.gross, row.claim), std::tuple(100.0, 19.0, 119.0, 69.0));
    // 384 is the standard type code of a corrected invoice and follows from the variant set above.
    EXPECT_EQ(row.type_code, "384");
    EXPECT_EQ(row.preceding_number, "RE-0");
    EXPECT_THAT(row.deducted, ElementsAre(DeductedPayment{"AZ-1", "", 0.0, 50.0}));
    EXPECT_THAT(row.cash_discounts, ElementsAre(CashDiscount{7, 3.0, 50.0}, CashDiscount{14, 2.0}));

    const auto planned = repository_.list_documents_strict("OFFER").at(0);
    EXPECT_EQ(planned.snapshot_id, offer["meta"]["snapshot_id"]);
    EXPECT_EQ(planned.customer_number, "K-7");
    EXPECT_EQ(planned.claim, 119.0); // its payment plan is no payment
}

// What happens later must not change what was sent.
TEST_F(ArchiveViews, AnInvoiceNotesWhatItDoesToTheOneItNamesUntilItIsIssued)
{
    save(invoice("RE-1", "FINAL"));
    // Returns the number so that the call can stand inside effect_of. The empty based_on makes
    // sure that each number is new.
    const auto correct = [&](const char* number, const char* variant, const char* names, const char* status) {
        auto correction = invoice(number, status);
        correction["invoice"].update({{"invoice_variant", variant}, {"preceding_number", names}});
        repository_.save_document_snapshot(correction, {.based_on = ""});
        return number;
    };
    const auto effect_of = [&](const std::string& number) {
        return text_at(*repository_.load_document("INVOICE", number), PrecedingEffect::PATH);
    };
    // "re 1" has to find RE-1: case and separator do not count when a predecessor is looked up.
    EXPECT_EQ(effect_of(correct("KR-1", "CORRECTION_INVOICE", "re 1", "FINAL")), PrecedingEffect::REPLACES);
    EXPECT_EQ(effect_of(correct("ST-1", "CANCELLATION_INVOICE", "RE-1", "FINAL")), "");
    // ST-1 is itself a cancellation, so cancelling it brings RE-1 back into force.
    EXPECT_EQ(effect_of(correct("ST-2", "CANCELLATION_INVOICE", "ST-1", "FINAL")), PrecedingEffect::RESTORES);
    EXPECT_EQ(effect_of(correct("KR-2", "CORRECTION_INVOICE", "RE-2", "DRAFT")), "") << "there is none yet";
    save(invoice("RE-2", "FINAL"));
    auto draft = *repository_.load_document("INVOICE", "KR-2");
    // KR-2 is still a draft, so saving it again looks up its predecessor anew, and by now RE-2
    // exists.
    save(draft);
    EXPECT_EQ(effect_of("KR-2"), PrecedingEffect::REPLACES);

    // KR-1 has been issued already. Saving it without the note must leave it without, although
    // RE-1 could be found.
    auto former = *repository_.load_document("INVOICE", "KR-1"); // as versions before wrote it
    former["meta"].erase("preceding_effect");
    save(former);
    EXPECT_EQ(effect_of("KR-1"), "");
}

TEST_F(ArchiveViews, ReadsAmountsAsOlderVersionsWroteThem)
{
    struct {
        Json amount;
        double expected;
    } const cases[] = {{119.5, 119.5}, {"12,50 EUR", 12.5}, {"12.50 €", 12.5}, {"1.234,56", 1234.56},
        {"nach Aufwand", 0.0}, {nullptr, 0.0}};
    // A dot can be either separator: it marks decimals in "12.50 €" and thousands in "1.234,56",
    // where a comma follows. Text without a number and null both count as 0.
    for (const auto& [amount, expected] : cases)
        EXPECT_EQ(extract_archive_row({{"totals", {{"gross_total", amount}}}}, "INVOICE").gross, expected)
            << amount;
}

TEST_F(ArchiveViews, FiltersNarrowTheList)
{
    save(invoice("RE-1", "FINAL"));
    auto other = invoice("RE-2");
    other["doc"]["document_date"] = "2025-12-31";
    // The capital Ä is there for the search for "ärzte" below, which has to ignore case beyond
    // ASCII.
    other["buyer"] = {{"name", "ÄRZTEHAUS"}, {"customer_number", "K-8"}};
    save(other);

    // Besides plain matches these cover blanks around the year, a status in lower case next to an
    // empty one, and a percent sign that is meant literally and so finds nothing.
    const std::pair<ArchiveFilter, std::vector<std::string>> cases[] = {
        {{.year = " 2025 "}, {"RE-2"}},
        {{.status = {"final", ""}}, {"RE-1"}},
        {{.search = "ärzte"}, {"RE-2"}},
        {{.search = "re-1"}, {"RE-1"}},
        {{.customer = "söhne"}, {"RE-1"}},
        {{.customer_number = "K-8"}, {"RE-2"}},
        {{.date_to = "2025-12-31"}, {"RE-2"}},
        {{.date_from = "2026-01-01"}, {"RE-1"}},
        {{.search = "%"}, {}},
    };
    for (const auto& [filter, expected] : cases)
        EXPECT_EQ(numbers(repository_.list_invoices_for_archive(filter)), expected);
    // A list of nothing but empty statuses is no filter, or the view would come out empty.
    EXPECT_THAT(repository_.list_invoices_for_archive({.status = {""}}), SizeIs(2));
}

TEST_F(ArchiveViews, ListsRowsOfOlderVersionsAndDamagedOnes)
{
    save(invoice("RE-1"));
    save(invoice("RE-2"));
    // RE-1 loses its columns but keeps a readable payload to fill them from. RE-2 loses both and
    // still has to be listed, with an empty customer and a sum of 0.
    open().exec("UPDATE snapshots SET amount_due = NULL, customer_name = NULL, gross_total = NULL;"
                "UPDATE snapshots SET payload_json = '{broken' WHERE doc_id = 'RE-2'");
    for (const auto& row : repository_.list_invoices_for_archive()) {
        EXPECT_EQ(row.customer, row.id == "RE-1" ? "Müller & Söhne" : "");
        EXPECT_EQ(row.gross, row.id == "RE-1" ? 119.0 : 0.0);
    }
    // Listing has written the amount of the readable row back, so one of the two is still NULL.
    // The pointer turns the temporary connection into an object that can be passed on and lasts
    // until the end of the expression.
    EXPECT_EQ(database::query_value(*std::make_unique<SQLite::Database>(open()),
                  "SELECT count(*) FROM snapshots WHERE amount_due IS NULL"),
        1);
    // The copy beside the database still has the damaged one.
    EXPECT_TRUE(repository_.load_document("INVOICE", "RE-2"));
}

TEST_F(ArchiveViews, ALostDatabaseLeavesTheCopiesToRead)
{
    save(invoice("RE-1"));
    save(document("OFFER", "AN-1"));
    // Deleted before the table is emptied, so that its absence from the list below is due to the
    // deletion and not to the loss.
    repository_.delete_offer("AN-1");
    open().exec("DELETE FROM snapshots");
    EXPECT_EQ(numbers(repository_.list_invoices_for_archive()), std::vector<std::string>{"RE-1"});
    EXPECT_TRUE(repository_.load_document("INVOICE", "RE-1"));
    // The strict list does not look at the copies and shows the loss.
    EXPECT_THAT(repository_.list_invoices_for_archive_strict(), IsEmpty());
    EXPECT_THAT(repository_.list_offers_for_archive(), IsEmpty());
}

TEST_F(ArchiveViews, ListsTheInvoicesOfTheOldestVersions)
{
    // Builds the old table with its few columns in place of the present one. The customer's name
    // is not in it and has to come from the customers table.
    open().exec("DROP TABLE invoice_lines; DROP TABLE invoices; CREATE TABLE invoices (invoice_number TEXT,"
                " invoice_date TEXT, customer_number TEXT, total REAL, due_date TEXT, created_at TEXT,"
                " updated_at TEXT); INSERT INTO invoices VALUES ('R1', '2019-01-02', 'K-1', 50, '', '', '');"
                "INSERT INTO customers (customer_number, name) VALUES ('K-1', 'Alt')");
    const auto rows = repository_.list_invoices_for_archive();
    ASSERT_THAT(rows, SizeIs(1));
    EXPECT_EQ(rows[0].customer, "Alt");
    EXPECT_EQ(rows[0].gross, 50.0);
}

TEST_F(ArchiveViews, OfferListsFilterInTheDatabase)
{
    save(document("OFFER", "AN-1"));
    auto other = document("OFFER", "AN-2", "SENT");
    // With a percent sign in one of the two names, the filter "%" gives 1 if it is taken literally
    // and 2 if it acts as a wildcard.
    other["buyer"]["name"] = "100% Bio";
    other["doc"]["document_date"] = "2026-04-01";
    save(other);
    const auto count = [&](const SalesListFilter& filter) { return repository_.list_offers(filter).size(); };
    EXPECT_EQ(count({}), 2u);
    EXPECT_EQ(count({.customer_name = "%"}), 1u);
    EXPECT_EQ(count({.status = "SENT"}), 1u);
    // 2 March lies between the two documents, so each bound leaves one of them.
    EXPECT_EQ(count({.date_from = "2026-03-02"}), 1u);
    EXPECT_EQ(count({.date_to = "2026-03-02"}), 1u);
    EXPECT_EQ(repository_.list_offers().front().id, "AN-2");
}

// The events table keeps the number 00012 as 12.
TEST_F(ArchiveViews, ADunningLetterFindsItsInvoice)
{
    save(invoice("00012"));
    save(invoice("RE-7"));
    const auto pdf = data_.scratch() / "mahnung.pdf";
    test::write_text(pdf, "%PDF");
    auto db = open();
    // The last id belongs to no invoice; its letter must still be listed, with an unknown
    // customer.
    for (const char* id : {"00012", "RE-7", "RE-weg"})
        database::execute(db,
            "INSERT INTO dunning_events (invoice_id, stage, action, artifact_ref_pdf, created_at)"
            " VALUES (?, 2, 'GENERATED', ?, '2026-05-01 10:00:00')",
            {id, pdf.string()});

    // A letter is looked up by the id of its event, here the first one inserted, and not by the
    // number of its invoice.
    const auto letter = repository_.load_document("DUNNING", "1");
    ASSERT_TRUE(letter);
    EXPECT_EQ(text_at(*letter, "doc.document_number"), "Mahnung Stufe 2 (zu 00012)");
    EXPECT_EQ(text_at(*letter, "doc.document_date"), "2026-05-01");
    EXPECT_FALSE(repository_.load_document("DUNNING", "99"));
    EXPECT_EQ(repository_.get_latest_dunning_pdf_path("00012"), pdf);

    std::vector<std::string> customers;
    for (const auto& row : repository_.list_dunnings_for_archive())
        customers.push_back(row.number + ": " + row.customer);
    EXPECT_THAT(customers,
        testing::UnorderedElementsAre("Stufe 2 zu 00012: Müller & Söhne", "Stufe 2 zu RE-7: Müller & Söhne",
            "Stufe 2 zu RE-weg: Unbekannt"));
    EXPECT_THAT(repository_.list_dunnings_for_archive({.year = "2025"}), IsEmpty());
    EXPECT_THAT(repository_.list_dunnings_for_archive({.search = "re-7"}), SizeIs(1));
}

TEST_F(ArchiveViews, CopiesNeverCarryTheNumberOfTheirSource)
{
    save(invoice("RE-1", "FINAL"));
    const auto copy_id = repository_.duplicate_document("RE-1");
    ASSERT_TRUE(copy_id);
    const auto copy = *repository_.load_document("INVOICE", *copy_id);
    // The search covers the serialized copy as a whole, so a reference in some less obvious field
    // fails the test as well.
    EXPECT_EQ(copy.dump().find("RE-1"), std::string::npos);
    EXPECT_EQ(text_at(copy, "meta.status"), "DRAFT");
    EXPECT_TRUE(repository_.can_delete_document(*copy_id));
    EXPECT_FALSE(repository_.can_edit_document("RE-1"));
    EXPECT_FALSE(repository_.duplicate_document("RE-9"));

    for (const char* type : {"INVOICE", "OFFER", "OC"}) {
        auto source = document(type, "NR-1", "SENT");
        source["doc"]["thread_id"] = "job";
        repository_.save_document_snapshot(source);
        const auto blank = SalesRepository::build_template_from_snapshot(source);
        EXPECT_EQ(blank.dump().find("NR-1"), std::string::npos) << type;
        // A new offer or confirmation stays with the job of its source; a new invoice starts
        // without one.
        EXPECT_EQ(text_at(blank, "doc.thread_id"), type == std::string("INVOICE") ? "" : "job");
        EXPECT_EQ(blank["lines"], source["lines"]);
    }
}

TEST_F(ArchiveViews, AnOfferBecomesAnOrderConfirmation)
{
    save(document("OFFER", "AN-1", "SENT"));
    const auto oc_id = repository_.convert_offer_to_oc("AN-1");
    const auto oc = repository_.get_oc(oc_id);
    ASSERT_TRUE(oc);
    EXPECT_EQ(text_at(*oc, "source_offer_id"), "AN-1");
    EXPECT_EQ(repository_.list_ocs_for_archive().at(0).status, "CONFIRMED");
    // The link is kept on both sides: the confirmation names its offer, and the offer names its
    // confirmation.
    EXPECT_EQ(text_at(*repository_.get_offer("AN-1"), "converted_to_oc"), oc_id);
    EXPECT_THROW(repository_.convert_offer_to_oc("AN-9"), InvalidDocument);
}

}
}
