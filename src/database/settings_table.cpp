/*
 * Reads the settings table through a read-only connection into a map sorted by key; a database
 * without that table gives an empty map.
 */
#include "database/settings_table.h"

#include "database/rows.h"
#include "foundation/json_access.h"

namespace orvedo::database {

std::map<std::string, std::string> read_settings(const SQLiteStore& store)
{
    std::map<std::string, std::string> settings;
    auto db = store.conn_readonly_fast();
    if (table_exists(db, "settings"))
        for (const auto& row : query(db, "SELECT key, value FROM settings"))
            settings[text_at(row, "key")] = text_at(row, "value");
    return settings;
}

}
