/*
 * Fills a local SQLite cache with the rows that lists show of a shared database, either completely
 * or just for the ids that a change names. Constant tables describe where documents and records
 * come from, and both ways run through the same copy functions. A document whose list columns are
 * filled is written at once; the others wait until the scan is over, and then their JSON text is
 * read one at a time. The schema must have been run on the cache before. Old rows are deleted
 * before the copy, so that whatever is gone from the shared database also leaves the cache.
 */
#include "shared_db/cached_rows.h"

#include "database/rows.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/worth/archive_row.h"

#include <fmt/format.h>

namespace orvedo::shared_db {

// The drops come first, so running this again leaves an empty cache of the present layout. The
// three record tables share one column order, on which `copy_records` relies: it inserts without
// naming columns.
const char* const CACHE_SCHEMA_SQL = R"sql(
DROP TABLE IF EXISTS local_sync_meta;
DROP TABLE IF EXISTS cache_snapshots;
DROP TABLE IF EXISTS cache_customers;
DROP TABLE IF EXISTS cache_suppliers;
DROP TABLE IF EXISTS cache_vendors;

CREATE TABLE local_sync_meta (key TEXT PRIMARY KEY, value TEXT);

CREATE TABLE cache_snapshots (
    doc_id TEXT NOT NULL,
    doc_type TEXT NOT NULL,
    document_number TEXT,
    status TEXT,
    customer_name TEXT,
    date_issue TEXT,
    due_date TEXT,
    gross_total REAL,
    currency TEXT,
    created_at TEXT,
    updated_at TEXT,
    PRIMARY KEY (doc_id, doc_type)
) WITHOUT ROWID;

CREATE TABLE cache_customers (id TEXT PRIMARY KEY, customer_number TEXT, name TEXT, city TEXT,
    is_deleted INTEGER NOT NULL DEFAULT 0, updated_at TEXT);
CREATE INDEX idx_cache_customers_name ON cache_customers (name);
CREATE TABLE cache_suppliers (id TEXT PRIMARY KEY, supplier_id TEXT, name TEXT, city TEXT,
    is_deleted INTEGER NOT NULL DEFAULT 0, updated_at TEXT);
CREATE INDEX idx_cache_suppliers_name ON cache_suppliers (name);
CREATE TABLE cache_vendors (id TEXT PRIMARY KEY, vendor_number TEXT, name TEXT, city TEXT,
    is_deleted INTEGER NOT NULL DEFAULT 0, updated_at TEXT);
CREATE INDEX idx_cache_vendors_name ON cache_vendors (name);
)sql";

namespace {

using database::Values;
using sales::ArchiveRow;

// The strings are pasted into SQL as they stand, so only constants belong here. Values from
// outside are bound as parameters instead.
struct RecordTable {
    const char* domain; // also the table in the shared database
    const char* cache_table;
    const char* number_column;
    // Becomes the primary key in the cache. Customers use their number, so two customer rows with
    // the same number end as one, the one read last.
    const char* id_sql;
    // Must not be empty, because it follows WHERE and a further filter is appended to it. "1" lets
    // every row through.
    const char* condition;
};
// Customers without a number are left out, since they would have no key in the cache.
constexpr RecordTable RECORD_TABLES[] = {
    {"customers", "cache_customers", "customer_number", "customer_number",
        "coalesce(customer_number, '') <> ''"},
    {"suppliers", "cache_suppliers", "supplier_id", "CAST(id AS TEXT)", "1"},
    {"vendors", "cache_vendors", "vendor_number", "CAST(id AS TEXT)", "1"},
};
constexpr const char* DOCUMENTS_DOMAIN = "snapshots";

// The numbered `?1` lets this piece occur several times in a statement while the list is bound
// only once.
constexpr const char* NAMED = " IN (SELECT value FROM json_each(?1))";

// Every save fills the list columns. Documents of older versions lack them: `incomplete` is true for those,
// and their text is read.
struct DocumentTable {
    const char* doc_type;
    const char* key;
    // Nine columns in the order in which `read_document` takes them. A table without one of them
    // needs a placeholder, or all later columns would shift.
    const char* columns;
    // Selected as the tenth column; any value but 0 sends the document to its JSON text.
    const char* incomplete;
    const char* payload;
    const char* name;
    const char* condition;
};
// NULL is turned into a value first: a plain comparison with NULL gives NULL, which would be read
// as 0 and pass for complete. A document whose total really is 0 also counts as lacking, so its
// text is read on each copy.
constexpr const char* LACKS_COLUMNS
    = "coalesce(customer_name, '') = '' OR coalesce(date_issue, '') = '' OR coalesce(gross_total, 0) = 0";
// Offers put `valid_until` in the place of the due date, and order confirmations an empty text.
// Deleted offers and confirmations are filtered out here, so they never reach the cache.
constexpr DocumentTable DOCUMENT_TABLES[] = {
    {"INVOICE", "doc_id",
        "doc_id, status, customer_name, date_issue, due_date, gross_total, currency, created_at, updated_at",
        "currency IS NULL", "payload_json", "snapshots", "doc_type = 'INVOICE'"},
    {"OFFER", "offer_id",
        "offer_id, status, customer_name, date_issue, valid_until, gross_total, currency, created_at, "
        "updated_at",
        LACKS_COLUMNS, "snapshot_json", "offers", "deleted = 0"},
    {"OC", "oc_id",
        "oc_id, status, customer_name, date_issue, '', gross_total, currency, created_at, updated_at",
        LACKS_COLUMNS, "snapshot_json", "order_confirmations", "deleted = 0"},
};

// The id serves as the number until the JSON text supplies another one.
ArchiveRow read_document(SQLite::Statement& row, const char* doc_type)
{
    ArchiveRow document;
    document.doc_type = doc_type;
    // The nullptr keeps the list in step with the columns: position 5 is the total, which is read
    // as a number below.
    std::string* const texts[] = {&document.id, &document.status, &document.customer, &document.date,
        &document.due_date, nullptr, &document.currency, &document.created_at, &document.updated_at};
    for (int column = 0; column < int(std::size(texts)); ++column)
        if (texts[column])
            *texts[column] = row.getColumn(column).getString();
    document.gross = row.getColumn(5).getDouble();
    document.number = document.id;
    return document;
}

// Filled columns win over the JSON text, which only closes gaps. The number is the exception:
// there the text wins, because the column value is just the id.
void complete(ArchiveRow& document, const Json& snapshot)
{
    document.number = text_or(sales::document_number(snapshot), document.number);
    document.status = text_or(document.status, sales::document_status(snapshot));
    document.customer = text_or(document.customer, text_at(snapshot, "buyer.name"));
    document.date = text_or(document.date, sales::document_date(snapshot));
    document.due_date = text_or(document.due_date, sales::document_due_date(snapshot));
    document.currency = text_or(document.currency, sales::document_currency(snapshot));
    if (document.gross == 0.0)
        document.gross = number_at(snapshot, "amounts.total_gross");
}

// Inserts documents with one prepared statement.
class DocumentWriter {
public:
    // REPLACE matters when a list names an id twice: the join then yields the document twice, and
    // the second insert overwrites the first instead of failing on the primary key.
    explicit DocumentWriter(SQLite::Database& cache)
        : insert_(cache,
            "INSERT OR REPLACE INTO cache_snapshots (doc_id, doc_type, document_number, status,"
            " customer_name, date_issue, due_date, gross_total, currency, created_at, updated_at)"
            " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)")
    {
    }

    // The texts are bound without copying, so `document` and the two local strings must live until
    // `exec` has run.
    void write(const ArchiveRow& document)
    {
        const auto status = text_or(document.status, "DRAFT");
        const auto currency = text_or(document.currency, "EUR");
        const std::string* const texts[] = {&document.id, &document.doc_type, &document.number, &status,
            &document.customer, &document.date, &document.due_date, nullptr, &currency, &document.created_at,
            document.updated_at.empty() ? &document.created_at : &document.updated_at};
        // SQLite refuses new bindings on a statement that has been stepped and not reset.
        insert_.reset();
        for (int column = 0; column < int(std::size(texts)); ++column)
            if (texts[column])
                insert_.bindNoCopy(column + 1, *texts[column]);
        // Parameters count from 1, so the gap at index 7 of the list is parameter 8.
        insert_.bind(8, document.gross);
        insert_.exec();
    }

private:
    SQLite::Statement insert_;
};

// `from` is the plain table or a join that narrows it to some ids. The second query always uses
// the plain table, since it looks up one id at a time.
void copy_documents(SQLite::Database& shared, SQLite::Database& cache, const DocumentTable& table,
    const std::string& from, const Values& values)
{
    DocumentWriter writer(cache);
    SQLite::Statement rows(shared,
        fmt::format(
            "SELECT {}, {} FROM {} WHERE {}", table.columns, table.incomplete, from, table.condition));
    database::bind_values(rows, values);
    std::vector<ArchiveRow> incomplete;
    while (rows.executeStep()) {
        auto document = read_document(rows, table.doc_type);
        // Index 9 is the `incomplete` expression, right after the nine columns.
        if (rows.getColumn(9).getInt() != 0)
            incomplete.push_back(std::move(document));
        else
            writer.write(document);
    }
    SQLite::Statement payload(shared,
        fmt::format(
            "SELECT {} FROM {} WHERE {} AND {} = ?", table.payload, table.name, table.condition, table.key));
    for (auto& document : incomplete) {
        payload.reset();
        payload.bindNoCopy(1, document.id);
        // Without a row or with text that is no JSON, the document is still written with what its
        // columns gave.
        if (payload.executeStep())
            complete(document, parse_json(payload.getColumn(0).getString()).value_or(Json::object()));
        writer.write(document);
    }
}

// `filter` is empty or begins with " AND", as it is appended to the condition of the table.
void copy_records(SQLite::Database& shared, SQLite::Database& cache, const RecordTable& table,
    const std::string& filter, const Values& values)
{
    // The six columns must match the cache table in number and order. Deleted records are copied
    // with their flag, unlike deleted offers.
    SQLite::Statement rows(shared,
        fmt::format("SELECT {}, {}, name, city, coalesce(is_deleted, 0), updated_at FROM {} WHERE {}{}",
            table.id_sql, table.number_column, table.domain, table.condition, filter));
    database::bind_values(rows, values);
    SQLite::Statement insert(
        cache, fmt::format("INSERT OR REPLACE INTO {} VALUES (?, ?, ?, ?, ?, ?)", table.cache_table));
    while (rows.executeStep()) {
        Values row;
        for (int column = 0; column < rows.getColumnCount(); ++column)
            row.push_back(database::column_value(rows, column));
        insert.reset();
        database::bind_values(insert, row);
        insert.exec();
    }
}

}

void copy_all_rows(SQLite::Database& shared, SQLite::Database& cache)
{
    cache.exec("DELETE FROM cache_snapshots");
    for (const auto& table : DOCUMENT_TABLES)
        copy_documents(shared, cache, table, table.name, {});
    for (const auto& table : RECORD_TABLES) {
        cache.exec(fmt::format("DELETE FROM {}", table.cache_table));
        copy_records(shared, cache, table, "", {});
    }
}

// Whether a record was changed or deleted, its present state says: whatever the journal names is removed and
// read again. Journal entries name a record by its number, its name or its row id.
void copy_changed_rows(SQLite::Database& shared, SQLite::Database& cache, const std::string& domain,
    const std::string& entity_ids)
{
    // All three document types share this domain. The delete goes by id alone and may hit several
    // types, so each document table has to be read again.
    if (domain == DOCUMENTS_DOMAIN) {
        database::execute(
            cache, fmt::format("DELETE FROM cache_snapshots WHERE doc_id{}", NAMED), {entity_ids});
        // Joined in this order, or SQLite prefers to walk through the list of all documents.
        for (const auto& table : DOCUMENT_TABLES)
            copy_documents(shared, cache, table,
                fmt::format("json_each(?) CROSS JOIN {} ON {} = value", table.name, table.key), {entity_ids});
    }
    for (const auto& table : RECORD_TABLES) {
        if (domain != table.domain)
            continue;
        // For customers this gives `customer_number IN (…) OR name IN (…)`, with both lists
        // reading the same parameter.
        const auto named = fmt::format("{0}{1} OR name{1}", table.number_column, NAMED);
        database::execute(cache,
            fmt::format("DELETE FROM {} WHERE id{} OR {}", table.cache_table, NAMED, named), {entity_ids});
        // The parentheses keep the table's condition in force for each alternative. The list holds
        // text, hence the cast for row ids: "12" finds row 12, while a name without leading digits
        // becomes 0. A name such as "12 Monate" also reads row 12 again, which the REPLACE
        // absorbs.
        copy_records(shared, cache, table,
            fmt::format(" AND (id IN (SELECT CAST(value AS INTEGER) FROM json_each(?1)) OR {})", named),
            {entity_ids});
    }
}

}
