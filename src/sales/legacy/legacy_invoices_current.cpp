/*
 * Reads and writes one invoice as a typed object on top of the old tables. Reading finds the
 * invoice row by number, then adds customer, company and lines, and takes the totals as stored.
 * Saving recomputes the totals and then does the rest in one transaction: it updates or inserts
 * customer, supplier and invoice, replaces the lines and the document-level allowances and
 * charges, and notes the number in app_meta, where load_current_invoice finds it again. Snapshots
 * are JSON files beside the database and change no table.
 */
#include "sales/legacy/legacy_invoices.h"

#include "database/store_sql.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>

// The typed invoice of the first program generation: read, stored and marked as the current one.
namespace orvedo::sales::legacy {

using namespace database;

namespace {

// Key in app_meta that load_current_invoice reads and save_current_invoice writes. Both have to
// use the same one, or the saved invoice is not found again.
constexpr const char* CURRENT_INVOICE = "current_invoice_number";

// Only the first ten characters count, so a stored "2024-03-05T10:15:00" is parsed as
// "2024-03-05". An empty or shorter text passes through substr unchanged and is left to
// parse_date.
std::optional<Date> date_at(const Json& row, const char* column)
{
    return parse_date(text_at(row, column).substr(0, 10));
}

// A missing date becomes JSON null, not an empty text.
Json date_or_null(std::optional<Date> date)
{
    return date ? Json(to_iso(*date)) : Json();
}

LineItem line_item(const Json& line)
{
    LineItem item;
    item.description = text_at(line, "description");
    item.quantity = number_at(line, "quantity");
    item.unit = text_at(line, "unit");
    item.unit_price = number_at(line, "unit_price");
    item.tax_rate = number_at(line, "tax_rate");
    item.total = number_at(line, "total");
    return item;
}

// Only these fields stand on an invoice; the others of a stored record stay as they are.
Json customer_on_invoice(const parties::Customer& customer)
{
    // The number is trimmed before text_or_null, so that one made of blanks counts as missing.
    // save_current_invoice relies on the null to tell whether there is a customer at all.
    return {{"customer_number", text_or_null(trimmed(customer.customer_number))}, {"name", customer.name},
        {"street", text_or_null(customer.street)}, {"zip", text_or_null(customer.zip)},
        {"city", text_or_null(customer.city)}, {"country", text_or_null(customer.country)},
        {"vat_id", text_or_null(customer.vat_id)}};
}

Json company_on_invoice(const parties::Company& company)
{
    const auto record = to_json(company);
    auto row = Json::object();
    // The names serve both as keys of to_json(company) and as columns of the suppliers table. They
    // are read without a fallback, so a new one has to exist in both places.
    for (const auto* column :
        {"name", "address", "vat_id", "tax_number", "register", "contact_email", "contact_phone", "bank",
            "iban", "bic", "logo_path", "street", "zip", "city", "country", "legal_registration_id"})
        row[column] = record[column];
    return row;
}

// Updates the row with the same business key or inserts a new one; among duplicates the lowest id
// is updated. A null key equals nothing in SQL, so such a row is inserted. Table and column names
// are formatted into the statement and must be constants of the code; only the key value is bound.
void store_where(SQLite::Database& db, const char* table, const char* key_column, const Json& row)
{
    const auto id = query_value(db,
        fmt::format("SELECT id FROM {} WHERE {} = ? ORDER BY id LIMIT 1", table, key_column),
        {row[key_column]});
    if (id.is_null())
        insert_row(db, table, row, Stamps::created_and_updated);
    else
        update_row(db, table, row, "id", id);
}

// Each row needs the id of a line that is already stored, so store_lines calls this after
// inserting the line.
void store_line_items(
    SQLite::Database& db, const char* table, long long line_id, const std::vector<AllowanceCharge>& items)
{
    for (const auto& item : items) {
        auto row = to_json(item);
        row["line_id"] = line_id;
        insert_row(db, table, row);
    }
}

// The lines are replaced as a whole and get new ids, so a line id read before a save must not be
// used after it. Allowances and charges of the old lines go through ON DELETE CASCADE, which
// SQLite follows only while foreign keys are enabled on the connection.
void store_lines(SQLite::Database& db, const Json& invoice_id, const std::vector<LineItem>& items)
{
    execute(db, "DELETE FROM invoice_lines WHERE invoice_id = ?", {invoice_id});
    int number = 0;
    for (const auto& item : items) {
        // Numbers start at 1 and follow the order of the vector: three items get 1, 2 and 3.
        // get_invoice_by_number sorts by them to restore that order.
        const auto line_id = insert_row(db, "invoice_lines",
            {{"invoice_id", invoice_id}, {"line_number", ++number}, {"description", item.description},
                {"quantity", item.quantity}, {"unit", text_or_null(item.unit)},
                {"unit_price", item.unit_price}, {"tax_rate", item.tax_rate}, {"total", item.total}});
        store_line_items(db, "line_allowances", line_id, item.allowances);
        store_line_items(db, "line_charges", line_id, item.charges);
    }
}

// These rows hang on the invoice number in doc_id, not on the row id. The type is compared in
// upper case, so rows marked "invoice" are replaced too, while those without a type stay. An empty
// list just removes what was there.
void replace_document_items(
    SQLite::Database& db, const char* table, const std::string& invoice_number, const Records& items)
{
    execute(db,
        fmt::format("DELETE FROM {} WHERE upper(COALESCE(doc_type, '')) = 'INVOICE' AND doc_id = ?", table),
        {invoice_number});
    for (const auto& item : items) {
        // The code may come under either key but is stored in the one column named code.
        const auto code = first_text(item, {"code", "reason_code"});
        const auto currency = first_text(item, {"currency"});
        insert_row(db, table,
            {{"doc_type", "INVOICE"}, {"doc_id", invoice_number}, {"code", text_or_null(code)},
                {"reason", get(item, "reason")}, {"amount", get(item, "amount")},
                {"currency", currency.empty() ? "EUR" : currency}});
    }
}

void save_document_items(
    const SQLiteStore& store, const char* table, const std::string& invoice_number, const Records& items)
{
    // The invoice is looked up before anything is deleted, so an unknown number throws with its
    // rows untouched. Without the check, rows could be stored for a document that does not exist.
    in_transaction(store, [&](SQLite::Database& db) {
        if (legacy_invoice(db, invoice_number).is_null())
            throw StoreError("Unknown invoice: " + invoice_number);
        replace_document_items(db, table, invoice_number, items);
    });
}

// Brings typed items into the form that replace_document_items takes from the public save methods,
// so both ways share one writer.
Records records(const std::vector<AllowanceCharge>& items)
{
    Records list;
    for (const auto& item : items)
        list.push_back(to_json(item));
    return list;
}

Records line_items(const SQLiteStore& store, const char* table, long long line_id)
{
    // The table may be absent until ensure_legacy_details has run. Reading does not create it and
    // reports no items instead.
    auto db = store.conn();
    if (!table_exists(db, table))
        return {};
    return query(db, fmt::format("SELECT * FROM {} WHERE line_id = ? ORDER BY id", table), {line_id});
}

// An unknown invoice has no items here, whereas saving items for it throws.
Records document_items_of(const SQLiteStore& store, const char* table, const std::string& invoice_number)
{
    auto db = store.conn();
    const auto invoice = legacy_invoice(db, invoice_number);
    return invoice.is_null() ? Records() : legacy_document_items(db, table, invoice);
}

}

std::optional<Invoice> LegacyInvoices::get_invoice_by_number(const std::string& invoice_number) const
{
    auto db = store_.conn();
    const auto row = legacy_invoice(db, invoice_number);
    if (row.is_null())
        return std::nullopt;
    Invoice invoice;
    invoice.invoice_number = invoice_number;
    // An invoice date that is missing or can't be parsed becomes a default Date, because the field
    // is not optional. The other two dates stay empty in that case.
    invoice.invoice_date = date_at(row, "invoice_date").value_or(Date());
    invoice.due_date = date_at(row, "due_date");
    invoice.service_date = date_at(row, "service_date");
    // The row is asked only for the customer number, so name and address come from the customer's
    // own record. If nobody is found, the invoice gets an empty customer and is still returned.
    invoice.customer = parties::Customers(store_)
                           .find_customer(text_at(row, "customer_number"))
                           .value_or(parties::Customer());
    invoice.supplier = parties::Companies(store_).get_company().value_or(parties::Company());
    for (const auto& line :
        query(db, "SELECT * FROM invoice_lines WHERE invoice_id = ? ORDER BY line_number", {row["id"]}))
        invoice.items.push_back(line_item(line));
    invoice.intro_text = text_at(row, "intro_text");
    invoice.payment_text = text_at(row, "payment_text");
    invoice.subtotal = number_at(row, "subtotal");
    invoice.tax_amount = number_at(row, "tax_amount");
    invoice.total = number_at(row, "total");
    return invoice;
}

// Without a noted number, or when no invoice has that number, there is no current invoice.
std::optional<Invoice> LegacyInvoices::load_current_invoice() const
{
    const auto number = store_.get_meta(CURRENT_INVOICE).value_or("");
    return number.empty() ? std::nullopt : get_invoice_by_number(number);
}

// Takes the invoice by value, so recomputing the totals leaves the caller's object as it was.
void LegacyInvoices::save_current_invoice(Invoice invoice)
{
    invoice.recompute_totals();
    const auto& number = invoice.invoice_number;
    const auto customer = customer_on_invoice(invoice.customer);
    // A name or a number is enough to store the customer. With neither, the customers table is not
    // touched and the invoice row gets a null number.
    const bool has_customer = !invoice.customer.name.empty() || !customer["customer_number"].is_null();
    const Json row = {{"invoice_number", number}, {"invoice_date", to_iso(invoice.invoice_date)},
        {"due_date", date_or_null(invoice.due_date)}, {"service_date", date_or_null(invoice.service_date)},
        {"customer_number", customer["customer_number"]}, {"intro_text", text_or_null(invoice.intro_text)},
        {"payment_text", text_or_null(invoice.payment_text)}, {"subtotal", invoice.subtotal},
        {"tax_amount", invoice.tax_amount}, {"total", invoice.total}};

    in_transaction(store_, [&](SQLite::Database& db) {
        // Has to be asked here, because ensure_legacy_details returns silently when the old
        // invoices are missing.
        if (!has_legacy_invoices(db))
            throw StoreError("Diese Datenbank führt keine Rechnungen der ersten Programmgeneration.");
        // Creates the tables for line allowances and charges, into which store_lines writes
        // further down.
        ensure_legacy_details(db);
        if (has_customer) {
            store_where(db, "customers", "customer_number", customer);
            append_journal(db, "customers", first_text(customer, {"customer_number", "name"}));
        }
        if (!invoice.supplier.name.empty()) {
            store_where(db, "suppliers", "name", company_on_invoice(invoice.supplier));
            append_journal(db, "suppliers", invoice.supplier.name);
        }
        // The invoice row comes before its lines: they need its id, which for a new invoice exists
        // only after this step.
        store_where(db, "invoices", "invoice_number", row);
        store_lines(db, legacy_invoice(db, number)["id"], invoice.items);
        replace_document_items(db, "document_allowances", number, records(invoice.document_allowances));
        replace_document_items(db, "document_charges", number, records(invoice.document_charges));
        // Written on db, not through store_, so that the mark belongs to the same transaction as
        // the invoice it names.
        execute(db, "INSERT OR REPLACE INTO app_meta (key, value) VALUES (?, ?)", {CURRENT_INVOICE, number});
        append_journal(db, "snapshots", number);
    });
}

// Writes the invoice as it was passed, without recomputing totals, and returns the path. The name
// joins number and file stamp with an underscore; the number goes through safe_segment first, as
// it becomes part of a path.
std::string LegacyInvoices::snapshot_invoice(const Invoice& invoice) const
{
    const auto path = store_.snapshots_dir()
        / to_path(fmt::format("{}_{}.json", safe_segment(invoice.invoice_number), file_stamp()));
    write_json_file(path, to_json(invoice));
    return from_path(path);
}

Records LegacyInvoices::list_document_allowances(const std::string& invoice_number) const
{
    return document_items_of(store_, "document_allowances", invoice_number);
}

Records LegacyInvoices::list_document_charges(const std::string& invoice_number) const
{
    return document_items_of(store_, "document_charges", invoice_number);
}

void LegacyInvoices::save_document_allowances(const std::string& invoice_number, const Records& items)
{
    save_document_items(store_, "document_allowances", invoice_number, items);
}

void LegacyInvoices::save_document_charges(const std::string& invoice_number, const Records& items)
{
    save_document_items(store_, "document_charges", invoice_number, items);
}

Records LegacyInvoices::list_line_allowances(long long line_id) const
{
    return line_items(store_, "line_allowances", line_id);
}

Records LegacyInvoices::list_line_charges(long long line_id) const
{
    return line_items(store_, "line_charges", line_id);
}

}
