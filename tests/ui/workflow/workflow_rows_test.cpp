/*
 * Checks the rows of the document list from the database to the shown text. Documents are saved
 * through the repository, read_stock reads them all, keep_fitting picks those that match a filter,
 * and build_rows turns them into the texts of the columns. The last test reads the details of a
 * single document instead. Where a test passes a store to read_stock, the result also depends on
 * customers or on invoices that name each other.
 */
#include "ui/workflow/workflow_rows.h"

#include "foundation/json_access.h"
#include "foundation/settings/binding_context.h"
#include "parties/customers.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/preceding.h"
#include "support/app_data.h"
#include "support/sample_documents.h"
#include "ui/workflow/document_info.h"

#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class WorkflowRows : public testing::Test {
protected:
    // The body runs after the members below are built, so the temporary data folder is already in
    // place when the empty context is published.
    WorkflowRows() { publish_active_context({}); }

    void save(const char* type, const char* number, const char* customer, const char* date, double gross)
    {
        // Type, status and date are written wherever the snapshot carries them, so that no two
        // places contradict each other.
        Json document = {{"meta", {{"doc_type", type}, {"status", "DRAFT"}}},
            {"doc", {{"document_number", number}, {"document_date", date}, {"status", "DRAFT"}}},
            {"status", "DRAFT"}, {"buyer", {{"name", customer}}}, {"dates", {{"issue", date}}},
            {"amounts", {{"total_gross", gross}}}};
        repository_.save_document_snapshot(document);
    }

    std::vector<std::string> numbers(const WorkflowFilter& filter) const
    {
        std::vector<std::string> result;
        // The order of the stock is kept, so the ElementsAre checks test the sorting as well as
        // the filter.
        for (const auto& document : keep_fitting(read_stock(repository_, nullptr), filter))
            result.push_back(document.number);
        return result;
    }

    // Must stay before the repository: members are built in this order and destroyed in reverse,
    // so the folder outlives what works in it.
    test::TemporaryAppData data_;
    sales::SalesRepository repository_;
};

}

TEST_F(WorkflowRows, ListsEveryTypeWithTheLastChangeFirst)
{
    // The document dates run against the order of saving: RE-1 has the latest date but is saved
    // first and must come last, so sorting by date would fail here.
    save("INVOICE", "RE-1", "Sandkamp", "2026-03-01", 119);
    save("OFFER", "AN-1", "Lüttmoor", "2026-01-05", 50);
    save("OC", "AB-1", "Sandkamp", "2026-02-01", 80);
    EXPECT_THAT(numbers({}), ElementsAre("AB-1", "AN-1", "RE-1"));
    // Saving the same number again moves RE-1 to the top and adds no second row. Its amount is 120
    // from here on.
    save("INVOICE", "RE-1", "Sandkamp", "2026-03-01", 120);
    EXPECT_THAT(numbers({}), ElementsAre("RE-1", "AB-1", "AN-1"));

    EXPECT_THAT(numbers({.doc_type = "OFFER"}), ElementsAre("AN-1"));
    EXPECT_THAT(numbers({.archive = {.search = "sandk"}}), ElementsAre("RE-1", "AB-1"));
    EXPECT_THAT(numbers({.archive = {.status = {"FINAL"}}}), IsEmpty());
    // AB-1 is dated exactly on the lower bound, which therefore counts as inside. RE-1 lies one
    // day past the upper one.
    EXPECT_THAT(numbers({.date_from = "2026-02-01", .date_to = "2026-02-28"}), ElementsAre("AB-1"));
    // AB-1 with 80 sits on the lower bound and is found, RE-1 with 120 is just above the upper
    // one, and AN-1 with 50 is below both.
    EXPECT_THAT(numbers({.amount_from = 80, .amount_to = 119.99}), ElementsAre("AB-1"));
}

TEST_F(WorkflowRows, MarkWhatExistsBesideEachDocument)
{
    // All three share the number 7, so a mark looked up by number alone would turn up at the wrong
    // type as well.
    for (const char* type : {"INVOICE", "OFFER", "OC"})
        save(type, "7", "Sandkamp", "2026-03-01", 119);
    const auto file = data_.scratch() / "a.pdf";
    test::write_text(file, "%PDF-1.7\n%%EOF\n");
    const auto offer = repository_.load_document("OFFER", "7");
    ASSERT_TRUE(sales::register_artifact(text_at(*offer, "meta.snapshot_id"), "PDF", "OFFER", file).ok);
    repository_.add_document_attachment("INVOICE", "7", file);
    // The link runs from the offer to the order confirmation, yet both ends are expected to show
    // it.
    repository_.create_document_link({"OFFER", "7", "OC", "7"});

    std::map<std::string, Json> rows;
    for (const Json& row :
        build_rows(read_stock(repository_, nullptr).documents, sales::read_document_marks(repository_)))
        rows[text_at(row, "doc_type")] = row;
    struct {
        const char* type;
        const char* pdf;
        const char* attachments;
        const char* link;
    } cases[] = {{"INVOICE", "—", "📎 1", "—"}, {"OFFER", "✓", "—", "🔗"}, {"OC", "—", "—", "🔗"}};
    for (const auto& expected : cases) {
        const Json& row = rows[expected.type];
        EXPECT_EQ(text_at(row, "pdf"), expected.pdf) << expected.type;
        EXPECT_EQ(text_at(row, "attachments"), expected.attachments) << expected.type;
        EXPECT_EQ(text_at(row, "link"), expected.link) << expected.type;
        EXPECT_EQ(text_at(row, "amount"), "119.00 EUR");
        EXPECT_EQ(text_at(row, "status"), "Entwurf");
    }
}

TEST_F(WorkflowRows, AnInvoiceThatAnotherOneCancelsOrReplacesSaysSoAndKeepsItsStatus)
{
    // Saves a final invoice of 142.80 that names a preceding one, or none if the text is empty.
    const auto issue = [&](const char* number, const char* variant, const char* names) {
        Json invoice = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_number", number}}},
            {"invoice", {{"invoice_variant", variant}, {"preceding_number", names}}},
            {"amounts", {{"total_gross", 142.8}}}};
        // The string_view makes this a comparison of text; two plain char pointers would be
        // compared by address.
        if (variant == std::string_view("CORRECTION_INVOICE"))
            set_path(invoice, sales::PrecedingEffect::PATH, sales::PrecedingEffect::REPLACES);
        repository_.save_document_snapshot(invoice);
    };
    issue("RE-1", "STANDARD", "");
    issue("ST-1", "CANCELLATION_INVOICE", "RE-1");
    issue("RE-2", "STANDARD", "");
    issue("KR-2", "CORRECTION_INVOICE", "RE-2");
    const database::SQLiteStore store(repository_.db_path());
    const auto stock = read_stock(repository_, &store);
    // All four are stored as FINAL, so the filter has to find them by that status even where the
    // list calls them something else.
    const auto rows
        = build_rows(keep_fitting(stock, {.archive = {.status = {"FINAL"}}}), stock.marks, stock.invoices);
    ASSERT_EQ(rows.size(), 4u);
    // The two RE invoices are the ones that ST-1 and KR-2 name. Only their shown status changes.
    for (const Json& row : rows)
        EXPECT_EQ(text_at(row, "status"), text_at(row, "id").starts_with("RE") ? "Storniert" : "Final");
    // The same two are also found by the status they are shown with, though neither is stored as
    // CANCELED.
    EXPECT_EQ(keep_fitting(stock, {.archive = {.status = {"CANCELED"}}}).size(), 2u) << "both are called so";
    // ST-1 was saved with plus 142.80, but it is filtered with the sign turned. The other three
    // stay positive and lie above the bound.
    EXPECT_THAT(numbers({.amount_to = -142.8}), ElementsAre("ST-1")) << "as the list shows it";
    EXPECT_THAT(numbers({.amount_from = 142.8}), ElementsAre("KR-2", "RE-2", "RE-1"));
}

TEST_F(WorkflowRows, TellsTheOfficesOfACityApart)
{
    const database::SQLiteStore store(repository_.db_path());
    // Two customers share one name and differ in number and department. The invoice below carries
    // number 2 and no department, so "Schulamt" can only come from the customer with that number.
    for (const auto& [number, department] : {std::pair("1", "Bauamt"), {"2", "Schulamt"}})
        parties::Customers(store).upsert_customer(
            {.customer_number = number, .name = "Stadt Ulm", .department = department});
    Json invoice = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"document_number", "RE-1"}}},
        {"buyer", {{"name", "Stadt Ulm"}, {"customer_number", "2"}}}};
    repository_.save_document_snapshot(invoice);
    const auto stock = read_stock(repository_, &store);
    const auto found = keep_fitting(stock, {.archive = {.search = "schulamt"}});
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].customer, "Stadt Ulm · Schulamt");
}

TEST_F(WorkflowRows, ACancellationNamesTheInvoiceThatItCancels)
{
    auto cancellation = test::sample_invoice();
    // Set before saving, because read_document_info gets just type and number and has to take the
    // rest from the repository.
    cancellation["invoice"]["preceding_number"] = "RE-1";
    repository_.save_document_snapshot(cancellation);
    const auto info = read_document_info(
        repository_, nullptr, {{"doc_type", "INVOICE"}, {"id", text_at(cancellation, "invoice.number")}});
    const auto line = std::ranges::find(info.lines, "Quelle Rechnung:", &InfoLine::caption);
    // Stops the test if the caption is missing, since the next line would otherwise read past the
    // end.
    ASSERT_NE(line, info.lines.end());
    EXPECT_EQ(line->value, "RE-1");
}
