#pragma once

#include "foundation/json.h"

#include <filesystem>

namespace orvedo::database {

// Adds the rows of the older database to the current one; rows that are there already win. Answers a report
// for each table. Either all tables are merged or, when it throws, none.
Json merge_legacy_database(const std::filesystem::path& legacy_db, const std::filesystem::path& db_path);

// Removes the test records that development databases carry.
Json cleanup_dev_fingerprints(const std::filesystem::path& db_path);

}
