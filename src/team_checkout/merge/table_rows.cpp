#include "team_checkout/merge/table_rows.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

struct Clause {
    std::string text;
    database::Values values;
};

// Text and values grow in the same loop, so the nth mark belongs to the nth value. For the columns
// a = 1 and b = 2, condition gets "a" IS ? AND "b" IS ? with the values 1 and 2.
Clause clause(const Json& record, const char* comparison, const char* separator)
{
    Clause result;
    for (const auto& [column, value] : record.items()) {
        result.text += (result.text.empty() ? "" : separator) + database::quoted(column) + comparison;
        result.values.push_back(value);
    }
    return result;
}

// IS finds a stored null, where = would match no row. An empty key leaves a bare WHERE, which
// SQLite refuses, so it cannot hit the whole table.
Clause condition(const Json& key)
{
    return clause(key, " IS ?", " AND ");
}

TableInfo read_info(SQLite::Database& db, std::string_view table)
{
    TableInfo info;
    const auto key = database::query(
        db, "SELECT name, type FROM pragma_table_info(?) WHERE pk > 0 ORDER BY pk", {table});
    for (const Json& column : key)
        info.primary_key.push_back(text_at(column, "name"));
    // SQLite makes a single INTEGER key an alias of the rowid and numbers it by itself. Keys of
    // several columns or of another type leave id_column empty.
    if (key.size() == 1 && to_upper(text_at(key[0], "type")) == "INTEGER")
        info.id_column = info.primary_key[0];
    // A partial index keeps apart only those rows that meet its condition, so it cannot identify a
    // row in general.
    for (const Json& index : database::query(
             db, "SELECT name FROM pragma_index_list(?) WHERE \"unique\" = 1 AND partial = 0", {table})) {
        std::vector<std::string> columns;
        for (const Json& column :
            database::query(db, "SELECT name FROM pragma_index_info(?)", {index["name"]}))
            columns.push_back(text_at(column, "name"));
        // An index on an expression has no column name there and cannot be used as a list of
        // columns.
        if (std::ranges::find(columns, "") == columns.end())
            info.unique_keys.push_back(std::move(columns));
    }
    if (table == "suppliers") // saving one looks for its name
        info.unique_keys.push_back({"name"});
    for (const Json& link :
        database::query(db, "SELECT \"table\", \"from\" FROM pragma_foreign_key_list(?)", {table}))
        info.parents[text_at(link, "from")] = text_at(link, "table");
    return info;
}

}

// Entries of a std::map stay in place when others are added, so the reference remains good as long
// as this object lives.
const TableInfo& TableRows::info(std::string_view table)
{
    const auto found = infos_.find(table);
    return found != infos_.end() ? found->second
                                 : infos_.emplace(std::string(table), read_info(db_, table)).first->second;
}

Json TableRows::key_of(std::string_view table, const Json& row)
{
    const auto& columns = info(table).primary_key;
    return columns.empty() ? row : part_of(row, columns);
}

Json TableRows::find(std::string_view table, const Json& key) const
{
    auto rows = find_all(table, key);
    return rows.empty() ? Json() : std::move(rows.front());
}

std::vector<Json> TableRows::find_all(std::string_view table, const Json& key) const
{
    const auto where = condition(key);
    SQLite::Statement rows(
        db_, fmt::format("SELECT * FROM {} WHERE {}", database::quoted(table), where.text));
    database::bind_values(rows, where.values);
    std::vector<Json> result;
    while (rows.executeStep())
        result.push_back(exact_row(rows));
    return result;
}

void TableRows::remove(std::string_view table, const Json& key) const
{
    const auto where = condition(key);
    database::execute(
        db_, fmt::format("DELETE FROM {} WHERE {}", database::quoted(table), where.text), where.values);
}

void TableRows::write(std::string_view table, const Json& key, const Json& columns) const
{
    if (columns.empty())
        return;
    auto set = clause(columns, " = ?", ", ");
    const auto where = condition(key);
    // The marks of SET stand before those of WHERE, so the values of the key must come last.
    set.values.insert(set.values.end(), where.values.begin(), where.values.end());
    database::execute(db_,
        fmt::format("UPDATE {} SET {} WHERE {}", database::quoted(table), set.text, where.text), set.values);
}

long long TableRows::insert(std::string_view table, const Json& row) const
{
    const auto columns = clause(row, "", ", ");
    const auto marks = join(std::vector<std::string>(row.size(), "?"), ", ");
    database::execute(db_,
        fmt::format("INSERT INTO {} ({}) VALUES ({})", database::quoted(table), columns.text, marks),
        columns.values);
    return db_.getLastInsertRowid();
}

Json exact_row(SQLite::Statement& statement)
{
    Json row = Json::object();
    for (int i = 0; i < statement.getColumnCount(); ++i) {
        const auto column = statement.getColumn(i);
        row[column.getName()] = column.isBlob() ? binary_value(column.getBlob(), column.getBytes())
                                                : database::column_value(statement, i);
    }
    return row;
}

Json binary_value(const void* data, int size)
{
    const auto* bytes = static_cast<const uint8_t*>(data);
    // The bytes are copied, because SQLite's buffer does not outlast the next step of the
    // statement.
    return Json::binary({bytes, bytes + size});
}

Json part_of(const Json& row, const std::vector<std::string>& columns)
{
    Json part = Json::object();
    for (const auto& column : columns)
        part[column] = get(row, column);
    return part;
}

}
