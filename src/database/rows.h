#pragma once

#include "foundation/json.h"

#include <SQLiteCpp/SQLiteCpp.h>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Rows as records, values always bound.
namespace orvedo::database {

// For the `?` of a statement, in order. Lists and objects are stored as their JSON text.
using Values = std::vector<Json>;

// A record for each row, with the columns as members in their order.
std::vector<Json> query(SQLite::Database& db, const std::string& sql, const Values& values = {});
// The first row, or null when there is none.
Json query_row(SQLite::Database& db, const std::string& sql, const Values& values = {});
// The first column of the first row, or null when there is none.
Json query_value(SQLite::Database& db, const std::string& sql, const Values& values = {});
// Answers how many rows the statement has changed.
int execute(SQLite::Database& db, const std::string& sql, const Values& values = {});

// For loops that run one prepared statement many times.
void bind_values(SQLite::Statement& statement, const Values& values);
Json column_value(SQLite::Statement& statement, int index);

// A table or column name for use in a statement: names found in a file may hold anything.
std::string quoted(std::string_view identifier);

bool table_exists(SQLite::Database& db, std::string_view table);
// In their order; empty when there is no such table.
std::vector<std::string> column_names(SQLite::Database& db, std::string_view table);
bool column_exists(SQLite::Database& db, std::string_view table, std::string_view column);
// Adds those columns, records of `name` and `type`, that the table does not have yet.
void add_lacking_columns(SQLite::Database& db, std::string_view table, const std::vector<Json>& columns);

// All of the work is stored, or nothing when it throws. The write lock is taken at once, so that what the
// work reads stays true until it writes.
template <class Work>
auto in_transaction(SQLite::Database& db, Work work)
{
    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    if constexpr (std::is_void_v<decltype(work(db))>) {
        work(db);
        transaction.commit();
    } else {
        auto result = work(db);
        transaction.commit();
        return result;
    }
}

// What a query for one record has found.
template <class Record>
std::optional<Record> first(std::vector<Record> records)
{
    return records.empty() ? std::nullopt : std::optional(std::move(records.front()));
}

}
