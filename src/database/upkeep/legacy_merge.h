#pragma once

#include "foundation/json.h"

#include <filesystem>

namespace orvedo::database {

// Adds the records of the older database to the current one, each with all that belongs to it; records that
// are there already win. Answers a report: for each table, and in `not_taken` the names of records that say
// something else there or do not fit. Either all is merged or, when it throws, nothing.
Json merge_legacy_database(const std::filesystem::path& legacy_db, const std::filesystem::path& db_path);

// Makes a copy of the older database the user's first one. It appears complete or not at all.
void adopt_legacy_database(const std::filesystem::path& legacy_db, const std::filesystem::path& db_path);

// Removes the test records that development databases carry.
Json cleanup_dev_fingerprints(const std::filesystem::path& db_path);

}
