/*
 * Carries the collected writes into the team database and then checks what they have done
 * together. Rows pass through merge.names before they are inserted, updated or compared there.
 * Once all writes are in, open references are traced to the write that caused them, links to
 * missing documents are made inactive, and double cancellations are noted in the result. All of
 * this needs one transaction around it, since foreign keys are put off until its end.
 */
#include "foundation/json_access.h"
#include "sales/document/cancelled_twice.h"
#include "team_checkout/merge/merge_parts.h"

#include <algorithm>

namespace orvedo::team_checkout {

namespace {

using Kind = RowChange::Kind;

void write_row(Merge& merge, const RowChange& change)
{
    if (change.kind == Kind::remove)
        merge.team.remove(change.table, change.key);
    else if (change.kind == Kind::update)
        merge.team.write(change.table, change.key, merge.names.applied_to(change, change.after));
    else if (const auto row = merge.names.applied_to(change.table, change.after);
             may_link(merge, change, row)) {
        // The team may hold such a row already under one of its unique keys. It goes first, so
        // that the insert replaces it instead of failing as a duplicate.
        if (rule_of(change.table).has_two_owners)
            for (const auto& columns : merge.team.info(change.table).unique_keys)
                merge.team.remove(change.table, part_of(row, columns));
        merge.team.insert(change.table, row);
    }
}

void check_references(Merge& merge, Owners& owners)
{
    if (!has_open_references(merge.team.db()))
        return;
    for (const Json& fault : database::query(merge.team.db(), "PRAGMA foreign_key_check")) {
        const auto table = text_at(fault, "table");
        const Json child = merge.team.find(table, {{"rowid", get(fault, "rowid")}});
        for (const auto& change : merge.writes) {
            const bool is_child = change.table == table && change.kind != Kind::remove
                && merge.team.key_of(table, merge.names.applied_to(table, change.row))
                    == merge.team.key_of(table, child);
            const bool was_parent = change.table == text_at(fault, "parent") && change.kind == Kind::remove
                && std::ranges::any_of(change.key, [&](const Json& key) {
                       return std::ranges::any_of(merge.team.info(table).parents,
                           [&](const auto& link) { return as_text(get(child, link.first)) == as_text(key); });
                   });
            if (is_child || was_parent)
                throw Misfit(owners.thing_of(change), "FOREIGN KEY constraint failed");
        }
    }
}

// One of the two documents may have been deleted there.
void end_links_to_nothing(Merge& merge)
{
    // The link is followed twice, with our row into the working copy and with the translated row
    // into the team database. Only a document that the copy has and the team lacks is gone.
    const auto is_gone = [&](const Place& place, const Json& here, const Json& there) {
        const auto former = record_at(place, here);
        return former && !main_row(rows_of(merge.copy, *former)).is_null()
            && main_row(rows_of(merge.team, record_at(place, there).value())).is_null();
    };
    for (const auto& change : merge.writes) {
        if (!rule_of(change.table).has_two_owners || change.kind == Kind::remove)
            continue;
        const auto row = merge.names.applied_to(change.table, change.row);
        for (const auto& place : places())
            if (place.table == change.table && place.role == Place::Role::part
                && is_gone(place, change.row, row))
                merge.team.write(change.table,
                    part_of(row, {"source_doc_type", "source_doc_id", "target_doc_type", "target_doc_id"}),
                    {{"is_active", 0}});
    }
}

// Each side has cancelled one invoice, and could not know of the other.
void note_second_cancellations(Merge& merge)
{
    // Issued now but not in merge.basis: a cancellation that was already known there raises no
    // note.
    const auto is_new = [&](const Json& document) {
        return is_issued(document)
            && !is_issued(merge.basis.find("snapshots", part_of(document, {"doc_type", "doc_id"})));
    };
    for (const auto& change : merge.writes) {
        if (change.kind == Kind::remove || text_at(change.row, "variant") != "CANCELLATION_INVOICE"
            || !is_new(change.row))
            continue;
        const auto ours = merge.names.applied_to(change.table, change.row);
        // The row just written is among these, hence the test for another doc_id below.
        const auto all = merge.team.find_all("snapshots", part_of(ours, {"variant", "preceding_number"}));
        if (std::ranges::any_of(
                all, [&](const Json& other) { return other["doc_id"] != ours["doc_id"] && is_new(other); }))
            merge.result.notes.push_back(name_of(change.table, ours) + ": "
                + sales::cancelled_twice_text(text_at(ours, "preceding_number")));
    }
}

}

void write_rows(Merge& merge, Owners& owners)
{
    merge.team.db().exec("PRAGMA defer_foreign_keys=ON"); // a parent may follow its children
    // Unique keys are checked at once even while foreign keys wait. Removals go first, so that a
    // value given up by a removed row is free when an update or insert takes it.
    for (const Kind kind : {Kind::remove, Kind::update, Kind::insert})
        for (const auto& change : merge.writes)
            if (change.kind == kind)
                try {
                    write_row(merge, change);
                } catch (const SQLite::Exception& error) {
                    // Only a clash of keys or references is blamed on a change; a full disk or a
                    // locked database goes up unchanged.
                    if (!is_misfit(error))
                        throw;
                    throw Misfit(owners.thing_of(change), error.what());
                }
    check_references(merge, owners);
    end_links_to_nothing(merge);
    note_second_cancellations(merge);
}

}
