#pragma once

#include "foundation/json.h"

#include <SQLiteCpp/SQLiteCpp.h>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo::team_checkout {

// One row that the working copy has and the database it was taken from has not, or has otherwise. Rows are
// records of their columns; binary values are kept as such.
struct RowChange {
    enum class Kind { insert, update, remove };

    std::string table;
    Kind kind = Kind::update;
    // The primary key; the whole row where a table has none. A row that got another primary key, as a
    // document does with each version, is known by what else is unique in it.
    Json key;
    Json before; // removed rows whole, of changed ones only the columns that differ
    Json after; // inserted rows whole, of changed ones only the columns that differ
    Json row; // whole, as the working copy has it; of removed ones as it was

    Json former_row() const
    {
        Json whole = row;
        whole.update(before);
        return whole;
    }
};

// For keeping changes in a database.
Json to_json(const std::vector<RowChange>& changes);
std::vector<RowChange> changes_from(const Json& record);

// What leads from `pristine` to `working`, table by table in the order of their creation: parents before
// children. Left out is what belongs to the file itself, to the users of the team database, and what the
// program derives from other columns. Throws SQLite::Exception.
std::vector<RowChange> find_changes(
    const std::filesystem::path& working, const std::filesystem::path& pristine);

// Makes the same changes in a database that is like `pristine`, or takes them back in one like `working`.
// Work within the caller's transaction.
void make_changes(SQLite::Database& db, const std::vector<RowChange>& changes);
void undo_changes(SQLite::Database& db, const std::vector<RowChange>& changes);

// Gives a database the tables and columns, still empty, that another has and it lacks.
void add_missing_definitions(SQLite::Database& target, const std::filesystem::path& model);

// Columns that others may fill or touch without changing the record.
bool is_incidental(std::string_view table, std::string_view column);

}
