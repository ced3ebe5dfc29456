/*
 * Keeps small JSON values under a name in the `app_meta` table of a SQLite database, encoded as
 * CBOR blobs. The overloads that take a path open a connection for that one call and go through
 * the overloads for an open database.
 */
#include "team_checkout/own_values.h"

#include "database/connection.h"
#include "foundation/json_access.h"
#include "team_checkout/merge/table_rows.h"

namespace orvedo::team_checkout {

void write_own_value(SQLite::Database& db, const std::string& name, const Json& value)
{
    database::execute(db, "INSERT OR REPLACE INTO app_meta (key, value) VALUES (?, ?)",
        {name, Json::binary(Json::to_cbor(value))});
}

void write_own_value(const std::filesystem::path& db_path, const std::string& name, const Json& value)
{
    auto db = database::open_connection(db_path, database::Access::write);
    write_own_value(db, name, value);
}

Json read_own_value(SQLite::Database& db, const std::string& name)
{
    const auto row = TableRows(db).find("app_meta", {{"key", name}});
    const Json& value = get(row, "value");
    // A value that is not a blob, such as plain text, reads as null instead of being parsed.
    return value.is_binary() ? Json::from_cbor(value.get_binary()) : Json();
}

Json read_own_value(const std::filesystem::path& db_path, const std::string& name)
{
    std::error_code ignored;
    if (!std::filesystem::exists(db_path, ignored))
        return nullptr;
    auto db = database::open_connection(db_path, database::Access::read);
    return read_own_value(db, name);
}

}
