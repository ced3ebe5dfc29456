#pragma once

#include "team_checkout/merge/differences.h"
#include "team_checkout/merge/records.h"

#include <SQLiteCpp/Database.h>
#include <set>

namespace orvedo::team_checkout {

// What both sides have changed. It has not come home: the user decides.
struct Conflict {
    Record thing; // as it is called there; rows of their own by table and key
    std::string name; // German
    std::vector<RowChange> changes;
};

struct MergeTerms {
    // What the basis holds under other names than the team: an earlier commit has carried it there.
    Json new_names = {};
    // Conflicts of earlier commits that the user has left open: they wait on.
    std::set<Record> undecided = {};
};

struct MergeResult {
    std::vector<Conflict> conflicts;
    // What has come home otherwise than it was here, or stayed out; in German, for the user.
    std::vector<std::string> notes;
    // Rows that had gone there and are back: their files may have gone, too.
    std::vector<RowChange> restored;
    // How things that were carried home are called there, for what is made of them here meanwhile.
    Json new_names;
};

// Carries the changes of a working copy into the team database, whatever others have done there meanwhile:
// each document, customer or payment as a whole. Nothing that was issued is deleted. `copy` holds the
// changes, `basis` is the same as it came from the team, or went there. Works within the caller's
// transaction.
MergeResult merge_changes(SQLite::Database& team, const std::vector<RowChange>& changes,
    SQLite::Database& copy, SQLite::Database& basis, const MergeTerms& terms = {});

}
