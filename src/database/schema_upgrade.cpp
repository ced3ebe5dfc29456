/*
 * Brings a database to the layout that a fresh one would have, without a list of version steps.
 * The target is read once from a database in memory that runs the program's own schema scripts.
 * upgrade_schema() then walks its objects in creation order: it creates what is missing, adds
 * columns to the tables named in a list and fills empty values from older columns. Statements that
 * existing data refuse mostly become warnings, while a lost transaction is thrown on. The caller
 * owns the transaction, so an exception undoes the whole upgrade.
 */
#include "database/schema_upgrade.h"

#include "database/running_keys.h"
#include "database/schema.h"
#include "foundation/hash.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

const Logger LOG("schema_gate");

struct SchemaObject {
    std::string type; // "table", "index" or "trigger"
    std::string name;
    std::string table;
    std::string sql;
};

struct Column {
    std::string name;
    std::string type;
    std::string default_value;
    bool required = false;
};

// How a new database looks, taken from one in memory.
struct Schema {
    // In order of creation, so that a table comes before its indexes and triggers.
    std::vector<SchemaObject> objects;
    // Keyed by table name; indexes and triggers have no entry.
    std::map<std::string, std::vector<Column>> columns;
};

// Appends only names that are not in the list yet. target_schema() calls it twice: a table from
// the first script keeps the statement it had before the additions altered it, and what the
// additions create follows at the end. Objects without a statement, such as the indexes SQLite
// makes for its own constraints, are left out.
void collect_objects(SQLite::Database& db, std::vector<SchemaObject>& objects)
{
    SQLite::Statement rows(db,
        "SELECT type, name, tbl_name, sql FROM sqlite_master"
        " WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%' ORDER BY rowid");
    while (rows.executeStep()) {
        SchemaObject object{rows.getColumn(0), rows.getColumn(1), rows.getColumn(2), rows.getColumn(3)};
        const bool known = std::any_of(
            objects.begin(), objects.end(), [&](const auto& other) { return other.name == object.name; });
        if (!known)
            objects.push_back(std::move(object));
    }
}

// The default comes as SQL text, quotes included, so that it can go into a new statement as it is.
// A column without one gets an empty string.
std::vector<Column> collect_columns(SQLite::Database& db, const std::string& table)
{
    std::vector<Column> columns;
    for (const Json& row :
        query(db, "SELECT name, type, dflt_value, \"notnull\" FROM pragma_table_info(?)", {table}))
        columns.push_back({row["name"], row["type"],
            row["dflt_value"].is_null() ? "" : row["dflt_value"].get<std::string>(), row["notnull"] == 1});
    return columns;
}

// Built on the first call and kept for the life of the process; the initialisation of a local
// static is safe across threads. The statements come from before or after the additions, but the
// columns are read after both scripts, so a table can have more columns here than its own
// statement creates.
const Schema& target_schema()
{
    static const Schema schema = [] {
        SQLite::Database db(":memory:", SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
        Schema result;
        db.exec(SCHEMA_SQL);
        collect_objects(db, result.objects);
        db.exec(SCHEMA_ADDITIONS_SQL);
        collect_objects(db, result.objects);
        for (const auto& object : result.objects)
            if (object.type == "table")
                result.columns[object.name] = collect_columns(db, object.name);
        return result;
    }();
    return schema;
}

// The columns that older tables may lack. Tables that are not named stay as they are, above all an
// `invoices` table of another layout.
constexpr const char* ALL = "*";
// The names are separated by single spaces and matched against the target schema; one that is
// unknown there has no effect. New databases need this list too: create_table() uses the statement
// from before the additions, so a column that the additions give to a table of the first script
// reaches a new table only when it is listed here.
constexpr std::pair<const char*, const char*> COLUMNS_OF_OLDER_TABLES[] = {
    {"schema_version", "version updated_at applied_date description"},
    {"suppliers", ALL},
    {"customers", ALL},
    {"vendors", ALL},
    {"snapshots",
        "snapshot_id doc_id document_number status customer_name customer_number date_issue due_date currency"
        " subtotal tax_total gross_total amount_due type_code variant preceding_number preceding_effect"
        " deducted cash_discounts created_at updated_at"},
    {"offers",
        "snapshot_id customer_number amount_due rev thread_id customer_address valid_until currency subtotal"
        " tax_total gross_total profile deleted created_at updated_at"},
    {"order_confirmations",
        "snapshot_id customer_number amount_due thread_id source_offer_id source_offer_rev customer_address"
        " currency subtotal tax_total gross_total profile deleted created_at updated_at"},
    {"document_links", "source_doc_number target_doc_number origin is_active created_at updated_at"},
    {"document_attachments",
        "display_filename mime_type file_ext size_bytes sha256 is_active created_at updated_at"},
    {"document_allowances", "doc_type doc_id code reason amount currency"},
    {"document_charges", "doc_type doc_id code reason amount currency"},
    {"incoming_documents", ALL},
    {"datev_export_items", "taken_back"},
    {"series_templates", "output_default"},
    {"series_runs", "period_key"},
};

// Required columns whose older rows need a value that new rows must bring themselves.
constexpr struct {
    const char* table;
    const char* column;
    // An SQL expression, not a plain value: text needs its own quotes inside the string. An
    // opening parenthesis makes add_column() treat it as computed.
    const char* default_value;
} VALUES_FOR_OLDER_ROWS[] = {
    {"incoming_documents", "source_type", "'OTHER_FILE'"},
    {"incoming_documents", "doc_kind", "'OTHER'"},
    {"incoming_documents", "created_at", "datetime('now')"},
    {"incoming_documents", "updated_at", "datetime('now')"},
};

// Gives the list of names, "*" for all columns, or an empty string for a table that must not be
// touched.
std::string addable_columns(const std::string& table)
{
    for (const auto& [name, columns] : COLUMNS_OF_OLDER_TABLES)
        if (table == name)
            return columns;
    return {};
}

// An entry in VALUES_FOR_OLDER_ROWS goes before the column's own default.
std::string default_for_older_rows(const std::string& table, const Column& column)
{
    for (const auto& [name, column_name, value] : VALUES_FOR_OLDER_ROWS)
        if (table == name && column.name == column_name)
            return value;
    return column.default_value;
}

// A constant default goes into the new column itself, so older rows show it at once: doc_kind is
// added with DEFAULT 'OTHER'. A computed one is written into the rows afterwards: created_at is
// added bare and then set to datetime('now'). In that second case the column keeps neither NOT
// NULL nor a default, and later rows must bring the value.
void add_column(SQLite::Database& db, const std::string& table, const Column& column)
{
    const auto value = default_for_older_rows(table, column);
    const auto addition = fmt::format("ALTER TABLE {} ADD COLUMN {} {}", database::quoted(table),
        database::quoted(column.name), column.type);
    if (value.find('(') == std::string::npos) {
        // SQLite refuses to add a NOT NULL column without a default, so a required column with no
        // value to offer is added as optional.
        const bool required = column.required && !value.empty();
        db.exec(addition + (required ? " NOT NULL" : "") + (value.empty() ? "" : " DEFAULT " + value));
        return;
    }
    // The engine adds no column with a computed default to a table that has rows.
    db.exec(addition);
    db.exec(
        fmt::format("UPDATE {} SET {} = {}", database::quoted(table), database::quoted(column.name), value));
}

// Several columns can be added to one table, but its name is reported once.
void note_altered(SchemaEnsureResult& result, const std::string& table)
{
    auto& tables = result.altered_tables;
    if (std::find(tables.begin(), tables.end(), table) == tables.end())
        tables.push_back(table);
}

// An `id` that was added is no key, so the engine gives new rows no number.
void number_new_rows(SQLite::Database& db, const std::string& table)
{
    // Leaves an id that the insert brings as it is. For suppliers the trigger is named
    // trg_suppliers_id; IF NOT EXISTS lets each upgrade run this again.
    db.exec(fmt::format("CREATE TRIGGER IF NOT EXISTS trg_{0}_id AFTER INSERT ON {0} WHEN NEW.id IS NULL"
                        " BEGIN UPDATE {0} SET id = rowid WHERE rowid = NEW.rowid; END",
        table));
}

// Works on new and old tables alike and adds columns in the order of the target schema. Where `id`
// exists but is not part of the key, it also sees to the trigger that numbers new rows, even when
// no column was missing.
void add_missing_columns(SQLite::Database& db, const std::string& table, SchemaEnsureResult& result)
{
    const auto wanted = addable_columns(table);
    if (wanted.empty())
        return;
    std::set<std::string> present;
    // SQLite ignores case in column names, so an older "ID" counts as present. The target's names
    // are compared as they stand and therefore have to be lower case.
    for (const auto& name : column_names(db, table))
        present.insert(to_lower(name));
    const auto names = split(wanted, " ");
    // The entry exists because upgrade_schema() passes only tables of the target schema; at()
    // would throw for others.
    for (const Column& column : target_schema().columns.at(table)) {
        const bool addable
            = wanted == ALL || std::find(names.begin(), names.end(), column.name) != names.end();
        if (!addable || present.contains(column.name))
            continue;
        add_column(db, table, column);
        note_altered(result, table);
    }
    const auto is_key
        = query_value(db, "SELECT pk > 0 FROM pragma_table_info(?) WHERE lower(name) = 'id'", {table});
    // Without an `id` column the query has no row and its null is not equal to 0, so such a table
    // gets no trigger.
    if (is_key == 0)
        number_new_rows(db, table);
}

// Fills empty values from what the row has; skipped in tables that lack one of the columns.
constexpr struct {
    const char* table;
    // Column names separated by spaces; empty when the statement needs no check.
    const char* needs;
    // The statements of one table run in the order written here, and later ones use what earlier
    // ones filled. A snapshot in a table without `id`, with number R-12 and both ids empty, first
    // gets doc_id R-12 and then takes snapshot_id from it; the other way round snapshot_id would
    // stay empty. Each statement touches only rows that are still empty, so a repeated run keeps
    // existing values. Those for allowances and charges also read temp.renamed_documents: an
    // invoice_id with an entry there gets the new doc_id, others keep their number as text.
    const char* sql;
} BACKFILLS[] = {
    {"suppliers", "id", "UPDATE suppliers SET id = rowid WHERE id IS NULL"},
    {"suppliers", "is_deleted", "UPDATE suppliers SET is_deleted = 0 WHERE is_deleted IS NULL"},
    {"customers", "id", "UPDATE customers SET id = rowid WHERE id IS NULL"},
    // The second row with one old number stays without: no reason to leave the others so.
    {"customers", "customer_number customer_id",
        "UPDATE OR IGNORE customers SET customer_number = customer_id"
        " WHERE (customer_number IS NULL OR customer_number = '') AND customer_id <> ''"},
    {"customers", "is_deleted", "UPDATE customers SET is_deleted = 0 WHERE is_deleted IS NULL"},
    {"vendors", "is_deleted", "UPDATE vendors SET is_deleted = 0 WHERE is_deleted IS NULL"},
    {"snapshots", "id",
        "UPDATE snapshots SET snapshot_id = CAST(id AS TEXT)"
        " WHERE (snapshot_id IS NULL OR snapshot_id = '') AND id IS NOT NULL"},
    {"snapshots", "id",
        // Those that name_documents_by_number() could not name.
        "UPDATE snapshots SET doc_id = CAST(id AS TEXT) WHERE (doc_id IS NULL OR doc_id = '')"
        " AND id IS NOT NULL"},
    // Two statements, since one for both would read every row.
    {"snapshots", "document_number",
        "UPDATE snapshots SET doc_id = document_number WHERE doc_id IS NULL AND document_number <> ''"},
    {"snapshots", "document_number",
        "UPDATE snapshots SET doc_id = document_number WHERE doc_id = '' AND document_number <> ''"},
    {"snapshots", "",
        "UPDATE snapshots SET snapshot_id = doc_id WHERE (snapshot_id IS NULL OR snapshot_id = '')"
        " AND doc_id <> ''"},
    {"offers", "", "UPDATE offers SET deleted = 0 WHERE deleted IS NULL"},
    {"order_confirmations", "", "UPDATE order_confirmations SET deleted = 0 WHERE deleted IS NULL"},
    {"document_links", "", "UPDATE document_links SET is_active = 1 WHERE is_active IS NULL"},
    {"document_attachments", "",
        "UPDATE document_attachments SET display_filename = original_filename"
        " WHERE (display_filename IS NULL OR display_filename = '') AND original_filename <> ''"},
    {"document_attachments", "", "UPDATE document_attachments SET is_active = 1 WHERE is_active IS NULL"},
    {"document_allowances", "invoice_id",
        "UPDATE document_allowances SET doc_type = 'INVOICE' WHERE doc_type IS NULL OR doc_type = ''"},
    {"document_allowances", "invoice_id",
        "UPDATE document_allowances SET doc_id = coalesce((SELECT r.doc_id FROM temp.renamed_documents r"
        " WHERE r.doc_type = 'INVOICE' AND r.former = CAST(invoice_id AS TEXT)), CAST(invoice_id AS TEXT))"
        " WHERE (doc_id IS NULL OR doc_id = '') AND invoice_id IS NOT NULL"},
    {"document_charges", "invoice_id",
        "UPDATE document_charges SET doc_type = 'INVOICE' WHERE doc_type IS NULL OR doc_type = ''"},
    {"document_charges", "invoice_id",
        "UPDATE document_charges SET doc_id = coalesce((SELECT r.doc_id FROM temp.renamed_documents r"
        " WHERE r.doc_type = 'INVOICE' AND r.former = CAST(invoice_id AS TEXT)), CAST(invoice_id AS TEXT))"
        " WHERE (doc_id IS NULL OR doc_id = '') AND invoice_id IS NOT NULL"},
    {"series_templates", "",
        "UPDATE series_templates SET output_default = 'pdf' WHERE output_default IS NULL"
        " OR trim(output_default) = ''"},
};

// What the warning about a refused statement begins with. Tables that are not named give none.
constexpr struct {
    const char* table;
    // An empty beginning means that the problem goes to the log only.
    const char* backfill;
    const char* index;
} WARNINGS[] = {
    {"change_journal", "", "change_journal_index_error:"},
    {"audit_events", "", "audit_events_index_error:"},
    {"datev_export_runs", "", "datev_export_runs_index_error:"},
    {"datev_export_items", "", "datev_export_items_index_error:"},
    {"export_runs", "", "export_runs_index_error:"},
    {"users", "", "users_index_error:"},
    {"user_sessions", "", "user_sessions_index_error:"},
    {"snapshots", "snapshots_backfill_error:", "snapshots_index_error:"},
    {"document_allowances", "document_allowances_migration_error:", "document_allowances_migration_error:"},
    {"document_charges", "document_charges_migration_error:", "document_charges_migration_error:"},
    {"incoming_documents", "", "incoming_documents_index_error:"},
    {"incoming_document_events", "", "incoming_document_events_index_error:"},
    {"series_templates", "", "series_index_error:"},
    {"series_runs", "", "series_index_error:"},
};

// On a full or failing disk the engine gives up the whole transaction: no case for a warning.
void rethrow_if_transaction_lost(SQLite::Database& db)
{
    // Autocommit is off as long as the caller's transaction is open; when it is on, the engine has
    // already rolled back. The bare throw passes on the exception being handled, so call this from
    // a catch block only.
    if (sqlite3_get_autocommit(db.getHandle()))
        throw;
}

// Chooses which of the two beginnings in WARNINGS applies.
enum class Refused { backfill, index };

// The log gets each problem; the result gets it only when the table is named in WARNINGS with a
// beginning for this kind.
void warn(SchemaEnsureResult& result, const std::string& table, Refused refused, const std::string& problem)
{
    LOG.warning("{}: {}", table, problem);
    for (const auto& [name, backfill, index] : WARNINGS)
        if (const char* beginning = refused == Refused::backfill ? backfill : index;
            table == name && *beginning)
            result.warnings.push_back(beginning + problem);
}

// Runs the table's statements one by one. A refused one undoes only its own changes and becomes a
// warning, and the next one still runs.
void fill_empty_values(SQLite::Database& db, const std::string& table, SchemaEnsureResult& result)
{
    for (const auto& [name, needs, sql] : BACKFILLS) {
        if (table != name)
            continue;
        const auto columns = split(needs, " ");
        // All needed columns must exist: a customers table without customer_id skips the statement
        // that copies it into customer_number.
        const bool applies = std::all_of(columns.begin(), columns.end(),
            [&](const auto& column) { return column.empty() || column_exists(db, table, column); });
        if (!applies)
            continue;
        try {
            db.exec(sql);
        } catch (const SQLite::Exception& error) {
            rethrow_if_transaction_lost(db);
            warn(result, table, Refused::backfill, error.what());
        }
    }
    // The query stops at the first snapshot that still lacks one of its ids; a null answer means
    // there is none.
    const bool incomplete = table == "snapshots"
        && !query_value(db,
            "SELECT 1 FROM snapshots WHERE snapshot_id IS NULL OR snapshot_id = '' OR doc_id IS NULL"
            " OR doc_id = '' LIMIT 1")
                .is_null();
    if (incomplete)
        result.warnings.push_back("snapshots_backfill_incomplete");
}

void create_table(SQLite::Database& db, const SchemaObject& object, SchemaEnsureResult& result)
{
    auto sql = object.sql;
    // Without that column a reference to it would make the engine refuse every deletion of an invoice.
    if (object.name == "invoice_lines" && !column_exists(db, "invoices", "invoice_id"))
        sql = replace_all(sql, " REFERENCES invoices (invoice_id)", "");
    db.exec(sql);
    result.created_tables.push_back(object.name);
}

// Saving a link relies on its unique index. Of links that stand in the table several times the active and
// latest one stays; the others move to a table of their own.
void set_duplicate_links_aside(SQLite::Database& db, SchemaEnsureResult& result)
{
    const auto aside = "document_links_duplicates_" + file_stamp();
    // Rows count as the same link when all five columns of the partition agree. Of an active link
    // and an inactive one that was updated later, the active one gets place 1 and stays, since
    // is_active is sorted first; the other gets place 2 and moves. The row number decides between
    // equal dates.
    db.exec(fmt::format("CREATE TABLE {} AS SELECT rowid AS former_row, * FROM document_links"
                        " WHERE rowid IN (SELECT rowid FROM"
                        " (SELECT rowid, row_number() OVER (PARTITION BY source_doc_type, source_doc_id,"
                        " target_doc_type, target_doc_id, link_type"
                        " ORDER BY is_active DESC, updated_at DESC, rowid DESC) AS place FROM document_links)"
                        " WHERE place > 1)",
        aside));
    // Deletes by the row numbers just saved, so exactly the copied rows leave the table.
    db.exec(fmt::format("DELETE FROM document_links WHERE rowid IN (SELECT former_row FROM {})", aside));
    result.warnings.push_back("document_links_duplicates_moved_to:" + aside);
}

// Creating a unique index over rows that already break it fails with a constraint error. For
// document links the duplicates are moved and the index is tried again; for snapshots the index
// stays away with a warning, and the next full run tries it anew. Other refusals go to warn().
void create_index_or_trigger(SQLite::Database& db, const SchemaObject& object, SchemaEnsureResult& result)
{
    try {
        db.exec(object.sql);
    } catch (const SQLite::Exception& error) {
        rethrow_if_transaction_lost(db);
        const bool conflict = error.getErrorCode() == SQLITE_CONSTRAINT;
        if (conflict && object.name == "uq_doc_links_pair") {
            set_duplicate_links_aside(db, result);
            // Outside the try block: a second failure leaves the function and ends the whole
            // upgrade.
            db.exec(object.sql);
        } else if (conflict && object.table == "snapshots") {
            result.warnings.push_back("snapshots_unique_index_conflict");
        } else {
            warn(result, object.table, Refused::index, error.what());
        }
    }
}

void ensure_instance_id(SQLite::Database& db, SchemaEnsureResult& result)
{
    if (!read_instance_id(db).is_null())
        return;
    // Replaces as well as inserts, because a row with an empty value also counts as no id.
    execute(db, "INSERT OR REPLACE INTO app_meta (key, value) VALUES ('db_instance_id', ?)", {random_uuid()});
    note_altered(result, "app_meta");
}

}

// A missing row and an empty value both give null, so callers need to check for null only.
Json read_instance_id(SQLite::Database& db)
{
    const auto id = query_value(db, "SELECT value FROM app_meta WHERE key = 'db_instance_id'");
    return id == "" ? Json() : id;
}

// Goes by what the file contains, not by the program's own names. Needs the caller's transaction,
// since the refusal below can come after some objects are already gone.
void remove_triggers_and_views(SQLite::Database& db)
{
    for (const Json& row :
        query(db, "SELECT type, name FROM sqlite_master WHERE type IN ('trigger', 'view')")) {
        const auto name = row["name"].get<std::string>();
        // Were such a view dropped, upgrade_schema() would find the name free and create an empty
        // table there, and the data behind the view would seem to be lost.
        if (row["type"] == "view" && target_schema().columns.contains(to_lower(name)))
            throw std::runtime_error("Die Datenbank enthält keine Tabelle „" + name
                + "“, sondern eine Abfrage an ihrer Stelle. Sie wurde nicht übernommen.");
        // The triggers of a view go with it.
        db.exec(fmt::format("DROP {} IF EXISTS {}", row["type"].get<std::string>(), database::quoted(name)));
    }
}

// Each table is finished before the next object: created, given its columns, then filled. Indexes
// and triggers come later in the list and can rely on columns that were only just added.
void upgrade_schema(SQLite::Database& db, SchemaEnsureResult& result)
{
    // Read once, before anything changes, so an index dropped below still counts as present; its
    // successor needs a name of its own. Names are lowered here but not in the target schema,
    // which has to spell them in lower case.
    std::set<std::string> present;
    for (const Json& row : query(db, "SELECT lower(name) AS name FROM sqlite_master"))
        present.insert(row["name"]);

    // Their successor holds more columns.
    db.exec("DROP INDEX IF EXISTS idx_snapshots_list; DROP INDEX IF EXISTS idx_snapshots_rows");
    for (const SchemaObject& object : target_schema().objects) {
        const bool missing = !present.contains(object.name);
        if (object.type != "table") {
            if (missing)
                create_index_or_trigger(db, object, result);
            continue;
        }
        if (missing)
            create_table(db, object, result);
        // Not only for older tables: one created just above may still lack columns that the
        // additions bring.
        add_missing_columns(db, object.name, result);
        if (object.name == "snapshots")
            name_documents_by_number(db);
        // A table created in this run has no older rows to fill.
        if (!missing)
            fill_empty_values(db, object.name, result);
        if (object.name == "app_meta")
            ensure_instance_id(db, result);
    }
}

}
