#pragma once

#include "team_checkout/merge/differences.h"

#include <SQLiteCpp/Database.h>

namespace orvedo::team_checkout {

struct MergeResult {
    // What both sides have changed, each by its name, in German. It has not come home: the user decides.
    std::vector<std::string> conflicts;
    std::vector<RowChange> held_back;
    // What has come home otherwise than it was here, or stayed out; in German, for the user.
    std::vector<std::string> notes;
};

// Carries the changes of a working copy into the team database, whatever others have done there meanwhile:
// each document, customer or payment as a whole. Nothing that was issued is deleted. `copy` holds the
// changes, `basis` is the same as it came from the team. Works within the caller's transaction.
MergeResult merge_changes(SQLite::Database& team, const std::vector<RowChange>& changes,
    SQLite::Database& copy, SQLite::Database& basis);

// Changes a fresh working copy as the user had it. The version that was there goes into the audit trail.
void put_back(SQLite::Database& fresh_copy, const std::vector<RowChange>& held_back);

}
