/*
 * Matches the conflicts a commit left open with the changes the working copy still shows, and
 * settles them by the side the user takes. Listing and settling both build their list through
 * find_waiting, so the sides are paired with it by position. Settling writes the audit trail, the
 * undo and the clearing of the open points in one transaction on the working database, and touches
 * files only after that.
 */
#include "team_checkout/conflicts.h"

#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "team_checkout/merge/owners.h"
#include "team_checkout/merge/put_back.h"

#include <algorithm>
#include <map>

namespace orvedo::team_checkout {

namespace {

namespace fs = std::filesystem;
using Kind = RowChange::Kind;

// A point gets one of these only when a change is still found for it, so changes is not empty.
struct Waiting {
    std::string name;
    std::vector<RowChange> changes; // from the firm's version to ours
};

// A payment, a file or a reminder more goes home whichever version the user takes, and so does what both
// sides say by now.
bool contradicts_nothing(const RowChange& change)
{
    // In a table of additions only the insert passes; an update there must have come to equal
    // rows, and a removal still waits.
    const auto& rule = rule_of(change.table);
    return rule.is_trace || (rule.is_addition && change.kind == Kind::insert)
        || (change.kind == Kind::update && !says_other(change.table, change.former_row(), change.row));
}

// As it is now: the user may have worked on since.
std::vector<Waiting> find_waiting(const TeamCheckoutWorkspaceService& workspace)
{
    const auto points = workspace.open_points();
    if (points.conflicts.empty() || !workspace.has_working_copy())
        return {};
    const auto changes = workspace.find_local_changes();
    auto working = database::open_connection(workspace.paths().working_db, database::Access::read);
    auto pristine = database::open_connection(workspace.paths().pristine_db, database::Access::read);
    TableRows here(working);
    TableRows there(pristine);
    Owners owners(here, there, changes);
    // The open points are keyed by the thing a row belongs to, not by the row, so one conflict can
    // gather changes from several tables.
    std::map<Record, std::vector<RowChange>> by_thing;
    for (const auto& change : changes)
        if (!contradicts_nothing(change))
            by_thing[owners.thing_of(change)].push_back(change);
    std::vector<Waiting> waiting;
    // The order of the open points becomes the order of the result, which the pairing by index
    // needs. A point whose changes are gone or agree by now drops out.
    for (const auto& [thing, name] : points.conflicts)
        if (const auto found = by_thing.find(thing); found != by_thing.end())
            waiting.push_back({name, found->second});
    return waiting;
}

// Whatever lies there is ours; the firm's comes with the next copy.
void remove_file_of(const RowChange& change, const fs::path& root)
{
    const auto rel_path = text_at(change.row, "rel_path");
    const auto path = rel_path.empty() ? std::nullopt : resolve_inside(root / change.table, rel_path);
    std::error_code ignored;
    if (path)
        fs::remove(*path, ignored);
}

}

std::vector<OpenConflict> list_conflicts(const TeamCheckoutWorkspaceService& workspace)
{
    std::vector<OpenConflict> conflicts;
    for (const auto& [name, changes] : find_waiting(workspace))
        conflicts.push_back({name, describe_differences(changes)});
    return conflicts;
}

void settle_conflicts(const TeamCheckoutWorkspaceService& workspace, const std::vector<Side>& sides)
{
    const auto waiting = find_waiting(workspace);
    // The list is made afresh, so another count means the indices no longer fit what the user saw.
    // Nothing has been written yet.
    if (waiting.size() != sides.size())
        throw std::runtime_error("Die Arbeitskopie hat sich inzwischen geändert. Bitte entscheiden Sie neu.");
    if (!workspace.has_working_copy())
        return;
    auto db = database::open_connection(workspace.paths().working_db, database::Access::write);
    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    for (size_t i = 0; i < waiting.size(); ++i) {
        const auto& [name, changes] = waiting[i];
        // The losing version is the one kept: our row when the team wins, the firm's former row
        // when ours does. A removal has no row of ours and an insert no former one.
        for (const auto& change : changes)
            if (sides[i] == Side::team && change.kind != Kind::remove)
                keep_in_audit_trail(db, name, change.row);
            else if (sides[i] == Side::here && change.kind != Kind::insert)
                keep_in_audit_trail(db, name, change.former_row());
        if (sides[i] == Side::team)
            undo_changes(db, changes);
    }
    // Part of the same transaction, so a failure above leaves the points open along with their
    // rows.
    workspace.forget_conflicts(db);
    transaction.commit();
    // Files cannot be rolled back, so they go only once the rows naming them are undone for good.
    for (size_t i = 0; i < waiting.size(); ++i)
        if (sides[i] == Side::team)
            for (const auto& change : waiting[i].changes)
                remove_file_of(change, workspace.paths().root);
}

}
