/*
 * Keeps what an old invoice has beyond its lines, partly in extra columns of invoices and partly
 * in tables that refer to it by invoice_id. Writing goes through id_for_writing, which finds the
 * invoice and creates missing tables and columns before update_invoice, replace_details or
 * save_attachment stores anything. Reading goes through details and creates nothing. An unknown
 * invoice gives no records when read but throws when written. Lists are replaced as a whole, while
 * attachments are added and deleted singly.
 */
#include "sales/legacy/legacy_invoices.h"

#include "database/store_sql.h"
#include "foundation/json_access.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales::legacy {

using namespace database;

namespace {

// Each name is at once a key accepted from the caller and a column of invoices. One added here is
// created by ensure_legacy_details and written by update_references without further changes.
constexpr const char* REFERENCES[] = {"buyer_reference", "project_reference", "contract_reference",
    "purchase_order_reference", "sales_order_reference"};
// Used in the same two ways, for update_payment_means. The card number is shortened there before
// it is stored.
constexpr const char* PAYMENT_MEANS[] = {"payment_means_code", "payment_means_text", "creditor_iban",
    "creditor_bic", "creditor_name", "debtor_iban", "debtor_bic", "payment_mandate_id", "payment_card_number",
    "payment_card_holder", "payment_card_type", "payment_service_provider", "payment_reference_id"};
constexpr const char* CREDIT_NOTE[]
    = {"invoice_type_code", "preceding_invoice_reference", "preceding_invoice_date"};

// Can be run any number of times, since existing tables and indexes are skipped. For the same
// reason a column added to this text does not reach a database that already has the table; that
// takes an ALTER TABLE as for invoices. An attachment needs embedded data or an external address,
// or the CHECK rejects it.
constexpr const char* DETAIL_TABLES = R"(
    CREATE TABLE IF NOT EXISTS line_allowances (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        line_id INTEGER NOT NULL REFERENCES invoice_lines (id) ON DELETE CASCADE,
        amount REAL NOT NULL, base_amount REAL, percentage REAL, tax_category_code TEXT DEFAULT 'S',
        tax_rate REAL DEFAULT 19.0, reason TEXT, reason_code TEXT, created_at DATETIME DEFAULT CURRENT_TIMESTAMP);
    CREATE INDEX IF NOT EXISTS idx_line_allowance_line ON line_allowances (line_id);
    CREATE TABLE IF NOT EXISTS line_charges (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        line_id INTEGER NOT NULL REFERENCES invoice_lines (id) ON DELETE CASCADE,
        amount REAL NOT NULL, base_amount REAL, percentage REAL, tax_category_code TEXT DEFAULT 'S',
        tax_rate REAL DEFAULT 19.0, reason TEXT, reason_code TEXT, created_at DATETIME DEFAULT CURRENT_TIMESTAMP);
    CREATE INDEX IF NOT EXISTS idx_line_charge_line ON line_charges (line_id);
    CREATE TABLE IF NOT EXISTS billing_references (
        id INTEGER PRIMARY KEY AUTOINCREMENT, invoice_id INTEGER NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
        preceding_invoice_id TEXT NOT NULL, preceding_invoice_issue_date TEXT, created_at TEXT DEFAULT CURRENT_TIMESTAMP);
    CREATE INDEX IF NOT EXISTS idx_billing_references_invoice ON billing_references (invoice_id);
    CREATE TABLE IF NOT EXISTS prepaid_amounts (
        id INTEGER PRIMARY KEY AUTOINCREMENT, invoice_id INTEGER NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
        prepayment_invoice_id TEXT, prepayment_invoice_date TEXT, prepaid_amount REAL NOT NULL, prepaid_tax_amount REAL,
        currency_code TEXT DEFAULT 'EUR', created_at TEXT DEFAULT CURRENT_TIMESTAMP);
    CREATE INDEX IF NOT EXISTS idx_prepaid_invoice ON prepaid_amounts (invoice_id);
    CREATE TABLE IF NOT EXISTS attachments (
        id INTEGER PRIMARY KEY AUTOINCREMENT, invoice_id INTEGER NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
        filename TEXT NOT NULL, description TEXT, mime_type TEXT, embedded_data BLOB, external_uri TEXT,
        file_size INTEGER, created_at TEXT DEFAULT CURRENT_TIMESTAMP,
        CHECK (embedded_data IS NOT NULL OR external_uri IS NOT NULL));
    CREATE INDEX IF NOT EXISTS idx_attachments_invoice ON attachments (invoice_id);
    CREATE TABLE IF NOT EXISTS delivery_locations (
        id INTEGER PRIMARY KEY AUTOINCREMENT, invoice_id INTEGER NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
        location_name TEXT, street TEXT, additional_street TEXT, city TEXT, postal_code TEXT,
        country_code TEXT DEFAULT 'DE', created_at TEXT DEFAULT CURRENT_TIMESTAMP);
    CREATE INDEX IF NOT EXISTS idx_delivery_locations_invoice ON delivery_locations (invoice_id);
)";

// SQLite gives rows that already exist the default of an added column, so older invoices then read
// '380' and '30' in these two. The remaining columns are null for them.
std::string column_type(std::string_view column)
{
    return column == "invoice_type_code" ? "TEXT DEFAULT '380'"
        : column == "payment_means_code" ? "TEXT DEFAULT '30'"
                                         : "TEXT";
}

// To be called inside the transaction that does the writing. The lookup comes first, so an unknown
// invoice throws before any table or column is added.
Json id_for_writing(SQLite::Database& db, const InvoiceRef& invoice)
{
    const auto row = legacy_invoice(db, invoice);
    if (row.is_null())
        throw StoreError("Unknown invoice.");
    ensure_legacy_details(db);
    return row["id"];
}

// Drops foreign keys, so that no name chosen by the caller becomes a column name. Each listed key
// is in the result even if the record lacks it, so an update writes the whole group and not just
// the values given.
Json only(const Json& record, std::span<const char* const> keys)
{
    auto columns = Json::object();
    for (const auto* key : keys)
        columns[key] = get(record, key);
    return columns;
}

// Works on its own copy, so the caller's record is not changed.
Json with_default(Json record, const char* key, const Json& value)
{
    set_if_missing(record, key, value);
    return record;
}

}

// Does nothing in a database without the old invoices. Otherwise it can be called before each
// write, as it adds only what is absent.
void ensure_legacy_details(SQLite::Database& db)
{
    if (!has_legacy_invoices(db))
        return;
    db.exec(DETAIL_TABLES);
    // SQLite has no IF NOT EXISTS for ADD COLUMN and fails on a column that is already there,
    // hence the comparison. The names are read once, so no column may stand in two of the lists
    // below.
    const auto present = column_names(db, "invoices");
    const auto add = [&](const char* column) {
        if (std::ranges::find(present, column) == present.end())
            db.exec(fmt::format("ALTER TABLE invoices ADD COLUMN {} {}", column, column_type(column)));
    };
    std::ranges::for_each(CREDIT_NOTE, add);
    std::ranges::for_each(REFERENCES, add);
    std::ranges::for_each(PAYMENT_MEANS, add);
    add("actual_delivery_date");
}

Records LegacyInvoices::details(const InvoiceRef& invoice, const char* table, const char* columns) const
{
    auto db = store_.conn();
    const auto row = legacy_invoice(db, invoice);
    return row.is_null() ? Records() : legacy_details(db, table, columns, row["id"]);
}

// Deleting and inserting share one transaction, so that the old rows don't go without the new ones
// taking their place. An empty list clears the table for this invoice.
void LegacyInvoices::replace_details(const InvoiceRef& invoice, const char* table, const Records& rows)
{
    in_transaction(store_, [&](SQLite::Database& db) {
        const auto id = id_for_writing(db, invoice);
        execute(db, fmt::format("DELETE FROM {} WHERE invoice_id = ?", table), {id});
        // A copy, because the invoice id is added to each row. It overrides one that came with the
        // record.
        for (auto row : rows) {
            row["invoice_id"] = id;
            insert_row(db, table, row);
        }
    });
}

// The keys of columns become column names, so callers pass them through only or write them as
// constants.
void LegacyInvoices::update_invoice(const InvoiceRef& invoice, const Json& columns)
{
    in_transaction(store_, [&](SQLite::Database& db) {
        const auto id = id_for_writing(db, invoice);
        update_row(db, "invoices", columns, "id", id);
    });
}

Records LegacyInvoices::list_billing_references(const InvoiceRef& invoice) const
{
    return details(invoice, "billing_references", BILLING_REFERENCE_COLUMNS);
}

void LegacyInvoices::save_billing_references(const InvoiceRef& invoice, const Records& references)
{
    constexpr const char* COLUMNS[] = {"preceding_invoice_id", "preceding_invoice_issue_date"};
    Records rows;
    for (const auto& reference : references)
        rows.push_back(only(reference, COLUMNS));
    replace_details(invoice, "billing_references", rows);
}

// Writes all five references at once: callers have to pass those that should stay, too.
void LegacyInvoices::update_references(const InvoiceRef& invoice, const Json& references)
{
    update_invoice(invoice, only(references, REFERENCES));
}

Records LegacyInvoices::get_prepaid_amounts(const InvoiceRef& invoice) const
{
    return details(invoice, "prepaid_amounts", PREPAID_COLUMNS);
}

void LegacyInvoices::save_prepaid_amounts(const InvoiceRef& invoice, const Records& amounts)
{
    constexpr const char* COLUMNS[] = {"prepayment_invoice_id", "prepayment_invoice_date", "prepaid_amount",
        "prepaid_tax_amount", "currency_code"};
    Records rows;
    // The defaults must be set before only, which puts in every key and so leaves none missing.
    // The table's own default of EUR would not help, as it applies only to a column that the
    // INSERT does not name.
    for (const auto& amount : amounts)
        rows.push_back(only(
            with_default(with_default(amount, "prepaid_tax_amount", 0), "currency_code", "EUR"), COLUMNS));
    replace_details(invoice, "prepaid_amounts", rows);
}

void LegacyInvoices::update_payment_means(const InvoiceRef& invoice, const Json& means)
{
    auto columns = only(means, PAYMENT_MEANS);
    auto& card = columns["payment_card_number"];
    // At most the last four characters of a card number are stored. With 16 characters substr
    // starts at 12, so "1234567890123456" becomes "3456"; "123" starts at 0 and stays whole. card
    // refers into columns, so this changes what is written below.
    if (const auto number = as_text(card); !number.empty())
        card = number.substr(number.size() - std::min<size_t>(4, number.size()));
    update_invoice(invoice, columns);
}

Records LegacyInvoices::get_attachments(const InvoiceRef& invoice) const
{
    return details(invoice, "attachments", ATTACHMENT_COLUMNS);
}

// Adds to the attachments already there and returns the id of the new row, which delete_attachment
// takes.
long long LegacyInvoices::save_attachment(const InvoiceRef& invoice, const Json& attachment)
{
    constexpr const char* COLUMNS[]
        = {"filename", "description", "mime_type", "embedded_data", "external_uri", "file_size"};
    return in_transaction(store_, [&](SQLite::Database& db) {
        // The invoice id is added after the filtering, which would drop it. Finding it also
        // creates the table if needed, so this has to come before the insert.
        auto row = only(attachment, COLUMNS);
        row["invoice_id"] = id_for_writing(db, invoice);
        return insert_row(db, "attachments", row);
    });
}

// Needs no invoice, since the id belongs to the attachment itself. An unknown id or an absent
// table is no error.
void LegacyInvoices::delete_attachment(long long attachment_id)
{
    auto db = store_.conn();
    if (table_exists(db, "attachments"))
        execute(db, "DELETE FROM attachments WHERE id = ?", {attachment_id});
}

// An empty date clears the column.
void LegacyInvoices::set_delivery_date(const InvoiceRef& invoice, const std::string& date)
{
    update_invoice(invoice, {{"actual_delivery_date", text_or_null(date)}});
}

void LegacyInvoices::set_delivery_location(const InvoiceRef& invoice, const Json& location)
{
    constexpr const char* COLUMNS[]
        = {"location_name", "street", "additional_street", "city", "postal_code", "country_code"};
    Records rows;
    // An unset location leaves the list empty, so replace_details only deletes. Otherwise one row
    // is stored, which is why an invoice has one location at most after a save.
    if (!is_unset(location)) {
        auto row = with_default(location, "country_code", "DE");
        // Callers give the name under "name", the table calls it location_name. It is copied
        // before only drops the former key, and replaces a location_name that the caller may have
        // passed.
        row["location_name"] = get(location, "name");
        rows.push_back(only(row, COLUMNS));
    }
    replace_details(invoice, "delivery_locations", rows);
}

std::optional<Json> LegacyInvoices::get_delivery_location(const InvoiceRef& invoice) const
{
    const auto locations = details(invoice, "delivery_locations", DELIVERY_COLUMNS);
    return locations.empty() ? std::nullopt : std::optional(locations.front());
}

}
