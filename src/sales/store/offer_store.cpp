/*
 * Keeps offers and order confirmations in two tables, each row with its whole document in
 * snapshot_json and beside it the columns for lists. A save derives the columns from the snapshot,
 * tries to update a live row and inserts otherwise; a deletion just sets a flag. Lists run on the
 * columns and open the document only for rows with gaps. Two further functions build and filter
 * the same kind of row from a snapshot alone, without SQL.
 */
#include "sales/store/offer_store.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/store/document_list.h"
#include "sales/store/offer_lines.h"
#include "sales/worth/archive_row.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

struct Column {
    const char* name;
    Json value;
    // True for what is fixed when the row is inserted: update_row passes over it, so a later save
    // with another created_at or profile leaves the stored one.
    bool kept_by_updates = false;
};

struct Table {
    const char* name;
    const char* key;
};

Table table_of(const std::string& type)
{
    return type == DocumentType::OC ? Table{"order_confirmations", "oc_id"} : Table{"offers", "offer_id"};
}

// Only null gives way to the fallback. An empty text or a rev of 0 is a value and stays.
Json value_or(const Json& snapshot, std::string_view path, Json fallback)
{
    const Json& value = get_path(snapshot, path);
    return value.is_null() ? std::move(fallback) : value;
}

std::vector<Column> own_columns(const std::string& type, const Json& snapshot)
{
    if (type == DocumentType::OC)
        return {{"source_offer_id", value_or(snapshot, "source_offer_id", ""), true},
            {"source_offer_rev", value_or(snapshot, "source_offer_rev", 0), true}};
    return {{"rev", value_or(snapshot, "rev", 1)}};
}

// One list serves INSERT and UPDATE alike, and kept_by_updates tells them apart. `now` is read
// once, so a new document without created_at gets the same moment in created_at and updated_at.
std::vector<Column> columns(const std::string& type, const Json& snapshot)
{
    const auto now = local_now_iso();
    const auto thread = first_text(snapshot, {"doc.thread_id", "thread_id"});
    auto result = own_columns(type, snapshot);
    const Column common[] = {
        {"thread_id", thread, true},
        {"status", text_or(document_status(snapshot), type == DocumentType::OC ? "confirmed" : "DRAFT")},
        {"customer_email", value_or(snapshot, "buyer.email", "")},
        {"customer_address", format_address(get(snapshot, "buyer"))},
        {"profile", value_or(snapshot, "profile", "standard"), true},
        {"snapshot_json", to_compact_json(snapshot)},
        {"created_at", value_or(snapshot, "created_at", now), true},
        {"updated_at", now},
    };
    result.insert(result.end(), std::begin(common), std::end(common));
    for (auto& column : list_columns(type, snapshot))
        result.push_back({column.name, std::move(column.value)});
    return result;
}

// Answers whether a live row was changed. A deleted row does not match, so the caller goes on to
// insert_row just as for an unknown id.
bool update_row(
    SQLite::Database& db, const Table& table, const std::string& id, const std::vector<Column>& columns)
{
    std::vector<std::string> assignments;
    database::Values values;
    for (const auto& column : columns) {
        if (column.kept_by_updates)
            continue;
        // Names go into the SQL text, values are bound. The id is appended after the loop, because
        // its placeholder in WHERE is the last one.
        assignments.push_back(fmt::format("{} = ?", column.name));
        values.push_back(column.value);
    }
    values.emplace_back(id);
    return database::execute(db,
               fmt::format("UPDATE {} SET {} WHERE {} = ? AND deleted = 0", table.name,
                   join(assignments, ", "), table.key),
               values)
        > 0;
}

// Replaces a deleted row of that id, which would otherwise stand in the way for ever.
void insert_row(
    SQLite::Database& db, const Table& table, const std::string& id, const std::vector<Column>& columns)
{
    std::vector<std::string> names = {table.key, "deleted"};
    std::vector<std::string> marks = {"?", "0"};
    database::Values values = {id};
    for (const auto& column : columns) {
        // Names, marks and values grow together: two columns make four names, the marks ?, 0, ?, ?
        // and three values, as `deleted` is written as a literal 0.
        names.emplace_back(column.name);
        marks.emplace_back("?");
        values.push_back(column.value);
    }
    database::execute(db,
        fmt::format(
            "INSERT OR REPLACE INTO {} ({}) VALUES ({})", table.name, join(names, ", "), join(marks, ", ")),
        values);
}

// Makes a pattern that finds the text anywhere and literally: 5%_a becomes %5\%\_a%. The backslash
// is escaped too, as it is the escape sign of the query.
std::string escaped_like(std::string_view text)
{
    std::string pattern = "%";
    for (const char letter : text) {
        if (letter == '%' || letter == '_' || letter == '\\')
            pattern += '\\';
        pattern += letter;
    }
    return pattern + "%";
}

// A row without customer, date or amount is completed from its document, which is read only then.
constexpr const char* LIST_SQL
    = "SELECT {0} AS id, thread_id, {1}, status, customer_name, customer_email, date_issue, currency,"
      " gross_total, profile, created_at, updated_at,"
      " CASE WHEN coalesce(customer_name, '') = '' OR coalesce(date_issue, '') = ''"
      " OR coalesce(gross_total, 0) = 0 THEN snapshot_json END AS incomplete"
      " FROM {2} WHERE deleted = 0{3} ORDER BY date_issue DESC, created_at DESC";

// Fills gaps only; what the row has stays. A total of 0.0 counts as a gap, as in LIST_SQL.
void complete_offer_row(SalesListRow& row, const Json& snapshot, const std::string& type)
{
    const auto extracted = extract_archive_row(snapshot, type);
    row.customer_name = text_or(row.customer_name, extracted.customer);
    row.date_issue = text_or(row.date_issue, extracted.date);
    if (type == DocumentType::OFFER)
        row.valid_until = text_or(row.valid_until, extracted.due_date);
    if (row.gross_total == 0.0)
        row.gross_total = extracted.gross;
}

SalesListRow read_row(const Json& record, const std::string& type)
{
    SalesListRow row;
    row.id = text_at(record, "id");
    row.thread_id = text_at(record, "thread_id");
    // LIST_SQL gets rev just for offers, so an order confirmation shows 1 here.
    row.rev = as_int(get(record, "rev"), 1);
    row.source_offer_id = text_at(record, "source_offer_id");
    row.source_offer_rev = as_int(get(record, "source_offer_rev"));
    row.status = text_at(record, "status");
    row.customer_name = text_at(record, "customer_name");
    row.customer_email = text_at(record, "customer_email");
    row.date_issue = text_at(record, "date_issue");
    row.valid_until = text_at(record, "valid_until");
    row.currency = text_at(record, "currency");
    row.gross_total = number_at(record, "gross_total");
    row.profile = text_at(record, "profile");
    row.created_at = text_at(record, "created_at");
    row.updated_at = text_at(record, "updated_at");
    // The CASE in LIST_SQL yields the document just for a row with a gap; otherwise the column is
    // NULL and nothing is parsed.
    if (const auto snapshot = parse_json(text_at(record, "incomplete")))
        complete_offer_row(row, *snapshot, type);
    return row;
}

}

void write_offer_row(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot)
{
    const auto table = table_of(type);
    const auto row = columns(type, snapshot);
    // The update has to come first: INSERT OR REPLACE drops the old row, and with it created_at
    // and the other values that updates keep.
    if (update_row(db, table, id, row))
        return;
    insert_row(db, table, id, row);
    // getLastInsertRowid() gives the row number of the INSERT just made, so no other insert may
    // come between.
    if (type == DocumentType::OFFER)
        write_offer_lines(db, db.getLastInsertRowid(), snapshot);
}

bool mark_offer_deleted(SQLite::Database& db, const std::string& type, const std::string& id)
{
    const auto table = table_of(type);
    return database::execute(db,
               fmt::format("UPDATE {} SET deleted = 1, updated_at = ? WHERE {} = ? AND deleted = 0",
                   table.name, table.key),
               {local_now_iso(), id})
        > 0;
}

bool is_offer_known(SQLite::Database& db, const std::string& type, const std::string& id)
{
    const auto table = table_of(type);
    return !database::query_value(
        db, fmt::format("SELECT 1 FROM {} WHERE {} = ?", table.name, table.key), {id})
                .is_null();
}

std::vector<SalesListRow> list_offer_rows(
    SQLite::Database& db, const std::string& type, const SalesListFilter& filter)
{
    const std::pair<const char*, std::string> conditions[] = {
        {" AND customer_name LIKE ? ESCAPE '\\'",
            filter.customer_name.empty() ? "" : escaped_like(filter.customer_name)},
        {" AND status = ?", filter.status},
        {" AND date_issue >= ?", filter.date_from},
        {" AND date_issue <= ?", filter.date_to},
    };
    std::string where;
    database::Values values;
    // Text and value are added in the same step, so placeholders and values stay in line: status
    // DRAFT with date_to 2025-12-31 gives " AND status = ? AND date_issue <= ?" and those two
    // values.
    for (const auto& [condition, value] : conditions) {
        if (value.empty())
            continue;
        where += condition;
        values.emplace_back(value);
    }
    const auto table = table_of(type);
    const char* own = type == DocumentType::OC ? "source_offer_id, source_offer_rev" : "rev, valid_until";
    std::vector<SalesListRow> rows;
    for (const Json& record :
        database::query(db, fmt::format(fmt::runtime(LIST_SQL), table.key, own, table.name, where), values))
        rows.push_back(read_row(record, type));
    return rows;
}

SalesListRow offer_row_from(const Json& snapshot, const std::string& type)
{
    SalesListRow row;
    row.id = text_at(snapshot, "doc_id");
    row.thread_id = first_text(snapshot, {"doc.thread_id", "thread_id"});
    row.rev = as_int(get(snapshot, "rev"), 1);
    row.source_offer_id = text_at(snapshot, "source_offer_id");
    row.source_offer_rev = as_int(get(snapshot, "source_offer_rev"));
    row.status = text_or(document_status(snapshot), "DRAFT");
    row.customer_name = text_at(snapshot, "buyer.name");
    row.customer_email = text_at(snapshot, "buyer.email");
    row.valid_until = text_at(snapshot, "dates.valid_until");
    row.currency = document_currency(snapshot);
    row.gross_total = number_at(snapshot, "amounts.total_gross");
    row.profile = text_at(snapshot, "profile", "standard");
    row.created_at = text_at(snapshot, "created_at");
    row.updated_at = text_at(snapshot, "updated_at");
    // date_issue is not set above and so comes from here.
    complete_offer_row(row, snapshot, type);
    return row;
}

// An empty customer name is found at position 0 of any text and so lets every row pass. Dates are
// compared as text, which follows the calendar when they are written year first.
bool offer_filter_matches(const SalesListRow& row, const SalesListFilter& filter)
{
    return to_lower(row.customer_name).find(to_lower(filter.customer_name)) != std::string::npos
        && (filter.status.empty() || row.status == filter.status)
        && (filter.date_from.empty() || row.date_issue >= filter.date_from)
        && (filter.date_to.empty() || row.date_issue <= filter.date_to);
}

// Empty parts go before joining, so a missing country leaves no comma at the end. The trim deals
// with half a place: no postcode and Berlin give " Berlin", then "Berlin".
std::string format_address(const Json& buyer)
{
    std::vector<std::string> parts
        = {render_street_line(text_at(buyer, "street"), text_at(buyer, "house_no")),
            trimmed(text_at(buyer, "postcode") + " " + text_at(buyer, "city")), text_at(buyer, "country")};
    std::erase(parts, "");
    return join(parts, ", ");
}

}
