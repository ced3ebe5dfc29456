#pragma once

#include "foundation/json.h"

#include <SQLiteCpp/Database.h>
#include <filesystem>
#include <string>

// What a checkout notes in the databases on this PC about themselves, in `app_meta`. It is never carried
// home.
namespace orvedo::team_checkout {

void write_own_value(SQLite::Database& db, const std::string& name, const Json& value);
void write_own_value(const std::filesystem::path& db_path, const std::string& name, const Json& value);

// Null when there is none, and for a database that is not there.
Json read_own_value(SQLite::Database& db, const std::string& name);
Json read_own_value(const std::filesystem::path& db_path, const std::string& name);

}
