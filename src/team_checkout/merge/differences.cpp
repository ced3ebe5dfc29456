#define SQLITE_ENABLE_SESSION
#define SQLITE_ENABLE_PREUPDATE_HOOK
#include <sqlite3.h>

#include "team_checkout/merge/differences.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "team_checkout/merge/table_rows.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

// The file's own records, and those of the users: they log in to the team database all the while.
constexpr std::string_view LEFT_OUT[] = {"schema_version", "app_meta", "users", "user_sessions"};

constexpr std::string_view TIMES[] = {"created_at", "updated_at"};
// Lists fill these from the document itself.
constexpr std::string_view LIST_COLUMNS[] = {"document_number", "customer_name", "customer_number",
    "date_issue", "due_date", "currency", "subtotal", "tax_total", "gross_total"};

template <size_t COUNT>
bool contains(const std::string_view (&names)[COUNT], std::string_view name)
{
    return std::ranges::find(names, name) != std::end(names);
}

struct Table {
    std::string name;
    std::string sql;
    std::vector<std::string> columns;
    bool has_key = false;
};

std::vector<Table> read_tables(SQLite::Database& db)
{
    std::vector<Table> tables;
    for (const Json& row : database::query(db,
             "SELECT name, sql FROM main.sqlite_master WHERE type = 'table'"
             " AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'"
             " AND name NOT LIKE 'schema\\_version\\_%' ESCAPE '\\' ORDER BY rowid")) {
        Table table{text_at(row, "name"), text_at(row, "sql"), {}, false};
        if (contains(LEFT_OUT, table.name))
            continue;
        for (const Json& column :
            database::query(db, "SELECT name, pk FROM pragma_table_info(?)", {table.name})) {
            table.columns.push_back(text_at(column, "name"));
            table.has_key = table.has_key || flag_at(column, "pk");
        }
        tables.push_back(std::move(table));
    }
    return tables;
}

void check(int code, const SQLite::Database& db)
{
    if (code != SQLITE_OK)
        throw SQLite::Exception(db.getHandle(), code);
}

// SQLite compares the tables; a session is where it puts the result.
class Session {
public:
    explicit Session(SQLite::Database& db) : db_(db)
    {
        check(sqlite3session_create(db.getHandle(), "main", &session_), db);
    }
    ~Session() { sqlite3session_delete(session_); }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    void add_differences(const std::string& table)
    {
        check(sqlite3session_attach(session_, table.c_str()), db_);
        char* message = nullptr;
        const int code = sqlite3session_diff(session_, "pristine", table.c_str(), &message);
        const std::string text = message ? message : "";
        sqlite3_free(message);
        if (code != SQLITE_OK)
            throw SQLite::Exception(text.empty() ? "table " + table + " cannot be compared" : text, code);
    }

    template <class Visit>
    void for_each_change(Visit visit)
    {
        int size = 0;
        void* changes = nullptr;
        check(sqlite3session_changeset(session_, &size, &changes), db_);
        const std::unique_ptr<void, decltype(&sqlite3_free)> owner(changes, sqlite3_free);
        sqlite3_changeset_iter* cursor = nullptr;
        check(sqlite3changeset_start(&cursor, size, changes), db_);
        const std::unique_ptr<sqlite3_changeset_iter, decltype(&sqlite3changeset_finalize)> guard(
            cursor, sqlite3changeset_finalize);
        while (sqlite3changeset_next(cursor) == SQLITE_ROW)
            visit(cursor);
    }

private:
    SQLite::Database& db_;
    sqlite3_session* session_ = nullptr;
};

Json value_of(sqlite3_value* value)
{
    switch (sqlite3_value_type(value)) {
    case SQLITE_INTEGER:
        return sqlite3_value_int64(value);
    case SQLITE_FLOAT:
        return sqlite3_value_double(value);
    case SQLITE_NULL:
        return nullptr;
    case SQLITE_BLOB:
        return binary_value(sqlite3_value_blob(value), sqlite3_value_bytes(value));
    default:
        return std::string(reinterpret_cast<const char*>(sqlite3_value_text(value)),
            static_cast<size_t>(sqlite3_value_bytes(value)));
    }
}

RowChange read_change(sqlite3_changeset_iter* cursor, const Table& table)
{
    const char* name = nullptr;
    unsigned char* is_key = nullptr;
    int columns = 0;
    int operation = 0;
    sqlite3changeset_op(cursor, &name, &columns, &operation, nullptr);
    sqlite3changeset_pk(cursor, &is_key, nullptr);

    RowChange change{
        table.name, RowChange::Kind::update, Json::object(), Json::object(), Json::object(), Json::object()};
    if (operation != SQLITE_UPDATE)
        change.kind = operation == SQLITE_INSERT ? RowChange::Kind::insert : RowChange::Kind::remove;
    for (int i = 0; i < columns; ++i) {
        const auto& column = table.columns[static_cast<size_t>(i)];
        sqlite3_value* before = nullptr;
        sqlite3_value* after = nullptr;
        if (change.kind != RowChange::Kind::insert)
            sqlite3changeset_old(cursor, i, &before);
        if (change.kind != RowChange::Kind::remove)
            sqlite3changeset_new(cursor, i, &after);
        if (is_key[i])
            change.key[column] = value_of(before ? before : after);
        if (before && !(is_key[i] && change.kind == RowChange::Kind::update))
            change.before[column] = value_of(before);
        if (after)
            change.after[column] = value_of(after);
    }
    return change;
}

bool says_nothing_new(const RowChange& change)
{
    return change.kind == RowChange::Kind::update
        && std::ranges::all_of(change.after.items(), [&](const auto& column) {
               return change.table == "snapshots" && is_incidental(change.table, column.key());
           });
}

// SQLite's comparison needs a primary key.
void compare_whole_rows(SQLite::Database& db, const Table& table, std::vector<RowChange>& changes)
{
    const auto only_in = [&](const char* one, const char* other) {
        SQLite::Statement rows(db,
            fmt::format("SELECT * FROM {0}.{2} EXCEPT SELECT * FROM {1}.{2}", one, other,
                database::quoted(table.name)));
        std::vector<Json> result;
        while (rows.executeStep())
            result.push_back(exact_row(rows));
        return result;
    };
    for (Json& row : only_in("pristine", "main"))
        changes.push_back({table.name, RowChange::Kind::remove, row, row, Json::object(), row});
    for (Json& row : only_in("main", "pristine"))
        changes.push_back({table.name, RowChange::Kind::insert, row, Json::object(), row, row});
}

// What leads from one row to another that has the same key.
RowChange changed_row(const std::string& table, const Json& key, const Json& before, const Json& after)
{
    RowChange change{table, RowChange::Kind::update, key, Json::object(), Json::object(), after};
    for (const auto& [column, value] : after.items())
        if (!key.contains(column) && value != get(before, column)) {
            change.before[column] = get(before, column);
            change.after[column] = value;
        }
    return change;
}

// Saving gives some rows a new primary key: one went and one came, but it is the same document.
void join_replaced_rows(const TableInfo& info, const std::string& table, std::vector<RowChange>& changes)
{
    if (!info.id_column.empty())
        return;
    for (const auto& columns : info.unique_keys) {
        if (columns == info.primary_key)
            continue;
        std::map<Json, size_t> removed;
        for (size_t i = 0; i < changes.size(); ++i)
            if (changes[i].kind == RowChange::Kind::remove)
                removed.emplace(part_of(changes[i].row, columns), i);
        for (auto& change : changes)
            if (const auto former = removed.find(part_of(change.row, columns));
                change.kind == RowChange::Kind::insert && former != removed.end()) {
                auto& gone = changes[former->second];
                change = changed_row(table, former->first, gone.row, change.row);
                gone.table.clear();
            }
        std::erase_if(changes, [](const RowChange& change) { return change.table.empty(); });
    }
}

// The working copy may have got new tables, or new columns from a newer version of the program.
void bring_up_to_date(const std::filesystem::path& pristine, const std::filesystem::path& working)
{
    const auto definitions = [](const std::filesystem::path& path) {
        auto db = database::open_connection(path, database::Access::read);
        std::map<std::string, std::vector<std::string>> result;
        for (const auto& table : read_tables(db))
            result[table.name] = table.columns;
        return result;
    };
    if (definitions(pristine) == definitions(working))
        return;
    database::ensure_schema(pristine, database::Journal::shared);
    auto db = database::open_connection(pristine, database::Access::write);
    add_missing_definitions(db, working);
}

}

Json to_json(const std::vector<RowChange>& changes)
{
    auto list = Json::array();
    for (const auto& [table, kind, key, before, after, row] : changes)
        list.push_back({table, static_cast<int>(kind), key, before, after, row});
    return list;
}

std::vector<RowChange> changes_from(const Json& record)
{
    std::vector<RowChange> changes;
    for (const Json& change : record)
        changes.push_back({change.at(0), static_cast<RowChange::Kind>(change.at(1).get<int>()), change.at(2),
            change.at(3), change.at(4), change.at(5)});
    return changes;
}

void make_changes(SQLite::Database& db, const std::vector<RowChange>& changes)
{
    using Kind = RowChange::Kind;
    db.exec("PRAGMA defer_foreign_keys=ON");
    const TableRows rows(db);
    for (const Kind kind : {Kind::remove, Kind::update, Kind::insert}) // so that no two meet
        for (const auto& change : changes)
            if (change.kind != kind)
                continue;
            else if (kind == Kind::remove)
                rows.remove(change.table, change.key);
            else if (kind == Kind::update)
                rows.write(change.table, change.key, change.after);
            else
                rows.insert(change.table, change.after);
}

void undo_changes(SQLite::Database& db, const std::vector<RowChange>& changes)
{
    using Kind = RowChange::Kind;
    auto former = changes;
    for (auto& change : former) {
        std::swap(change.before, change.after);
        if (change.kind != Kind::update)
            change.kind = change.kind == Kind::insert ? Kind::remove : Kind::insert;
    }
    make_changes(db, former);
}

bool is_incidental(std::string_view table, std::string_view column)
{
    return contains(TIMES, column) || (table == "snapshots" && contains(LIST_COLUMNS, column));
}

void add_missing_definitions(SQLite::Database& target, const std::filesystem::path& model)
{
    auto db = database::open_connection(model, database::Access::read);
    for (const auto& table : read_tables(db))
        if (!database::table_exists(target, table.name))
            database::execute(target, table.sql);
        else
            database::add_lacking_columns(target, table.name,
                database::query(db, "SELECT name, type FROM pragma_table_info(?)", {table.name}));
}

std::vector<RowChange> find_changes(
    const std::filesystem::path& working, const std::filesystem::path& pristine)
{
    bring_up_to_date(pristine, working);
    auto db = database::open_connection(working, database::Access::write);
    database::execute(db, "ATTACH ? AS pristine", {from_path(pristine)});
    TableRows rows(db);

    std::vector<RowChange> changes;
    for (const auto& table : read_tables(db)) {
        std::vector<RowChange> found;
        if (table.has_key) {
            Session session(db);
            session.add_differences(table.name);
            session.for_each_change(
                [&](sqlite3_changeset_iter* cursor) { found.push_back(read_change(cursor, table)); });
            for (auto& change : found)
                change.row = change.kind == RowChange::Kind::insert ? change.after
                    : change.kind == RowChange::Kind::remove        ? change.before
                                                                    : rows.find(table.name, change.key);
            join_replaced_rows(rows.info(table.name), table.name, found);
            std::erase_if(found, says_nothing_new);
        } else {
            compare_whole_rows(db, table, found);
        }
        std::ranges::sort(found, {}, &RowChange::key);
        std::ranges::move(found, std::back_inserter(changes));
    }
    return changes;
}

}
