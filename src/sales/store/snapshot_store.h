#pragma once

#include "database/rows.h"
#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

// Stores the current version of an invoice in `snapshots`.
void write_snapshot_row(
    SQLite::Database& db, const std::string& type, const std::string& id, const Json& snapshot);

}
