#pragma once

#include "team_checkout/merge/differences.h"

namespace orvedo::team_checkout {

// What to do when the same record was changed in the working copy and in the team database.
enum class OnConflict {
    refuse,
    keep_ours, // the other version goes into the audit trail
};

struct MergeResult {
    // In German. When there are any, the caller must roll back.
    std::vector<std::string> conflicts;
    // A refused record can be carried home with `keep_ours`.
    bool can_be_forced = true;
    // Some rows have other numbers in the team database than in the working copy.
    bool renumbered = false;
};

// Carries the changes of a working copy into the team database, whatever others have done there meanwhile:
// changes of different columns are joined, new rows get a free number. Works within the caller's transaction.
MergeResult merge_changes(
    SQLite::Database& team, const std::vector<RowChange>& changes, OnConflict on_conflict);

}
