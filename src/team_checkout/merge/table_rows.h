#pragma once

#include "database/rows.h"

#include <map>

namespace orvedo::team_checkout {

struct TableInfo {
    std::string id_column; // of tables that number their rows
    std::vector<std::string> primary_key;
    std::vector<std::vector<std::string>> unique_keys; // the primary key is among them
    std::map<std::string, std::string> parents; // the table whose number a column holds
};

// Rows of any table as records, binary values kept as such. A key is a record of the columns to match.
class TableRows {
public:
    explicit TableRows(SQLite::Database& db) : db_(db) { }

    SQLite::Database& db() const { return db_; }
    const TableInfo& info(std::string_view table);
    // The primary key; the whole row where a table has none.
    Json key_of(std::string_view table, const Json& row);
    // Null when there is none.
    Json find(std::string_view table, const Json& key) const;
    std::vector<Json> find_all(std::string_view table, const Json& key) const;
    void remove(std::string_view table, const Json& key) const;
    void write(std::string_view table, const Json& key, const Json& columns) const;
    // Answers the number that the row has got.
    long long insert(std::string_view table, const Json& row) const;

private:
    SQLite::Database& db_;
    std::map<std::string, TableInfo, std::less<>> infos_;
};

// The statement's current row with binary values kept as such.
Json exact_row(SQLite::Statement& statement);
Json binary_value(const void* data, int size);

// The named columns of a row.
Json part_of(const Json& row, const std::vector<std::string>& columns);

}
