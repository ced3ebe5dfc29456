#pragma once

// Called by nothing yet: the program keeps documents by `sales/store/sales_repository.h`.

#include "database/store.h"
#include "sales/legacy/invoice.h"

#include <variant>

// Invoices as the first program generation kept them: rows of `invoices` with a whole-number `id`. Databases
// created later have another table of that name; there these invoices do not exist.
namespace orvedo::sales::legacy {

using database::Records;

// By its row id or its number.
using InvoiceRef = std::variant<long long, std::string>;

bool has_legacy_invoices(SQLite::Database& db);
// The invoice's row, or null.
Json legacy_invoice(SQLite::Database& db, const InvoiceRef& invoice);
// The rows of a table of details; none while the table has not been needed.
Records legacy_details(SQLite::Database& db, const char* table, const char* columns, const Json& invoice_id);

// Allowances or charges of the whole invoice.
Records legacy_document_items(SQLite::Database& db, const char* table, const Json& invoice);
// Creates the tables and columns that such invoices may need and lack.
void ensure_legacy_details(SQLite::Database& db);

// Tables and columns for what such an invoice carries beside lines and totals are created when something is
// first stored. Writing throws StoreError for an unknown invoice; reading finds nothing.
class LegacyInvoices {
public:
    explicit LegacyInvoices(const database::SQLiteStore& store) : store_(store) { }

    Records list_invoices() const;
    std::optional<Invoice> get_invoice_by_number(const std::string& invoice_number) const;
    // Null on a database without such invoices.
    Json get_invoice_with_full_details(const InvoiceRef& invoice) const;

    std::optional<Invoice> load_current_invoice() const;
    void save_current_invoice(Invoice invoice);
    // Answers where the snapshot was written.
    std::string snapshot_invoice(const Invoice& invoice) const;

    Records list_document_allowances(const std::string& invoice_number) const;
    Records list_document_charges(const std::string& invoice_number) const;
    void save_document_allowances(const std::string& invoice_number, const Records& items);
    void save_document_charges(const std::string& invoice_number, const Records& items);
    Records list_line_allowances(long long line_id) const;
    Records list_line_charges(long long line_id) const;

    // The invoices that a credit note corrects.
    Records list_billing_references(const InvoiceRef& invoice) const;
    void save_billing_references(const InvoiceRef& invoice, const Records& references);
    void update_references(const InvoiceRef& invoice, const Json& references);

    Records get_prepaid_amounts(const InvoiceRef& invoice) const;
    void save_prepaid_amounts(const InvoiceRef& invoice, const Records& amounts);
    // Of a card number only the last four digits are kept.
    void update_payment_means(const InvoiceRef& invoice, const Json& means);

    Records get_attachments(const InvoiceRef& invoice) const;
    long long save_attachment(const InvoiceRef& invoice, const Json& attachment);
    void delete_attachment(long long attachment_id);

    void set_delivery_date(const InvoiceRef& invoice, const std::string& date);
    // An empty record removes the location.
    void set_delivery_location(const InvoiceRef& invoice, const Json& location);
    std::optional<Json> get_delivery_location(const InvoiceRef& invoice) const;

private:
    Records details(const InvoiceRef& invoice, const char* table, const char* columns) const;
    void replace_details(const InvoiceRef& invoice, const char* table, const Records& rows);
    void update_invoice(const InvoiceRef& invoice, const Json& columns);

    const database::SQLiteStore& store_;
};

inline constexpr const char* BILLING_REFERENCE_COLUMNS = "preceding_invoice_id, preceding_invoice_issue_date";
inline constexpr const char* PREPAID_COLUMNS
    = "prepayment_invoice_id, prepayment_invoice_date, prepaid_amount, prepaid_tax_amount, currency_code";
inline constexpr const char* ATTACHMENT_COLUMNS
    = "id, filename, description, mime_type, embedded_data, external_uri, file_size";
inline constexpr const char* DELIVERY_COLUMNS
    = "location_name AS name, street, additional_street, city, postal_code, country_code";

}
