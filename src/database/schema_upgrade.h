#pragma once

#include "database/rows.h"
#include "database/schema_gate.h"

namespace orvedo::database {

// Gives the database every table, column, index and trigger that it lacks and fills the new columns from
// the old ones. Runs within the caller's transaction.
void upgrade_schema(SQLite::Database& db, SchemaEnsureResult& result);

// See disarm_database().
void remove_triggers_and_views(SQLite::Database& db);

// Null when the file has none yet.
Json read_instance_id(SQLite::Database& db);

}
