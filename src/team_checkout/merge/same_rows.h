#pragma once

#include "team_checkout/merge/differences.h"
#include "team_checkout/merge/table_rows.h"

// Every database numbers its rows by itself: a number alone says nothing.
namespace orvedo::team_checkout {

// A stored row that is the same thing, and the key by which it is found.
struct Match {
    Json key;
    Json row;

    explicit operator bool() const { return !row.is_null(); }
};

bool has_null(const Json& record);
// By the row's own key.
Match find_match(TableRows& db, std::string_view table, const Json& row);
// For a row that both databases have had. Its number counts where nobody bears its own key, and both came at
// the same time.
Match find_same(TableRows& db, std::string_view table, const Json& row);
// Our row in the place of a stored one, which keeps its number.
RowChange in_place_of(const Match& match, const TableInfo& info, std::string_view table, const Json& row);

// Rows that meet others, or miss them.
bool is_misfit(const SQLite::Exception& error);
// SQLite looks at them when the transaction ends, and then refuses all of it.
bool has_open_references(SQLite::Database& db);

}
