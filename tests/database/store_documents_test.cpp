/*
 * Checks the documents in the store: snapshots, of which one is kept for each document, and the
 * invoice tables of old databases, which can still be read. The snapshot tests write and read
 * through store_ of the shared fixture. The legacy tests first build an old file with plain SQL
 * and then open a store on it, so that opening must leave those tables usable. The last test
 * covers a new database, where the same calls find no such tables.
 */
#include "store_fixture.h"

namespace orvedo::database {
namespace {

TEST_F(StoreTest, KeepsOneSnapshotForEachDocument)
{
    EXPECT_THROW(store_.insert_snapshot(Json::object()), StoreError);
    // A document type alone does not say which document is meant.
    EXPECT_THROW(store_.insert_snapshot({{"meta", {{"doc_type", "OFFER"}}}}), StoreError);
    store_.insert_snapshot(
        {{"meta", {{"snapshot_id", "s1"}, {"doc_type", "OFFER"}}}, {"doc", {{"document_number", "A1"}}}});
    // The first snapshot names its document in doc.document_number, this one in doc_id. Both mean
    // offer A1, so s2 takes the place of s1.
    store_.insert_snapshot(
        {{"meta", {{"snapshot_id", "s2"}, {"doc_type", "OFFER"}, {"status", "FINAL"}}}, {"doc_id", "A1"}});
    EXPECT_FALSE(store_.get_snapshot("s1"));
    const auto snapshot = store_.get_snapshot("A1").value();
    EXPECT_EQ(text_at(snapshot, "meta.snapshot_id"), "s2");
    // The second snapshot came without a document_number, yet it must be there on reading.
    EXPECT_EQ(text_at(snapshot, "doc.document_number"), "A1");

    // The status "all" filters nothing; the stored one is FINAL. A limit of 0 further down means
    // no rows, not an unlimited number.
    EXPECT_EQ(store_.list_snapshots({.doc_type = "OFFER", .status = "all"}).size(), 1u);
    EXPECT_TRUE(store_.list_snapshots({.status = "DRAFT"}).empty());
    EXPECT_TRUE(store_.list_snapshots({.limit = 0}).empty());
}

// A database of the first program generation.
class LegacyInvoicesTest : public testing::Test {
protected:
    LegacyInvoicesTest()
    {
        SQLite::Database db(path_.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
        db.exec(R"(
            CREATE TABLE invoices (id INTEGER PRIMARY KEY, invoice_number TEXT, invoice_date TEXT, due_date TEXT,
                service_date TEXT, customer_number TEXT, intro_text TEXT, payment_text TEXT, subtotal REAL,
                tax_amount REAL, total REAL, created_at TEXT, updated_at TEXT, payment_means_code TEXT);
            CREATE TABLE invoice_lines (id INTEGER PRIMARY KEY, invoice_id INTEGER, line_number INTEGER,
                description TEXT, quantity REAL, unit TEXT, unit_code TEXT, unit_price REAL, tax_rate REAL,
                vat_category_code TEXT, total REAL, period_start TEXT, period_end TEXT);
            CREATE TABLE line_allowances (id INTEGER PRIMARY KEY, line_id INTEGER, amount REAL);
            INSERT INTO invoices (id, invoice_number, invoice_date, customer_number, total, payment_means_code)
                VALUES (1, 'R1', '2020-01-31', 'K1', 119, '30'), (2, 'R2', '2020-02-29', NULL, 10, NULL);
            INSERT INTO invoice_lines (id, invoice_id, line_number, description) VALUES (7, 1, 2, 'B'), (8, 1, 1, 'A');
            INSERT INTO line_allowances (line_id, amount) VALUES (7, 5);
        )");
    }

    test::TemporaryAppData data_;
    std::filesystem::path path_ = data_.scratch() / "old.db";
};

TEST_F(LegacyInvoicesTest, AreListedWithTheirCustomers)
{
    SQLiteStore store(path_);
    store.upsert_customer({.customer_number = "K1", .name = "Müller"});
    // R2 has the later date and comes first; its missing customer must not drop it from the list.
    EXPECT_EQ(texts(store.list_invoices(), "invoice_number"), (std::vector<std::string>{"R2", "R1"}));
    // The PDF folder lies beside the folder of the database, hence two steps up, and the file is
    // named after the invoice number.
    const auto pdf = path_.parent_path().parent_path() / "pdf" / "invoices" / "R1.pdf";
    test::write_text(pdf, "x");
    // The end date is included: R1 bears exactly this date and stays, R2 of February is left out.
    const auto archived = store.list_invoices_for_archive({.date_to = "2020-01-31"});
    ASSERT_EQ(archived.size(), 1u);
    EXPECT_EQ(text_at(archived[0], "customer_name"), "Müller");
    EXPECT_EQ(text_at(archived[0], "pdf_path"), pdf.string());
    // A number that would lead out of the invoice folder gives no path and no exception.
    EXPECT_FALSE(store.get_invoice_pdf_path("../../secret"));
}

TEST_F(LegacyInvoicesTest, AreReadWithAllDetails)
{
    SQLiteStore store(path_);
    const auto invoice = store.get_invoice_with_full_details("R1");
    EXPECT_EQ(text_at(invoice, "header.invoice_date"), "2020-01-31");
    EXPECT_EQ(text_at(invoice["lines"][0], "description"), "A");
    EXPECT_TRUE(invoice["lines"][0]["allowances"].empty());
    EXPECT_EQ(invoice["lines"][1]["allowances"][0]["amount"], 5.0);
    EXPECT_EQ(text_at(invoice, "payment_means.code"), "30");
    // The invoice is const, so access cannot add a missing key; card has to be present as null.
    EXPECT_TRUE(invoice["payment_means"]["card"].is_null());
    EXPECT_THROW(store.get_invoice_with_full_details("R9"), StoreError);
}

TEST_F(StoreTest, HasNoLegacyInvoicesInANewDatabase)
{
    EXPECT_TRUE(store_.list_invoices().empty());
    EXPECT_TRUE(store_.list_invoices_for_archive().empty());
    // Without the old tables the answer is null, whereas an unknown number in an old database
    // throws, as R9 does above.
    EXPECT_TRUE(store_.get_invoice_with_full_details("R1").is_null());
}

}
}
