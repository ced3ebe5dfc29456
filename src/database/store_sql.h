#pragma once

#include "database/rows.h"
#include "database/store.h"
#include "foundation/json_access.h"

#include <optional>

// What the classes that keep their tables in the store have in common.
namespace orvedo::database {

// Like the one for a connection (rows.h), on a connection of its own.
template <class Work>
auto in_transaction(const SQLiteStore& store, Work work)
{
    auto db = store.conn();
    return in_transaction(db, std::move(work));
}

enum class Stamps { none, created_and_updated };

// The members of `values` are the columns. Answers the new row's id.
long long insert_row(
    SQLite::Database& db, std::string_view table, const Json& values, Stamps stamps = Stamps::none);
// Sets these columns and `updated_at` where the key column has that value.
int update_row(SQLite::Database& db, std::string_view table, const Json& values, std::string_view key_column,
    const Json& key);

// Tells the other workstations of a changed record. A failure is logged: it must not lose the record.
void append_journal(
    SQLite::Database& db, const char* domain, const std::string& entity_id, const char* operation = "UPSERT");

std::optional<Json> if_found(Json row);

}
