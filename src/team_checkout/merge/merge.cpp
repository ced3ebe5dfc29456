/*
 * Carries the changes of a working copy into the team database. Changes are grouped by the record
 * they belong to; each record is then compared in three states, basis, copy and team, and what
 * happened on both sides picks a rule or a row-by-row join. Settling gathers writes, conflicts and
 * notes in one shared Merge, and write_rows carries out the writes afterwards. The outer function
 * runs this inside a savepoint and starts again with one more undecided record when a row does not
 * fit.
 */
#include "team_checkout/merge/merge.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "team_checkout/merge/merge_parts.h"
#include "team_checkout/merge/put_back.h"
#include "team_checkout/merge/rules.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

using Kind = RowChange::Kind;
using Beside = TableRule::Beside;

const Logger LOG("checkout_merge");

// Settles record by record who wins, and has the rest joined row by row.
class Merger {
public:
    Merger(SQLite::Database& team, const std::vector<RowChange>& changes, SQLite::Database& copy,
        SQLite::Database& basis, const MergeTerms& terms)
        : merge_(team, copy, basis), changes_(changes), terms_(terms),
          owners_(merge_.copy, merge_.basis, changes)
    {
        // Names from earlier commits must be known before any record is looked up in the team.
        merge_.names.add_all(terms.new_names);
    }

    // Runs once per object, since the result is moved out at the end.
    MergeResult run()
    {
        std::map<Record, std::vector<RowChange>> records;
        // Rows of a record wait until all its changes are gathered. A row of its own is left open
        // or joined at once, and other traces are passed over until add_traces.
        for (const auto& change : changes_)
            if (const auto record = owners_.record_of(change))
                records[*record].push_back(change);
            else if (terms_.undecided.contains(owners_.thing_of(change)))
                leave_open({change}, name_of(change.table, change.row));
            else if (!is_trace(change.table))
                join({change}, name_of(change.table, change.row));
        for (const auto& [record, changes] : records)
            settle(record, changes);
        // The writes start only after all records are settled, so each comparison sees the team's
        // rows as they were before them.
        write_rows(merge_, owners_);
        add_traces();
        add_traces_of_refused_links(merge_);
        // Must follow add_traces, which finds the conflict of a trace by the id used here; this
        // call replaces that id.
        for (auto& conflict : merge_.result.conflicts)
            call_as_there(conflict);
        merge_.result.new_names = merge_.names.all();
        return std::move(merge_.result);
    }

private:
    void settle(const Record& record, const std::vector<RowChange>& changes)
    {
        const auto before = rows_of(merge_.basis, record);
        const auto here = rows_of(merge_.copy, record);
        const auto there = rows_there(record);
        const auto state_here = compare_records(before, here);
        // The basis is put into the team's numbers first, or a mere renumbering would look like a
        // change made there.
        const auto state_there = compare_records(as_numbered_there(before), there);
        const auto* rule = std::ranges::find_if(
            RULES, [&](const Rule& each) { return each.there == state_there && each.here == state_here; });
        // What is no document is joined anyway.
        const bool is_one = rule != std::end(RULES) && rule->fate == Fate::beside
            && is_one_document(merge_, main_row(here), main_row(there));
        // A record deleted here has no main row left, so its name comes from the team's rows.
        const auto name = name_of(main_row(here).is_null() ? there : here);
        if (terms_.undecided.contains(record))
            return leave_open(changes, name);
        if (rule == std::end(RULES) || is_one) {
            // Rows the team has added to a record deleted here are not among our changes, so they
            // are removed separately. After a failed join they stay, because the record is then
            // left open.
            if (join(changes, name) && state_here == State::deleted)
                remove_dependants(record, there);
            return;
        }
        // This case goes on to the note below, while put_beside writes its own with the new
        // number. Any other fate queues no writes, so the team's version stays.
        if (rule->fate == Fate::ours)
            take_ours(name, changes, before, here, there);
        if (rule->fate == Fate::beside)
            return put_beside(record, here, name, *rule);
        if (*rule->note)
            merge_.result.notes.push_back(name + rule->note);
    }

    // What only one side has changed comes together. Where both have, nothing of it goes home.
    bool join(const std::vector<RowChange>& changes, const std::string& name)
    {
        // join_row may have queued writes before a later row fails. With 5 writes queued
        // beforehand, a failure cuts the list back to 5, so no half of a record is written.
        const auto writes = merge_.writes.size();
        if (std::ranges::all_of(changes, [&](const RowChange& change) { return join_row(merge_, change); }))
            return true;
        merge_.writes.resize(writes);
        leave_open(changes, name);
        return false;
    }

    void leave_open(const std::vector<RowChange>& changes, const std::string& name)
    {
        // Needs at least one change, as the first one tells what the conflict is about.
        merge_.result.conflicts.push_back({owners_.thing_of(changes.front()), name, changes});
    }

    // Companies are called by a running number.
    std::vector<RecordRow> rows_there(const Record& record)
    {
        const auto id = merge_.names.of(record);
        // For a record that is GONE the old id still finds its dependent rows, but a main row
        // under that id is dropped and does not count as this record.
        auto rows = rows_of(merge_.team, {record.kind, id == Renames::GONE ? record.id : id});
        if (id == Renames::GONE)
            std::erase_if(rows, [](const RecordRow& row) { return is_main_table(row.table); });
        return rows;
    }

    std::vector<RecordRow> as_numbered_there(std::vector<RecordRow> rows)
    {
        for (auto& [table, row] : rows)
            row = merge_.names.applied_to(table, row);
        return rows;
    }

    // What the record has got there since, too little to keep it.
    void remove_dependants(const Record& record, const std::vector<RecordRow>& there)
    {
        for (const auto& row : there)
            if (record.kind == RECEIPT || rule_of(row.table).ends_with_document)
                remove(row);
    }

    void remove(const RecordRow& row)
    {
        merge_.writes.push_back(
            {row.table, Kind::remove, merge_.team.key_of(row.table, row.row), row.row, {}, row.row});
    }

    void take_ours(const std::string& name, const std::vector<RowChange>& changes,
        const std::vector<RecordRow>& before, const std::vector<RecordRow>& here,
        const std::vector<RecordRow>& there)
    {
        // Goes straight into the team database, not into the queued writes; the savepoint takes it
        // back if the merge has to start again.
        if (const Json replaced = main_row(there); !replaced.is_null())
            keep_in_audit_trail(merge_.team.db(), name, replaced);
        // Only removals are taken from the changes. Whatever still exists here is written in full
        // below, changed or not.
        for (const auto& change : changes)
            if (change.kind == Kind::remove) {
                merge_.writes.push_back(change);
                merge_.writes.back().key = merge_.names.find_there(change).key;
            }
        for (const auto& row : there)
            if (rule_of(row.table).tells_deletion)
                remove(row);
        for (const auto& [table, row] : here) {
            const auto& id_column = merge_.team.info(table).id_column;
            // A row that the basis had under the same id is found through its known name there. A
            // new row, or one of a table without an id column, has no such name and is matched by
            // find_match.
            const bool is_known
                = !id_column.empty() && std::ranges::any_of(before, [&](const RecordRow& known) {
                      return known.table == table && get(known.row, id_column) == get(row, id_column);
                  });
            put_row(merge_, table, row,
                is_known ? merge_.names.find_there(table, row)
                         : find_match(merge_.team, table, merge_.names.applied_to(table, row)));
            merge_.result.restored.push_back({table, Kind::insert, {}, {}, row, row});
        }
    }

    void put_beside(
        const Record& record, const std::vector<RecordRow>& rows, const std::string& name, const Rule& rule)
    {
        const auto number = merge_.names.give_free_number(record);
        for (const auto& [table, row] : rows) {
            // A row that the basis already had follows the rule of its table: it stays, is copied
            // or comes along. A row made here always comes along.
            const bool is_shared = !merge_.basis.find(table, merge_.team.key_of(table, row)).is_null();
            const auto fate = is_shared ? rule_of(table).beside : Beside::comes_along;
            if (fate == Beside::stays)
                continue;
            Json own = row;
            // Without a key of its own the copy would claim the key of the row it was copied from.
            if (fate == Beside::copied)
                own[merge_.team.info(table).primary_key[0]] = random_uuid();
            put_row(merge_, table, own, find_match(merge_.team, table, merge_.names.applied_to(table, own)));
        }
        // A draft gets the note of the rule. For an issued document the basis decides: if it was
        // there already, say as a draft, the note is ISSUED_TWICE, and if it was made here,
        // SECOND_ISSUED.
        const char* note = !is_issued(main_row(rows)) ? rule.note
            : rows_of(merge_.basis, record).empty()   ? SECOND_ISSUED
                                                      : ISSUED_TWICE;
        merge_.result.notes.push_back(name + fmt::format(fmt::runtime(note), number));
    }

    void add_traces()
    {
        // Holds pointers into the list of conflicts, so no conflict may be added while this map is
        // in use.
        std::map<std::string, Conflict*> held;
        for (auto& conflict : merge_.result.conflicts)
            held.emplace(conflict.thing.id, &conflict);
        for (const auto& change : changes_) {
            if (!is_trace(change.table) || change.kind != Kind::insert)
                continue;
            // A trace of something left open waits with it, or the team's trail would tell of a
            // change that has not come home.
            if (const auto waits = held.find(text_at(change.after, "entity_id")); waits != held.end()) {
                waits->second->changes.push_back(change);
                continue;
            }
            auto row = merge_.names.applied_to(change.table, change.after);
            // The team database gives its own id, as the one from here may be taken there.
            row.erase(merge_.team.info(change.table).id_column);
            merge_.team.insert(change.table, row);
        }
    }

    void call_as_there(Conflict& conflict)
    {
        conflict.thing.id = merge_.names.of(conflict.thing);
        for (auto& change : conflict.changes) {
            // find_there needs the change as it is called here, so the key is translated before
            // the rows. An insert has no earlier row there to look for.
            if (change.kind != Kind::insert)
                change.key = merge_.names.find_there(change).key;
            change.after = merge_.names.applied_to(change, change.after);
            change.row = merge_.names.applied_to(change.table, change.row);
        }
    }

    Merge merge_;
    const std::vector<RowChange>& changes_;
    const MergeTerms& terms_;
    Owners owners_;
};

}

MergeResult merge_changes(SQLite::Database& team, const std::vector<RowChange>& changes,
    SQLite::Database& copy, SQLite::Database& basis, const MergeTerms& terms)
{
    auto stricter = terms;
    // What the firm has issued while the user had still to decide about its draft stays as customers have it.
    std::erase_if(stricter.undecided, [&](const Record& thing) {
        const auto is_out = [&](SQLite::Database& db) {
            TableRows rows(db);
            return is_issued(main_row(rows_of(rows, thing)));
        };
        return is_out(team) && !is_out(basis);
    });
    for (;;) {
        team.exec("SAVEPOINT merge");
        try {
            auto result = Merger(team, changes, copy, basis, stricter).run();
            team.exec("RELEASE merge");
            return result;
        } catch (const Misfit& misfit) {
            // One record must not keep all others from coming home: the user decides about it.
            LOG.error("{} {} does not fit: {}", misfit.thing.kind, misfit.thing.id, misfit.what());
            // ROLLBACK TO undoes the work but keeps the savepoint, so it is released as well
            // before the next round opens a new one.
            team.exec("ROLLBACK TO merge; RELEASE merge");
            // Each round adds a new thing to the undecided ones, which ends the loop; a thing that
            // fails a second time is passed on to the caller.
            if (!stricter.undecided.insert(misfit.thing).second)
                throw;
        }
    }
}

}
