#pragma once

#include "team_checkout/merge/merge.h"
#include "team_checkout/merge/owners.h"
#include "team_checkout/merge/renames.h"

// The parts of a merge, for each other only: merge.cpp settles whole records, join_rows.cpp single rows, and
// write_rows.cpp carries out what they have decided.
namespace orvedo::team_checkout {

struct Merge {
    Merge(SQLite::Database& team, SQLite::Database& copy, SQLite::Database& basis)
        : team(team), copy(copy), basis(basis)
    {
    }

    TableRows team;
    TableRows copy; // holds the changes
    TableRows basis; // the same as it came from the team
    Renames names{team, copy, basis};
    std::vector<RowChange> writes; // for the team, with the numbers of the working copy
    std::vector<Json> refused_links; // of payments
    MergeResult result;
};

// What only one side has changed comes together. False when the user must decide; the writes then hold too
// much.
bool join_row(Merge& merge, const RowChange& change);
// In the place of the team's row, or as a new one.
void put_row(Merge& merge, const std::string& table, const Json& row, const Match& place);
bool is_one_document(const Merge& merge, const Json& ours, const Json& theirs);

// What the team database refuses, whatever the rules have overlooked.
struct Misfit : std::runtime_error {
    Misfit(Record thing, const std::string& reason) : runtime_error(reason), thing(std::move(thing)) { }
    Record thing;
};
void write_rows(Merge& merge, Owners& owners);

// A payment covers no more than it brought, and others may have linked it meanwhile. False for a link that
// stays out.
bool may_link(Merge& merge, const RowChange& change, const Json& renamed);
// Both sides have linked one payment to one document: the link that is there stays.
void note_other_sum(Merge& merge, const RowChange& change, const Json& theirs);
// The trail says that they were made here.
void add_traces_of_refused_links(Merge& merge);

}
