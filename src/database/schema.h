#pragma once

namespace orvedo::database {

// Every table, index and trigger in the order of their creation. Never change a column here: add it below,
// so that old and new files have it in the same place.
extern const char* const SCHEMA_SQL;

// What tables have gained since.
extern const char* const SCHEMA_ADDITIONS_SQL;

}
