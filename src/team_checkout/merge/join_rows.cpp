#include "foundation/json_access.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/document/same_contents.h"
#include "team_checkout/merge/merge_parts.h"
#include "team_checkout/merge/rules.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

using Kind = RowChange::Kind;
using Both = TableRule::Both;

bool is_counted(const std::string& table, std::string_view column)
{
    const auto& counted = rule_of(table).counted;
    return std::ranges::find(counted, column) != counted.end();
}

// The one that is further is right. A series goes back, though, when its draft is deleted.
Json joined_count(const std::string& table, const Json& before, const Json& there, const Json& ours)
{
    if (table != "series_templates" || std::min(there, ours) >= before)
        return std::max(there, ours);
    return before.is_number() ? Json(as_int(there) + as_int(ours) - as_int(before)) : std::min(there, ours);
}

bool is_issued_version(const TableRows& db, const std::string& snapshot_id)
{
    for (const char* table : {"snapshots", "offers", "order_confirmations"})
        if (is_issued(db.find(table, {{"snapshot_id", snapshot_id}})))
            return true;
    return false;
}

// New rows

// People know customers by their number: two of one number are two.
void rename_party(Merge& merge, const Record& record, const std::string& name)
{
    const auto number = merge.names.give_free_number(record);
    merge.result.notes.push_back(name + fmt::format(fmt::runtime(SECOND_PARTY), number));
}

void add_row(Merge& merge, const std::string& table, const Json& row)
{
    merge.names.number(table, row);
    if (!rule_of(table).needs_parent)
        for (const auto& [column, parent] : merge.team.info(table).parents)
            if (const auto number = text_at(row, column); // an older database may have been restored there
                !number.empty() && merge.names.of({parent, number}) == Renames::GONE)
                add_row(
                    merge, parent, merge.copy.find(parent, {{merge.copy.info(parent).id_column, number}}));
    merge.writes.push_back({table, Kind::insert, {}, {}, row, row});
}

bool is_to_be_removed(const Merge& merge, const std::string& table, const Json& row)
{
    return std::ranges::any_of(merge.writes, [&](const RowChange& write) {
        return write.table == table && write.kind == Kind::remove && merge.team.find(table, write.key) == row;
    });
}

// A series makes one document in each period.
bool is_period_done(Merge& merge, const std::string& table, const Json& run)
{
    if (table != "series_runs")
        return false;
    const Json period = part_of(run, {"series_id", "period_key"});
    auto runs = merge.team.find_all(table, period);
    std::erase_if(runs, [&](const Json& each) { return is_to_be_removed(merge, table, each); });
    const auto is_done = [](const Json& each) { return text_at(each, "status") != "failed"; };
    if (!is_done(run) || has_null(period) || std::ranges::none_of(runs, is_done))
        return false;
    const auto draft = text_at(run, "created_doc_id");
    const bool is_double
        = std::ranges::any_of(runs, [](const Json& each) { return text_at(each, "status") == "created"; });
    merge.result.notes.push_back(fmt::format("{}: {} ist in der Firma schon erledigt.{}",
        name_of("series_templates", merge.team.find("series_templates", {{"id", run["series_id"]}})),
        text_at(run, "period_key"),
        draft.empty()   ? ""
            : is_double ? fmt::format(" {} ist damit doppelt: Bitte löschen Sie das Dokument, oder "
                                      "stornieren Sie es, falls der Kunde es schon hat.",
                  draft)
                        : fmt::format(" Bitte prüfen Sie, ob {} trotzdem gelten soll.", draft)));
    return true;
}

bool says_other_than_number(Merge& merge, const std::string& table, Json ours, const Json& theirs)
{
    ours.erase(merge.team.info(table).id_column);
    return says_other(table, ours, theirs);
}

// Where one side has only saved it again, the other one's version is right. Two versions that say the same
// differ in their status: the later one is right.
bool join_document(Merge& merge, const RowChange& change, const Json& theirs)
{
    const Json document = document_in(change.row);
    if (document.is_null())
        return false;
    if (change.kind == Kind::update) {
        const Json former = change.former_row();
        if (!says_other(change.table, former, change.row))
            return true;
        if (!says_other(change.table, merge.names.applied_to(change.table, former), theirs)) {
            put_row(merge, change.table, change.row,
                find_match(merge.team, change.table, merge.names.applied_to(change.table, change.row)));
            return true;
        }
    }
    if (!is_one_document(merge, change.row, theirs))
        return false;
    const auto type = sales::document_type(document);
    const auto status = text_at(change.row, "status");
    const auto status_there = text_at(theirs, "status");
    const auto follows = [&](const std::string& from, const std::string& to) {
        return sales::DocumentLifecycleManager::validate_status_transition(type, from, to).allowed;
    };
    if (status != status_there && follows(status_there, status)) {
        const Match match{merge.team.key_of(change.table, theirs), theirs};
        merge.writes.push_back(in_place_of(match, {}, change.table, change.row));
        return true;
    }
    return status == status_there || follows(status, status_there);
}

bool join_new(Merge& merge, const RowChange& change)
{
    const auto& table = change.table;
    const auto& info = merge.team.info(table);
    const auto row = merge.names.applied_to(table, change.after);
    if (is_period_done(merge, table, row))
        return true;
    const auto match = find_match(merge.team, table, row);
    if (!match || is_to_be_removed(merge, table, match.row)) {
        add_row(merge, table, change.after);
        return true;
    }
    if (flag_at(row, "deleted"))
        return true; // came and went
    if (flag_at(match.row, "deleted")) {
        merge.writes.push_back(in_place_of(match, info, table, change.after));
        return true;
    }
    if (!document_in(row).is_null())
        return join_document(merge, change, match.row);
    if (const auto record = record_of(merge.team, table, row);
        record && is_party(*record) && says_other_than_number(merge, table, row, match.row)) {
        rename_party(merge, *record, name_of(table, change.after));
        add_row(merge, table, change.after);
        return true;
    }
    if (!info.id_column.empty())
        merge.names.add({table, text_at(change.after, info.id_column)}, text_at(match.row, info.id_column));
    note_other_sum(merge, change, match.row);
    const auto both = rule_of(table).both;
    if (both == Both::theirs || !says_other_than_number(merge, table, row, match.row)
        || (both == Both::file && is_issued_version(merge.team, text_at(row, "snapshot_id"))))
        return true;
    auto ours = in_place_of(match, info, table, change.after);
    for (const auto& [column, value] : match.row.items())
        if (is_counted(table, column) && ours.after.contains(column))
            ours.after[column] = std::max(value, ours.after[column]);
    merge.writes.push_back(ours);
    return both != Both::ask;
}

// Changed and removed rows

// A party that was known got its number here, and somebody else has it there.
void give_free_number(Merge& merge, const RowChange& change, const Match& theirs)
{
    const auto record = record_of(merge.copy, change.table, change.row);
    if (!record || !is_party(*record) || find_match(merge.basis, change.table, change.row))
        return;
    const auto bearer
        = find_match(merge.team, change.table, merge.names.applied_to(change.table, change.row));
    if (bearer && bearer.row != theirs.row)
        rename_party(merge, *record, name_of(change.table, change.row));
}

bool join_changed(Merge& merge, const RowChange& change)
{
    const RowChange as_new{change.table, Kind::insert, change.key, {}, change.row, change.row};
    const auto theirs = merge.names.find_there(change);
    if (!theirs) // gone, or a new version of it is there
        return join_new(merge, as_new);
    give_free_number(merge, change, theirs);
    auto ours = change;
    ours.key = theirs.key;
    const auto before = merge.names.applied_to(change, change.before);
    const auto after = merge.names.applied_to(change, change.after);
    for (const auto& [column, value] : after.items()) {
        const Json& there = get(theirs.row, column);
        if (is_incidental(change.table, column) || there == get(before, column) || there == value)
            continue;
        if (is_counted(change.table, column))
            ours.after[column] = joined_count(change.table, get(before, column), there, value);
        else
            return rule_of(change.table).both == Both::file ? join_new(merge, as_new)
                                                            : join_document(merge, change, theirs.row);
    }
    merge.writes.push_back(std::move(ours));
    return true;
}

bool join_removed(Merge& merge, const RowChange& change)
{
    auto theirs = merge.names.find_there(change);
    if (!theirs && !document_in(change.row).is_null()) // it was saved again there
        theirs = find_match(merge.team, change.table, merge.names.applied_to(change.table, change.row));
    if (!theirs)
        return true;
    const bool is_changed
        = says_other(change.table, merge.names.applied_to(change, change.before), theirs.row);
    if (is_changed && find_match(merge.copy, change.table, change.row))
        return true; // made anew on both sides
    merge.writes.push_back(change);
    merge.writes.back().key = theirs.key;
    return !is_changed;
}

// The document that it was printed of has been issued there meanwhile.
bool shows_former_draft(const Merge& merge, const RowChange& change)
{
    const auto version = text_at(change.row, "snapshot_id");
    return rule_of(change.table).both == Both::file && is_issued_version(merge.team, version)
        && !is_issued_version(merge.copy, version);
}

}

bool join_row(Merge& merge, const RowChange& change)
{
    if (change.kind == Kind::remove)
        return join_removed(merge, change);
    if (shows_former_draft(merge, change))
        return true; // it stays out
    return change.kind == Kind::update ? join_changed(merge, change) : join_new(merge, change);
}

void put_row(Merge& merge, const std::string& table, const Json& row, const Match& place)
{
    if (place)
        merge.writes.push_back(in_place_of(place, merge.team.info(table), table, row));
    else
        add_row(merge, table, row);
}

// Two versions may say the same. One draft that both sides have issued got its look from each.
bool is_one_document(const Merge& merge, const Json& ours, const Json& theirs)
{
    const auto version = text_at(ours, "snapshot_id");
    return sales::same_contents(document_in(ours), document_in(theirs))
        || (!version.empty() && version == text_at(theirs, "snapshot_id") && is_issued(ours)
            && is_issued(theirs) && !is_issued_version(merge.basis, version));
}

}
