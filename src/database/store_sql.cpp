/*
 * Builds the INSERT and UPDATE statements for the stores from JSON objects whose keys are column
 * names. Names are quoted into the text because SQL cannot bind them, while values are bound. The
 * helpers open no transaction of their own and work in the one the caller has on db.
 */
#include "database/store_sql.h"

#include "database/change_journal.h"
#include "foundation/log.h"

#include <fmt/format.h>

namespace orvedo::database {

namespace {

const Logger LOG("sqlite_store");

}

// Columns, places and values grow in the same loop, so they stay in step: two entries give two
// names, "?, ?" and two values. There must be at least one entry, and with stamps the two date
// columns must not be among them. Answers the id of the new row.
long long insert_row(SQLite::Database& db, std::string_view table, const Json& values, Stamps stamps)
{
    std::string columns;
    std::string places;
    Values bound;
    for (const auto& [column, value] : values.items()) {
        columns += (columns.empty() ? "" : ", ") + database::quoted(column);
        places += places.empty() ? "?" : ", ?";
        bound.push_back(value);
    }
    if (stamps == Stamps::created_and_updated) {
        columns += ", created_at, updated_at";
        places += ", datetime('now'), datetime('now')";
    }
    execute(
        db, fmt::format("INSERT INTO {} ({}) VALUES ({})", database::quoted(table), columns, places), bound);
    return db.getLastInsertRowid();
}

// Each assignment ends in a comma because updated_at follows, so the table must have that column.
// The key is bound last, to match its place in the WHERE.
int update_row(SQLite::Database& db, std::string_view table, const Json& values, std::string_view key_column,
    const Json& key)
{
    std::string assignments;
    Values bound;
    for (const auto& [column, value] : values.items()) {
        assignments += database::quoted(column) + " = ?, ";
        bound.push_back(value);
    }
    bound.push_back(key);
    return execute(db,
        fmt::format("UPDATE {} SET {}updated_at = datetime('now') WHERE {} = ?", database::quoted(table),
            assignments, database::quoted(key_column)),
        bound);
}

// A failed entry is only logged, so that the change it describes is not lost with it.
void append_journal(
    SQLite::Database& db, const char* domain, const std::string& entity_id, const char* operation)
{
    try {
        append_change_journal_entry(db, domain, entity_id, operation);
    } catch (const std::exception& error) {
        LOG.debug("change_journal append skipped ({}/{}): {}", domain, entity_id, error.what());
    }
}

std::optional<Json> if_found(Json row)
{
    if (row.is_null())
        return std::nullopt;
    return row;
}

}
