#pragma once

#include "database/store.h"

namespace orvedo::parties {

// Writes the audit event of a saved record: what kind it was, and which fields changed.
void audit_saved_record(const database::SQLiteStore& store, const std::string& kind,
    const std::string& number, const Json& before, const Json& after);

}
