/*
 * Reads invoices of the first program generation straight from their tables. Both reading methods
 * first ask has_legacy_invoices, as later databases have a different table of the same name. For
 * full details the header row is fetched first, and its id, invoice number and customer number
 * then lead to the lines, items, customer and other parts. Tables of details may be absent, so
 * their existence is checked before they are queried, and an absent one counts as having no rows.
 */
#include "sales/legacy/legacy_invoices.h"

#include "database/store_sql.h"
#include "foundation/json_access.h"

#include <fmt/format.h>
#include <unordered_map>

namespace orvedo::sales::legacy {

using namespace database;

namespace {

// The allowances or charges of all lines of an invoice, by line.
std::unordered_map<long long, Json> by_line(SQLite::Database& db, const char* table, const Json& invoice_id)
{
    std::unordered_map<long long, Json> lines;
    if (!table_exists(db, table))
        return lines;
    // One query covers all lines of the invoice, and ordering by id keeps the stored order within
    // each line. The table name is formatted in because SQL parameters can stand only for values;
    // callers pass fixed names.
    for (auto& row : query(db,
             fmt::format("SELECT * FROM {} WHERE line_id IN (SELECT id FROM invoice_lines"
                         " WHERE invoice_id = ?) ORDER BY id",
                 table),
             {invoice_id})) {
        // Taken before the row is moved into its list.
        const auto line_id = row["line_id"].get<long long>();
        lines.try_emplace(line_id, Json::array()).first->second.push_back(std::move(row));
    }
    return lines;
}

Json lines_of(SQLite::Database& db, const Json& invoice_id)
{
    // Both maps are loaded before the loop, so the number of queries does not grow with the number
    // of lines.
    auto allowances = by_line(db, "line_allowances", invoice_id);
    auto charges = by_line(db, "line_charges", invoice_id);
    auto lines = Json::array();
    for (auto& line :
        query(db, "SELECT * FROM invoice_lines WHERE invoice_id = ? ORDER BY line_number", {invoice_id})) {
        const auto id = line["id"].get<long long>();
        // A line without entries gets an empty array here, so readers find a list under both keys.
        line["allowances"] = allowances.try_emplace(id, Json::array()).first->second;
        line["charges"] = charges.try_emplace(id, Json::array()).first->second;
        lines.push_back(std::move(line));
    }
    return lines;
}

Json payment_means_of(const Json& header)
{
    // Without a code there are no payment means at all, even if the header holds an IBAN. The
    // check also ensures that the member exists, which reading it with [] from a const record
    // below requires.
    if (is_unset(get(header, "payment_means_code")))
        return nullptr;
    // Stays null unless a card number is stored; a holder or card type alone makes no card.
    Json card;
    if (const auto& number = get(header, "payment_card_number"); !is_unset(number))
        card = {{"primary_account_number", number}, {"holder_name", get(header, "payment_card_holder")},
            {"card_type", get(header, "payment_card_type")}};
    Json means = {{"code", header["payment_means_code"]}, {"text", get(header, "payment_means_text")}};
    for (const auto* key : {"creditor_iban", "creditor_bic", "creditor_name", "debtor_iban", "debtor_bic"})
        means[key] = get(header, key);
    means["mandate_reference"] = get(header, "payment_mandate_id");
    means["service_provider"] = get(header, "payment_service_provider");
    means["payment_reference"] = get(header, "payment_reference_id");
    means["card"] = std::move(card);
    return means;
}

}

bool has_legacy_invoices(SQLite::Database& db)
{
    // Both columns must be there, since the table's name alone does not tell the generations
    // apart.
    return column_exists(db, "invoices", "id") && column_exists(db, "invoices", "invoice_date");
}

Json legacy_invoice(SQLite::Database& db, const InvoiceRef& invoice)
{
    if (!has_legacy_invoices(db))
        return nullptr;
    // The type decides, not the look of the value: the number 42 is a row id, the text "42" an
    // invoice number.
    if (const auto* id = std::get_if<long long>(&invoice))
        return query_row(db, "SELECT * FROM invoices WHERE id = ?", {*id});
    return query_row(db, "SELECT * FROM invoices WHERE invoice_number = ?", {std::get<std::string>(invoice)});
}

// Table and columns go into the SQL text as they are, so they must be fixed names from the code;
// only the invoice id is bound as a value.
Records legacy_details(SQLite::Database& db, const char* table, const char* columns, const Json& invoice_id)
{
    if (!table_exists(db, table))
        return {};
    return query(
        db, fmt::format("SELECT {} FROM {} WHERE invoice_id = ? ORDER BY id", columns, table), {invoice_id});
}

// Allowances and charges of the whole invoice are found by document type and number; tables that were never
// upgraded know only the row id.
Records legacy_document_items(SQLite::Database& db, const char* table, const Json& invoice)
{
    // A table that does not exist also goes this way, and legacy_details then answers with no
    // rows.
    if (!column_exists(db, table, "doc_id"))
        return legacy_details(db, table, "*", invoice["id"]);
    // The type is matched in any letter case; a row whose doc_type is null is not found.
    auto rows = query(db,
        fmt::format(
            "SELECT * FROM {} WHERE upper(COALESCE(doc_type, '')) = 'INVOICE' AND doc_id = ? ORDER BY id",
            table),
        {invoice["invoice_number"]});
    // Brings rows of differing table layouts to one shape: the reason code may come from the
    // column "code", and columns that are lacking appear as null.
    for (auto& row : rows) {
        set_if_missing(row, "reason_code", get(row, "code"));
        for (const auto* key : {"base_amount", "percentage", "tax_category_code", "tax_rate"})
            set_if_missing(row, key, nullptr);
    }
    return rows;
}

Records LegacyInvoices::list_invoices() const
{
    auto db = store_.conn();
    if (!has_legacy_invoices(db))
        return {};
    // The left join keeps invoices whose customer is not on file, with a null name. Within one day
    // the higher row id comes first.
    return query(db,
        "SELECT i.invoice_number, i.invoice_date, i.customer_number, c.name AS customer_name, i.total"
        " FROM invoices i LEFT JOIN customers c ON c.customer_number = i.customer_number"
        " ORDER BY i.invoice_date DESC, i.id DESC");
}

Json LegacyInvoices::get_invoice_with_full_details(const InvoiceRef& invoice) const
{
    auto db = store_.conn();
    // Asked here although legacy_invoice asks too: its null could mean either such a database or
    // an unknown invoice, and only the latter is an error.
    if (!has_legacy_invoices(db))
        return nullptr;
    const auto header = legacy_invoice(db, invoice);
    if (header.is_null())
        throw StoreError(
            std::holds_alternative<long long>(invoice) ? "Invoice not found." : "Unknown invoice.");

    const auto& invoice_id = header["id"];
    const auto locations = legacy_details(db, "delivery_locations", DELIVERY_COLUMNS, invoice_id);
    // The supplier is the newest row on file, not one tied to the invoice. Of several delivery
    // locations the first is taken; without one the member is null.
    return {{"header", header},
        {"customer",
            query_row(
                db, "SELECT * FROM customers WHERE customer_number = ?", {get(header, "customer_number")})},
        {"supplier", query_row(db, "SELECT * FROM suppliers ORDER BY id DESC LIMIT 1")},
        {"lines", lines_of(db, invoice_id)},
        {"document_allowances", legacy_document_items(db, "document_allowances", header)},
        {"document_charges", legacy_document_items(db, "document_charges", header)},
        {"billing_references",
            legacy_details(db, "billing_references", BILLING_REFERENCE_COLUMNS, invoice_id)},
        {"prepaid_amounts", legacy_details(db, "prepaid_amounts", PREPAID_COLUMNS, invoice_id)},
        {"attachments", legacy_details(db, "attachments", ATTACHMENT_COLUMNS, invoice_id)},
        {"delivery_location", locations.empty() ? Json() : locations.front()},
        {"payment_means", payment_means_of(header)}};
}

}
