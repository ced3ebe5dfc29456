#pragma once

#include "team_checkout/merge/merge.h"

namespace orvedo::team_checkout {

// Changes a fresh working copy as the user had it, within the caller's transaction. False when that does not
// fit what the team has now; it stands in the audit trail then.
bool put_back(SQLite::Database& fresh_copy, const Conflict& conflict);

// The audit trail keeps what did not prevail.
void keep_in_audit_trail(SQLite::Database& db, const std::string& name, const Json& replaced);

}
