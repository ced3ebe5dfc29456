/*
 * Builds the rows of the document lists from table columns, so that the stored JSON need not be
 * parsed for each document. list_columns derives those columns from a snapshot, and read_row turns
 * them back into an ArchiveRow. Rows whose columns were never filled are noticed while reading and
 * completed from their payload, and fill_list_columns fills them for good in batches. list_sql,
 * the two member arrays and read_row depend on one shared column order. Invoices from the oldest
 * table are read separately.
 */
#include "sales/store/document_list.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// Describes one table in pieces of SQL that are inserted into the queries as they stand. They must
// remain constants and never carry input.
struct ListTable {
    const char* name;
    const char* key;
    const char* payload;
    const char* due_date; // column or constant
    // Six expressions separated by commas: four texts, then deducted and cash_discounts. A
    // different count would shift the amounts behind them.
    const char* invoice_columns;
    // Condition for the rows that are listed. It is also applied when counting, when loading
    // payloads and when filling columns, so all of them see the same documents.
    const char* living;
    const char* order;
    const char* unfilled; // rows of older versions
};

// Fills the six places for tables without these columns. The texts are empty and not NULL, because
// read_row takes a NULL in deducted for an unfilled row.
constexpr const char* NO_INVOICE_COLUMNS = "'', '', '', '', '', ''";

// An invoice is also unfilled if its discounts lack the base amount: [{"days":14,"percent":2}]
// matches, the same entry with "base" does not, and neither does the empty text of an invoice
// without discounts.
constexpr ListTable INVOICES = {"snapshots", "doc_id", "payload_json", "due_date",
    "type_code, variant, preceding_number, preceding_effect, deducted, cash_discounts",
    "doc_type = 'INVOICE'", "coalesce(updated_at, created_at) DESC",
    "(amount_due IS NULL OR deducted IS NULL"
    " OR (cash_discounts LIKE '[%' AND cash_discounts NOT LIKE '%\"base\"%'))"};
constexpr ListTable OFFERS = {"offers", "offer_id", "snapshot_json", "valid_until", NO_INVOICE_COLUMNS,
    "deleted = 0", "date_issue DESC, created_at DESC", "amount_due IS NULL"};
constexpr ListTable CONFIRMATIONS = {"order_confirmations", "oc_id", "snapshot_json", "''",
    NO_INVOICE_COLUMNS, "deleted = 0", "date_issue DESC, created_at DESC", "amount_due IS NULL"};

// Every type other than offer and confirmation, even an unknown one, leads to the invoices.
const ListTable& table_of(const std::string& type)
{
    if (type == DocumentType::OFFER)
        return OFFERS;
    return type == DocumentType::OC ? CONFIRMATIONS : INVOICES;
}

// In the order of the query.
constexpr std::string ArchiveRow::*TEXTS[] = {&ArchiveRow::id, &ArchiveRow::snapshot_id, &ArchiveRow::status,
    &ArchiveRow::customer, &ArchiveRow::customer_number, &ArchiveRow::date, &ArchiveRow::currency,
    &ArchiveRow::created_at, &ArchiveRow::updated_at, &ArchiveRow::due_date, &ArchiveRow::type_code,
    &ArchiveRow::variant, &ArchiveRow::preceding_number, &ArchiveRow::preceding_effect};
// Continues the order of the query after the two lists. The claim has to stay last, because
// read_row checks the column it read last for NULL.
constexpr double ArchiveRow::*AMOUNTS[] = {&ArchiveRow::tax, &ArchiveRow::gross, &ArchiveRow::claim};

// Yields 19 columns: 14 texts as in TEXTS, the two lists, and three amounts as in AMOUNTS. A
// column added here needs its member at the same place there.
std::string list_sql(const ListTable& table)
{
    return fmt::format("SELECT {}, snapshot_id, status, customer_name, customer_number, date_issue, currency,"
                       " created_at, updated_at, {}, {}, tax_total, gross_total, amount_due"
                       " FROM {} WHERE {} ORDER BY {}",
        table.key, table.due_date, table.invoice_columns, table.name, table.living, table.order);
}

// Most invoices have none of either, and an empty text.
std::string list_text(const Json& list)
{
    // The empty text says that the column was filled and there is nothing to list, while NULL says
    // that it was not filled.
    return list.empty() ? std::string() : to_compact_json(list);
}

// NULL, an empty text and unreadable JSON all give null, over which the loops in read_lists run
// zero times.
Json parse_list(const SQLite::Column& column)
{
    return column.getBytes() > 0 ? parse_json(column.getString()).value_or(Json()) : Json();
}

// The keys written here and in discounts_text are the ones read_lists looks for. Renaming one
// would silently turn stored values into defaults.
std::string deducted_text(const std::vector<DeductedPayment>& payments)
{
    auto list = Json::array();
    for (const auto& each : payments)
        list.push_back({{"invoice", each.invoice}, {"reference", each.reference}, {"rate", each.tax_rate},
            {"gross", each.gross}});
    return list_text(list);
}

std::string discounts_text(const std::vector<CashDiscount>& discounts)
{
    auto list = Json::array();
    for (const auto& each : discounts)
        list.push_back({{"days", each.days}, {"percent", each.percent}, {"base", each.base}});
    return list_text(list);
}

void read_lists(ArchiveRow& row, const Json& deducted, const Json& discounts)
{
    for (const auto& each : deducted)
        row.deducted.push_back({text_at(each, "invoice"), text_at(each, "reference"), number_at(each, "rate"),
            number_at(each, "gross")});
    for (const auto& each : discounts)
        row.cash_discounts.push_back(
            {as_int(get(each, "days")), number_at(each, "percent"), number_at(each, "base")});
}

// Returns whether the row's columns are filled.
bool read_row(SQLite::Statement& query, const std::string& type, ArchiveRow& row)
{
    // The index runs through all columns across both loops, so each read has to happen exactly
    // once and in this order.
    int index = 0;
    for (const auto member : TEXTS) {
        const auto column = query.getColumn(index++);
        // The text is fetched before its length, because SQLite may convert the value first and
        // the byte count refers to the converted text. Using the length keeps embedded zero bytes.
        const char* text = column.getText();
        (row.*member).assign(text, static_cast<size_t>(column.getBytes()));
    }
    const auto deducted = query.getColumn(index++);
    const auto discounts = parse_list(query.getColumn(index++));
    read_lists(row, parse_list(deducted), discounts);
    for (const auto member : AMOUNTS)
        row.*member = query.getColumn(index++).getDouble();
    // There is no column for the net amount in the query, so it is derived: gross 119.00 less tax
    // 19.00 gives 100.00. Rounding removes the binary remainder of the subtraction.
    row.net = round2_half_even(row.gross - row.tax);
    row.number = row.id;
    row.doc_type = type;
    row.status = normalize_status(row.status);
    if (row.currency.empty())
        row.currency = "EUR";
    const auto lacks_base = [](const Json& discount) { return is_missing(discount, "base"); };
    // After the loop index - 1 is amount_due. This repeats in code what the table's unfilled
    // condition says in SQL, so both have to change together.
    return !deducted.isNull() && !query.isColumnNull(index - 1)
        && std::ranges::none_of(discounts, lacks_base);
}

// A document that cannot be read is listed all the same, or it would seem lost.
void read_unfilled(ArchiveRow& row, const std::string& payload)
{
    const auto snapshot = parse_json(payload);
    if (!snapshot || !snapshot->is_object()) {
        // The row keeps whatever its columns gave. Its date is taken from the last update or else
        // the creation, so that it has a place in the list.
        row.date = text_or(row.date, text_or(row.updated_at, row.created_at));
        return;
    }
    // Extraction replaces the entire row, so the old one is kept. Id and number come from the
    // table's key and not from the snapshot, since the document is looked up by that key later.
    const auto stored = row;
    row = extract_archive_row(*snapshot, stored.doc_type);
    row.id = stored.id;
    row.number = stored.number;
    row.created_at = text_or(row.created_at, stored.created_at);
    row.updated_at = text_or(row.updated_at, stored.updated_at);
}

}

// The names must be columns of the type's table, as fill_list_columns puts them into its UPDATE.
// The amounts that read_row expects are among them, so a row written from this counts as filled.
std::vector<ListColumn> list_columns(const std::string& type, const Json& snapshot)
{
    const auto row = extract_archive_row(snapshot, type);
    // Confirmations share the short set of columns with offers but get no valid_until, which only
    // the offers have.
    const bool is_offer = type == DocumentType::OFFER || type == DocumentType::OC;
    std::vector<ListColumn> columns = {{"customer_name", row.customer},
        {"customer_number", row.customer_number}, {"date_issue", row.date}, {"currency", row.currency},
        {"subtotal", number_at(snapshot, "amounts.subtotal_net")}, {"tax_total", row.tax},
        {"gross_total", row.gross}, {"amount_due", row.claim}};
    if (type == DocumentType::OFFER)
        columns.push_back({"valid_until", text_or(text_at(snapshot, "dates.valid_until"), row.due_date)});
    if (is_offer)
        columns.push_back({"snapshot_id", row.snapshot_id});
    else
        for (const auto& column : {ListColumn{"due_date", row.due_date}, {"type_code", row.type_code},
                 {"variant", row.variant}, {"preceding_number", row.preceding_number},
                 {"preceding_effect", row.preceding_effect}, {"deducted", deducted_text(row.deducted)},
                 {"cash_discounts", discounts_text(row.cash_discounts)}})
            columns.push_back(column);
    return columns;
}

// The second member of the result is the number of rows that had to be completed from their
// payload, which tells a caller whether filling columns is still worthwhile.
DocumentList list_document_rows(SQLite::Database& db, const std::string& type)
{
    const auto& table = table_of(type);
    std::vector<ArchiveRow> result;
    result.reserve(
        database::query_value(db, fmt::format("SELECT count(*) FROM {} WHERE {}", table.name, table.living)));
    // Positions are remembered instead of references, which would become invalid if the vector
    // grew beyond the reserved count.
    std::vector<size_t> unfilled;
    SQLite::Statement rows(db, list_sql(table));
    while (rows.executeStep())
        if (!read_row(rows, type, result.emplace_back()))
            unfilled.push_back(result.size() - 1);
    SQLite::Statement payload(db,
        fmt::format(
            "SELECT {} FROM {} WHERE {} AND {} = ?", table.payload, table.name, table.living, table.key));
    for (const size_t index : unfilled) {
        // A statement that has been stepped must be reset before a new value can be bound.
        payload.reset();
        payload.bind(1, result[index].id);
        if (payload.executeStep())
            read_unfilled(result[index], payload.getColumn(0).getString());
    }
    return {std::move(result), unfilled.size()};
}

// Handles at most limit rows per call. Filled rows no longer meet the unfilled condition, so
// repeated calls work through the rest.
void fill_list_columns(SQLite::Database& db, const std::string& type, int limit)
{
    const auto& table = table_of(type);
    // json_valid leaves out broken payloads. Their columns would otherwise be overwritten with
    // empty values and the rows would pass as filled.
    const auto select = fmt::format("SELECT rowid AS id, {0} AS payload FROM {1} WHERE {2}"
                                    " AND {3} AND json_valid({0}) LIMIT ?",
        table.payload, table.name, table.living, table.unfilled);
    for (const Json& row : database::query(db, select, {limit})) {
        const auto snapshot = parse_json(text_at(row, "payload")).value_or(Json());
        std::vector<std::string> assignments;
        database::Values values;
        for (auto& column : list_columns(type, snapshot)) {
            assignments.push_back(fmt::format("{} = ?", column.name));
            values.push_back(std::move(column.value));
        }
        // The row id belongs to the last placeholder, after those of the assignments, and so has
        // to be added last.
        values.push_back(row["id"]);
        database::execute(
            db, fmt::format("UPDATE {} SET {} WHERE rowid = ?", table.name, join(assignments, ", ")), values);
    }
}

std::vector<ArchiveRow> list_oldest_invoices(SQLite::Database& db)
{
    std::vector<ArchiveRow> result;
    // The table may be absent or have another shape. In that case there are no such invoices, and
    // the query would fail.
    if (!database::column_exists(db, "invoices", "invoice_date")
        || !database::column_exists(db, "invoices", "total"))
        return result;
    // The left join keeps invoices whose customer is no longer there; they appear without a name.
    for (const Json& row :
        database::query(db,
            "SELECT i.*, c.name AS customer FROM invoices i"
            " LEFT JOIN customers c ON c.customer_number = i.customer_number ORDER BY i.invoice_date DESC")) {
        ArchiveRow& invoice = result.emplace_back();
        invoice.id = invoice.number = text_at(row, "invoice_number");
        invoice.doc_type = DocumentType::INVOICE;
        invoice.date = text_at(row, "invoice_date");
        invoice.customer = text_at(row, "customer");
        invoice.customer_number = text_at(row, "customer_number");
        // There is only a total here, so it serves as gross amount and as claim, while tax and net
        // keep their defaults.
        invoice.gross = invoice.claim = number_at(row, "total");
        invoice.status = DocumentStatus::DRAFT;
        invoice.due_date = text_at(row, "due_date");
        invoice.created_at = text_at(row, "created_at");
        invoice.updated_at = text_at(row, "updated_at");
    }
    return result;
}

}
