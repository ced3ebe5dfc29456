#pragma once

#include "database/store.h"
#include "parties/company.h"

#include <optional>

namespace orvedo::parties {

// The audit event of a saved record: what kind it was, and which fields changed.
void audit_saved_record(const database::SQLiteStore& store, const std::string& kind,
    const std::string& number, const Json& before, const Json& after);
// The same within the caller's transaction.
void audit_saved_record(SQLite::Database& db, const std::string& kind, const std::string& number,
    const Json& before, const Json& after);

// One of the user's own companies: only a change of its name, account or tax numbers leaves an event.
void audit_saved_company(
    const database::SQLiteStore& store, const std::optional<Company>& before, const Company& after);

}
