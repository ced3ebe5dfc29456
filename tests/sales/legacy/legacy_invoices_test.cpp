/*
 * Checks how invoices in the tables of the first generation are listed, read, changed and stored
 * through LegacyInvoices. The fixture creates those tables with plain SQL before a store opens the
 * same file, and leaves out the tables for details such as attachments, which have to work all the
 * same. The last test takes a new database, where none of these tables exist and reading must not
 * create them.
 */
#include "sales/legacy/legacy_invoices.h"

#include "support/store_fixture.h"

namespace orvedo::sales::legacy {
namespace {

using database::SQLiteStore;
using database::StoreError;
using database::texts;

// A database of the first program generation.
class LegacyInvoicesTest : public testing::Test {
protected:
    LegacyInvoicesTest()
    {
        // This connection closes at the end of the constructor, so each test opens the file anew
        // through its own store. The path is ready here because members are initialised before the
        // body runs.
        SQLite::Database db(path_.string(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
        db.exec(R"(
            CREATE TABLE invoices (id INTEGER PRIMARY KEY, invoice_number TEXT, invoice_date TEXT, due_date TEXT,
                service_date TEXT, customer_number TEXT, intro_text TEXT, payment_text TEXT, subtotal REAL,
                tax_amount REAL, total REAL, created_at TEXT, updated_at TEXT, payment_means_code TEXT);
            CREATE TABLE invoice_lines (id INTEGER PRIMARY KEY, invoice_id INTEGER, line_number INTEGER,
                description TEXT, quantity REAL, unit TEXT, unit_code TEXT, unit_price REAL, tax_rate REAL,
                vat_category_code TEXT, total REAL, period_start TEXT, period_end TEXT);
            CREATE TABLE line_allowances (id INTEGER PRIMARY KEY,
                line_id INTEGER REFERENCES invoice_lines (id) ON DELETE CASCADE, amount REAL, base_amount REAL,
                percentage REAL, tax_category_code TEXT, tax_rate REAL, reason TEXT, reason_code TEXT);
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
    const SQLiteStore store(path_);
    parties::Customers(store).upsert_customer({.customer_number = "K1", .name = "Müller"});
    // R2 must appear although its customer is NULL, which a plain inner join would drop, and it
    // comes before the older R1.
    EXPECT_EQ(texts(LegacyInvoices(store).list_invoices(), "invoice_number"),
        (std::vector<std::string>{"R2", "R1"}));
}

TEST_F(LegacyInvoicesTest, AreReadWithAllDetails)
{
    const SQLiteStore store(path_);
    const LegacyInvoices invoices(store);
    const auto invoice = invoices.get_invoice_with_full_details("R1");
    EXPECT_EQ(text_at(invoice, "header.invoice_date"), "2020-01-31");
    EXPECT_EQ(text_at(invoice["lines"][0], "description"), "A");
    EXPECT_TRUE(invoice["lines"][0]["allowances"].empty());
    EXPECT_EQ(invoice["lines"][1]["allowances"][0]["amount"], 5.0);
    EXPECT_EQ(text_at(invoice, "payment_means.code"), "30");
    EXPECT_TRUE(invoice["payment_means"]["card"].is_null());
    // Where the tables exist, an unknown number is an error; in a new database the same call gives
    // null.
    EXPECT_THROW(invoices.get_invoice_with_full_details("R9"), StoreError);
}

TEST_F(LegacyInvoicesTest, TakeDetailsWhenTheyAreNeeded)
{
    SQLiteStore store(path_);
    LegacyInvoices invoices(store);
    // The fixture has no table for attachments, and reading them still gives an empty list.
    EXPECT_TRUE(invoices.get_attachments("R1").empty());
    // The invoice is looked up even when there is nothing to save.
    EXPECT_THROW(invoices.save_billing_references("R9", {}), StoreError);

    invoices.save_prepaid_amounts("R1", {{{"prepaid_amount", 5}}, {{"prepaid_amount", 7}}});
    // Saving replaces the whole list: after two amounts and then one, a single row is left, not
    // three.
    invoices.save_prepaid_amounts("R1", {{{"prepaid_amount", 10}}});
    ASSERT_EQ(invoices.get_prepaid_amounts("R1").size(), 1u);
    EXPECT_EQ(text_at(invoices.get_prepaid_amounts("R1")[0], "currency_code"), "EUR");

    invoices.set_delivery_location("R1", {{"name", "Lager"}});
    EXPECT_EQ(text_at(*invoices.get_delivery_location("R1"), "country_code"), "DE");
    // An empty object removes the location, so the next read has no value.
    invoices.set_delivery_location("R1", Json::object());
    EXPECT_FALSE(invoices.get_delivery_location("R1"));

    // The card number arrives as a JSON number, and only its last four digits come back.
    invoices.update_payment_means(
        "R1", {{"payment_means_code", "48"}, {"payment_card_number", 4111111111111234}});
    EXPECT_EQ(
        text_at(invoices.get_invoice_with_full_details("R1"), "payment_means.card.primary_account_number"),
        "1234");

    // Neither content nor an external address is given, and the error comes from the database
    // itself, hence the other exception type.
    EXPECT_THROW(invoices.save_attachment("R1", {{"filename", "a.pdf"}}), SQLite::Exception);
    const auto id = invoices.save_attachment("R1", {{"filename", "a.pdf"}, {"external_uri", "https://x"}});
    // Here the invoice is named by its row id, 1, instead of its number.
    EXPECT_EQ(texts(invoices.get_attachments(1), "filename"), std::vector<std::string>{"a.pdf"});
    invoices.delete_attachment(id);
    EXPECT_TRUE(invoices.get_attachments("R1").empty());

    invoices.save_document_allowances("R1", {{{"reason_code", "95"}, {"amount", 5}}});
    EXPECT_EQ(text_at(invoices.list_document_allowances("R1").at(0), "reason_code"), "95");
    EXPECT_THROW(invoices.save_document_charges("R9", {}), StoreError);
}

TEST_F(LegacyInvoicesTest, AreStoredAndMarkedAsCurrent)
{
    const SQLiteStore store(path_);
    LegacyInvoices invoices(store);
    parties::Customers(store).upsert_customer({.customer_number = "K1", .name = "Müller", .email = "a@b.de"});
    Invoice invoice{.invoice_number = "R1", .invoice_date = parse_date("2020-03-01").value()};
    invoice.customer = {.customer_number = "K1", .name = "Maier"};
    invoice.items = {{.description = "C", .quantity = 1, .unit_price = 110, .allowances = {{.amount = 10}}}};
    invoice.document_charges = {{.amount = 20, .reason = "Fracht"}};
    invoices.save_current_invoice(invoice);
    // Saved twice to show that lines, allowances and charges are replaced: each count below is
    // still one.
    invoices.save_current_invoice(invoice);

    const auto current = invoices.load_current_invoice().value();
    EXPECT_EQ(to_iso(current.invoice_date), "2020-03-01");
    // 110 - 10 = 100 for the line, plus the charge of 20, gives 120, and with 19 % tax 142.80.
    EXPECT_DOUBLE_EQ(current.total, 142.8);
    ASSERT_EQ(current.items.size(), 1u);
    // What the invoice says about its customer wins over the customer table, so the name differs
    // from the stored one. The table only fills gaps, here the e-mail address.
    EXPECT_EQ(current.customer.name, "Maier");
    EXPECT_EQ(current.customer.email, "a@b.de");
    EXPECT_EQ(invoices.list_document_charges("R1").size(), 1u);
    EXPECT_EQ(invoices.get_invoice_with_full_details("R1")["lines"][0]["allowances"].size(), 1u);
    EXPECT_EQ(
        text_at(*parse_json(test::read_text(invoices.snapshot_invoice(current))), "customer.name"), "Maier");
}

using NewDatabase = database::StoreTest;

TEST_F(NewDatabase, HasNoLegacyInvoicesInANewDatabase)
{
    LegacyInvoices invoices(store_);
    EXPECT_TRUE(invoices.list_invoices().empty());
    EXPECT_TRUE(invoices.get_invoice_with_full_details("R1").is_null());
    EXPECT_THROW(invoices.save_current_invoice({.invoice_number = "R1"}), StoreError);
    // The reads and the refused save above must leave the schema as it was.
    EXPECT_TRUE(select("SELECT 1 FROM sqlite_master WHERE name = 'attachments'").empty());
}

}
}
