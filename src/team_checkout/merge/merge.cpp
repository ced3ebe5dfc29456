#include "team_checkout/merge/merge.h"

#include "database/audit.h"
#include "finance/bank/payment_link.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "sales/document/cancelled_twice.h"
#include "sales/document/lifecycle.h"
#include "sales/document/same_contents.h"
#include "team_checkout/merge/owners.h"
#include "team_checkout/merge/put_back.h"
#include "team_checkout/merge/renames.h"
#include "team_checkout/merge/rules.h"
#include "team_checkout/merge/same_rows.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

using Kind = RowChange::Kind;

const Logger LOG("checkout_merge");

// Their unique keys come from the bank's statement: a row of the same key is the same row.
constexpr std::string_view IMPORTED[] = {"bank_import_runs", "bank_transactions"};

// Both sides have counted on: the one that is further is right.
constexpr std::pair<std::string_view, std::string_view> COUNTING[] = {
    {"dunning_cases", "stage"},
    {"dunning_cases", "last_generated_at"},
    {"dunning_cases", "next_due_at"},
    {"series_templates", "runs_done"},
    {"series_templates", "next_due_date"},
};

template <size_t COUNT>
bool contains(const std::string_view (&tables)[COUNT], std::string_view table)
{
    return std::ranges::find(tables, table) != std::end(tables);
}

bool counts(std::string_view table, std::string_view column)
{
    return std::ranges::find(COUNTING, std::pair(table, column)) != std::end(COUNTING);
}

// The number of a row that the team no longer has.
constexpr const char* GONE = "0";

// What the team database refuses, whatever the rules have overlooked.
struct Misfit : std::runtime_error {
    Misfit(Record thing, const std::string& reason) : runtime_error(reason), thing(std::move(thing)) { }
    Record thing;
};

class Merger {
public:
    Merger(SQLite::Database& team, const std::vector<RowChange>& changes, SQLite::Database& copy,
        SQLite::Database& basis, const MergeTerms& terms)
        : team_(team), copy_(copy), basis_(basis), changes_(changes), terms_(terms),
          owners_(copy_, basis_, changes)
    {
        renames_.add_all(terms.new_names);
    }

    MergeResult run()
    {
        team_.db().exec("PRAGMA defer_foreign_keys=ON"); // a parent may follow its children
        std::map<Record, std::vector<RowChange>> records;
        for (const auto& change : changes_)
            if (const auto record = owners_.record_of(change))
                records[*record].push_back(change);
            else if (terms_.undecided.contains(owners_.thing_of(change)))
                leave_open({change}, name_of(change.table, change.row));
            else if (!is_trace(change.table))
                join({change}, name_of(change.table, change.row));
        for (const auto& [record, changes] : records)
            settle(record, changes);
        for (const Kind kind : {Kind::remove, Kind::update, Kind::insert})
            for (const auto& change : writes_)
                if (change.kind == kind)
                    write(change);
        check_references();
        end_links_to_nothing();
        note_second_cancellations();
        add_traces();
        add_traces_of_refused_links();
        for (auto& conflict : result_.conflicts)
            call_as_there(conflict);
        result_.new_names = renames_.all();
        return std::move(result_);
    }

private:
    void call_as_there(Conflict& conflict)
    {
        conflict.thing.id = renames_.of(conflict.thing);
        for (auto& change : conflict.changes) {
            if (change.kind != Kind::insert)
                change.key = find_there(change).key;
            change.after = renamed(change, change.after);
            change.row = renamed(change.table, change.row);
        }
    }

    // Records

    void settle(const Record& record, const std::vector<RowChange>& changes)
    {
        const auto before = rows_of(basis_, record);
        const auto here = rows_of(copy_, record);
        const auto there = rows_there(record);
        const auto state_here = compare_records(before, here);
        const auto state_there = compare_records(as_numbered_there(before), there);
        const auto* rule = std::ranges::find_if(
            RULES, [&](const Rule& each) { return each.there == state_there && each.here == state_here; });
        // What is no document is joined anyway.
        const bool is_one = rule != std::end(RULES) && rule->fate == Fate::beside
            && is_one_document(main_row(here), main_row(there));
        const auto name = name_of(main_row(here).is_null() ? there : here);
        if (terms_.undecided.contains(record))
            return leave_open(changes, name);
        if (rule == std::end(RULES) || is_one) {
            if (join(changes, name) && state_here == State::deleted)
                remove_dependants(record, there);
            return;
        }
        if (rule->fate == Fate::ours)
            take_ours(name, changes, before, here, there);
        if (rule->fate == Fate::beside)
            return put_beside(record, here, name, *rule);
        if (*rule->note)
            result_.notes.push_back(name + rule->note);
    }

    // Companies are called by a running number.
    std::vector<RecordRow> rows_there(const Record& record)
    {
        const auto id = renames_.of(record);
        auto rows = rows_of(team_, {record.kind, id == GONE ? record.id : id});
        if (id == GONE)
            std::erase_if(rows, [](const RecordRow& row) { return is_main_table(row.table); });
        return rows;
    }

    std::vector<RecordRow> as_numbered_there(std::vector<RecordRow> rows)
    {
        for (auto& [table, row] : rows)
            row = renamed(table, row);
        return rows;
    }

    // What the record has got there since, too little to keep it.
    void remove_dependants(const Record& record, std::vector<RecordRow> there)
    {
        if (record.kind != RECEIPT) // of deleted documents the links stay, ended
            std::erase_if(there, [](const RecordRow& row) { return !is_of_series(row.table); });
        remove_all(there);
    }

    void remove_all(const std::vector<RecordRow>& rows)
    {
        for (const auto& [table, row] : rows)
            writes_.push_back({table, Kind::remove, team_.key_of(table, row), row, {}, row});
    }

    void take_ours(const std::string& name, const std::vector<RowChange>& changes,
        const std::vector<RecordRow>& before, const std::vector<RecordRow>& here,
        const std::vector<RecordRow>& there)
    {
        if (const Json replaced = main_row(there); !replaced.is_null())
            keep_in_audit_trail(team_.db(), name, replaced);
        for (const auto& change : changes)
            if (change.kind == Kind::remove) {
                writes_.push_back(change);
                writes_.back().key = find_there(change).key;
            }
        // What deleting it has left there
        for (const auto& [table, row] : there)
            if (table == "deleted_suppliers")
                remove_all({{table, row}});
        for (const auto& [table, row] : here) {
            const auto& id_column = team_.info(table).id_column;
            const bool is_known
                = !id_column.empty() && std::ranges::any_of(before, [&](const RecordRow& known) {
                      return known.table == table && get(known.row, id_column) == get(row, id_column);
                  });
            put(table, row,
                is_known ? find_there(table, row) : find_match(team_, table, renamed(table, row)));
            result_.restored.push_back({table, Kind::insert, {}, {}, row, row});
        }
    }

    void put(const std::string& table, const Json& row, const Match& place)
    {
        if (place)
            writes_.push_back(in_place_of(place, team_.info(table), table, row));
        else
            add(table, row);
    }

    void put_beside(
        const Record& record, const std::vector<RecordRow>& rows, const std::string& name, const Rule& rule)
    {
        const auto number = free_number(record);
        renames_.add(record, number);
        for (const auto& [table, row] : rows) {
            const auto& info = team_.info(table);
            const bool is_shared = !basis_.find(table, team_.key_of(table, row)).is_null();
            // Money that came for the other one stays there, as do its series and the files of a common
            // version.
            if (is_shared
                && (table == "artifacts" || table == "bank_tx_links" || table.starts_with("dunning_")
                    || is_of_series(table)))
                continue;
            Json own = row;
            if (is_shared && (table == "document_links" || table == "document_attachments"))
                own[info.primary_key[0]] = random_uuid();
            put(table, own, find_match(team_, table, renamed(table, own)));
        }
        const char* note = is_issued(main_row(rows)) ? SECOND_ISSUED : rule.note;
        result_.notes.push_back(name + fmt::format(fmt::runtime(note), number));
    }

    std::string free_number(const Record& record)
    {
        for (int i = 2;; ++i) {
            const Record other{record.kind, fmt::format("{}-{}", record.id, i)};
            if (rows_of(team_, other).empty() && rows_of(copy_, other).empty())
                return other.id;
        }
    }

    // Rows

    // What only one side has changed comes together. Where both have, nothing of it goes home.
    bool join(const std::vector<RowChange>& changes, const std::string& name)
    {
        const auto writes = writes_.size();
        if (std::ranges::all_of(changes, [&](const RowChange& change) { return join_row(change); }))
            return true;
        writes_.resize(writes);
        leave_open(changes, name);
        return false;
    }

    void leave_open(const std::vector<RowChange>& changes, const std::string& name)
    {
        result_.conflicts.push_back({owners_.thing_of(changes.front()), name, changes});
    }

    // The team's row that a numbered one of the working copy is.
    Match find_there(const std::string& table, const Json& row)
    {
        const auto& id_column = team_.info(table).id_column;
        auto key = Json::object();
        key[id_column] = renames_.of({table, text_at(row, id_column)});
        auto stored = team_.find(table, key);
        return {std::move(key), std::move(stored)};
    }
    Match find_there(const RowChange& change)
    {
        if (!team_.info(change.table).id_column.empty())
            return find_there(change.table, change.key);
        auto key = renamed(change, change.key);
        auto stored = team_.find(change.table, key);
        return {std::move(key), std::move(stored)};
    }

    // The number there of a row that both databases have had; rows that are new here have none yet.
    std::string number_there(const Record& row)
    {
        const auto& info = team_.info(row.kind);
        if (info.id_column.empty())
            return row.id;
        const auto known = numbers_there_.find(row);
        if (known != numbers_there_.end())
            return known->second;
        Json former = basis_.find(row.kind, {{info.id_column, row.id}});
        if (former.is_null())
            return row.id;
        for (const auto& [column, parent] : info.parents)
            if (const auto number = text_at(former, column); !number.empty())
                former[column] = renames_.of({parent, number});
        const auto same = find_same(team_, row.kind, former);
        return numbers_there_[row] = same ? text_at(same.row, info.id_column) : GONE;
    }

    // These are false when the user must decide.

    bool join_row(const RowChange& change)
    {
        if (change.kind == Kind::remove)
            return join_removed(change);
        if (shows_former_draft(change))
            return true; // it stays out
        return change.kind == Kind::update ? join_changed(change) : join_new(change);
    }

    bool join_removed(const RowChange& change)
    {
        auto theirs = find_there(change);
        if (!theirs && !document_in(change.row).is_null()) // it was saved again there
            theirs = find_match(team_, change.table, renamed(change.table, change.row));
        if (!theirs)
            return true;
        const bool is_changed = says_other(change.table, renamed(change, change.before), theirs.row);
        if (is_changed && find_match(copy_, change.table, change.row))
            return true; // made anew on both sides
        writes_.push_back(change);
        writes_.back().key = theirs.key;
        return !is_changed;
    }

    bool join_changed(const RowChange& change)
    {
        const RowChange as_new{change.table, Kind::insert, change.key, {}, change.row, change.row};
        const auto theirs = find_there(change);
        if (!theirs) // gone, or a new version of it is there
            return join_new(as_new);
        give_free_number(change, theirs);
        auto ours = change;
        ours.key = theirs.key;
        const auto before = renamed(change, change.before);
        const auto after = renamed(change, change.after);
        for (const auto& [column, value] : after.items()) {
            const Json& there = get(theirs.row, column);
            if (is_incidental(change.table, column) || there == get(before, column) || there == value)
                continue;
            if (counts(change.table, column))
                ours.after[column] = std::max(there, value);
            else
                return change.table == "artifacts" ? join_new(as_new) : join_document(change, theirs.row);
        }
        writes_.push_back(std::move(ours));
        return true;
    }

    // Where one side has only saved it again, the other one's version is right. Two versions that say the
    // same differ in their status: the later one is right.
    bool join_document(const RowChange& change, const Json& theirs)
    {
        const Json document = document_in(change.row);
        if (document.is_null())
            return false;
        if (change.kind == Kind::update) {
            Json former = change.row;
            former.update(change.before);
            if (!says_other(change.table, former, change.row))
                return true;
            if (!says_other(change.table, renamed(change.table, former), theirs)) {
                put(change.table, change.row,
                    find_match(team_, change.table, renamed(change.table, change.row)));
                return true;
            }
        }
        if (!is_one_document(change.row, theirs))
            return false;
        const auto type = text_at(document, "meta.doc_type");
        const auto status = text_at(change.row, "status");
        const auto status_there = text_at(theirs, "status");
        const auto follows = [&](const std::string& from, const std::string& to) {
            return sales::DocumentLifecycleManager::validate_status_transition(type, from, to).allowed;
        };
        if (status != status_there && follows(status_there, status)) {
            const Match match{team_.key_of(change.table, theirs), theirs};
            writes_.push_back(in_place_of(match, {}, change.table, change.row));
            return true;
        }
        return status == status_there || follows(status, status_there);
    }

    bool join_new(const RowChange& change)
    {
        const auto& table = change.table;
        const auto& info = team_.info(table);
        const auto row = renamed(table, change.after);
        if (table == "series_runs" && is_period_done(row))
            return true;
        const auto match = find_match(team_, table, row);
        if (!match || is_removed(table, match.row))
            return add(table, change.after);
        if (flag_at(row, "deleted"))
            return true; // came and went
        if (flag_at(match.row, "deleted")) {
            writes_.push_back(in_place_of(match, info, table, change.after));
            return true;
        }
        if (!document_in(row).is_null())
            return join_document(change, match.row);
        if (const auto record = record_of(team_, table, row);
            record && is_party(*record) && says_other_than_number(table, row, match.row))
            return add_party(*record, change);
        if (!info.id_column.empty())
            renames_.add({table, text_at(change.after, info.id_column)}, text_at(match.row, info.id_column));
        if (table == "bank_tx_links")
            note_other_sum(change.after, match.row);
        if (contains(IMPORTED, table) || table == "bank_tx_links"
            || !says_other_than_number(table, row, match.row))
            return true;
        if (table == "artifacts" && is_issued_version(team_, text_at(row, "snapshot_id")))
            return true; // the first file stays: it may have been sent
        auto ours = in_place_of(match, info, table, change.after);
        for (const auto& [column, value] : match.row.items())
            if (counts(table, column) && ours.after.contains(column))
                ours.after[column] = std::max(value, ours.after[column]);
        writes_.push_back(ours);
        return table == "artifacts" || table == "document_links" || table == "dunning_cases";
    }

    bool is_removed(const std::string& table, const Json& row)
    {
        return std::ranges::any_of(writes_, [&](const RowChange& write) {
            return write.table == table && write.kind == Kind::remove && team_.find(table, write.key) == row;
        });
    }

    // A series makes one document in each period.
    bool is_period_done(const Json& run)
    {
        const Json period = part_of(run, {"series_id", "period_key"});
        const auto runs = team_.find_all("series_runs", period);
        const auto is_done = [](const Json& each) { return text_at(each, "status") != "failed"; };
        if (!is_done(run) || has_null(period) || std::ranges::none_of(runs, is_done))
            return false;
        const auto draft = text_at(run, "created_doc_id");
        result_.notes.push_back(fmt::format("{}: {} ist in der Firma schon erledigt.{}",
            name_of("series_templates", team_.find("series_templates", {{"id", run["series_id"]}})),
            text_at(run, "period_key"),
            draft.empty() ? "" : " Bitte prüfen Sie Ihren Entwurf " + draft + "."));
        return true;
    }

    bool says_other_than_number(const std::string& table, Json ours, const Json& theirs)
    {
        const auto& info = team_.info(table);
        ours.erase(info.id_column);
        return says_other(table, ours, theirs);
    }

    static bool is_issued_version(const TableRows& db, const std::string& snapshot_id)
    {
        for (const char* table : {"snapshots", "offers", "order_confirmations"})
            if (is_issued(db.find(table, {{"snapshot_id", snapshot_id}})))
                return true;
        return false;
    }

    // Two versions may say the same. One draft that both sides have issued got its look from each.
    bool is_one_document(const Json& ours, const Json& theirs) const
    {
        const auto version = text_at(ours, "snapshot_id");
        return sales::same_contents(document_in(ours), document_in(theirs))
            || (!version.empty() && version == text_at(theirs, "snapshot_id") && is_issued(ours)
                && is_issued(theirs) && !is_issued_version(basis_, version));
    }

    // The document that it was printed of has been issued there meanwhile.
    bool shows_former_draft(const RowChange& file)
    {
        const auto version = text_at(file.row, "snapshot_id");
        return file.table == "artifacts" && is_issued_version(team_, version)
            && !is_issued_version(copy_, version);
    }

    // People know customers by their number: two of one number are two.
    bool add_party(const Record& record, const RowChange& change)
    {
        rename_party(record, name_of(change.table, change.after));
        return add(change.table, change.after);
    }

    void rename_party(const Record& record, const std::string& name)
    {
        const auto number = free_number(record);
        renames_.add(record, number);
        result_.notes.push_back(name + fmt::format(fmt::runtime(SECOND_PARTY), number));
    }

    // A party that was known got its number here, and somebody else has it there.
    void give_free_number(const RowChange& change, const Match& theirs)
    {
        const auto record = record_of(copy_, change.table, change.row);
        if (!record || !is_party(*record) || find_match(basis_, change.table, change.row))
            return;
        const auto bearer = find_match(team_, change.table, renamed(change.table, change.row));
        if (bearer && bearer.row != theirs.row)
            rename_party(*record, name_of(change.table, change.row));
    }

    bool add(const std::string& table, const Json& row)
    {
        const auto& info = team_.info(table);
        if (!info.id_column.empty()) {
            const Json& id = get(row, info.id_column);
            const bool is_taken = !team_.find(table, {{info.id_column, id}}).is_null();
            renames_.add({table, as_text(id)}, is_taken ? std::to_string(next_number(table)) : as_text(id));
        }
        if (table != "bank_tx_links") // it stays out when its payment is gone
            bring_parents(info, row);
        writes_.push_back({table, Kind::insert, {}, {}, row, row});
        return true;
    }

    // An older database may have been restored there.
    void bring_parents(const TableInfo& info, const Json& row)
    {
        for (const auto& [column, parent] : info.parents)
            if (const auto number = text_at(row, column);
                !number.empty() && renames_.of({parent, number}) == GONE)
                add(parent, copy_.find(parent, {{copy_.info(parent).id_column, number}}));
    }

    // Beyond those of both databases, so that no row of either is taken for another.
    long long next_number(const std::string& table)
    {
        const auto [known, is_new] = last_numbers_.try_emplace(table, 0);
        if (is_new)
            for (auto* db : {&team_, &copy_})
                known->second = std::max(known->second,
                    database::query_value(db->db(),
                        fmt::format("SELECT coalesce(max({}), 0) FROM {}",
                            database::quoted(db->info(table).id_column), database::quoted(table)))
                        .get<long long>());
        return ++known->second;
    }

    // Writing

    Json renamed(const std::string& table, const Json& row)
    {
        return renames_.applied_to(team_.info(table), table, row);
    }

    // Some columns of the changed row, which say what they mean beside the others only.
    Json renamed(const RowChange& change, const Json& columns)
    {
        Json whole = change.row;
        whole.update(columns);
        whole = renamed(change.table, whole);
        auto part = Json::object();
        for (const auto& [column, value] : columns.items())
            part[column] = whole[column];
        return part;
    }

    void write(const RowChange& change)
    {
        try {
            write_row(change);
        } catch (const SQLite::Exception& error) {
            if (!is_misfit(error))
                throw;
            throw Misfit(owners_.thing_of(change), error.what());
        }
    }

    void check_references()
    {
        if (!has_open_references(team_.db()))
            return;
        for (const Json& fault : database::query(team_.db(), "PRAGMA foreign_key_check")) {
            const auto table = text_at(fault, "table");
            const Json child = team_.find(table, {{"rowid", get(fault, "rowid")}});
            for (const auto& change : writes_) {
                const bool is_child = change.table == table && change.kind != Kind::remove
                    && team_.key_of(table, renamed(table, change.row)) == team_.key_of(table, child);
                const bool was_parent = change.table == text_at(fault, "parent")
                    && change.kind == Kind::remove && std::ranges::any_of(change.key, [&](const Json& key) {
                           return std::ranges::any_of(team_.info(table).parents, [&](const auto& link) {
                               return as_text(get(child, link.first)) == as_text(key);
                           });
                       });
                if (is_child || was_parent)
                    throw Misfit(owners_.thing_of(change), "FOREIGN KEY constraint failed");
            }
        }
    }

    void write_row(const RowChange& change)
    {
        if (change.kind == Kind::remove)
            team_.remove(change.table, change.key);
        else if (change.kind == Kind::update)
            team_.write(change.table, change.key, renamed(change, change.after));
        else if (const auto row = renamed(change.table, change.after); may_insert(change, row)) {
            if (change.table == "document_links") // it belongs to two documents, and each may have brought it
                for (const auto& columns : team_.info(change.table).unique_keys)
                    team_.remove(change.table, part_of(row, columns));
            team_.insert(change.table, row);
        }
    }

    // One of the two documents may have been deleted there.
    void end_links_to_nothing()
    {
        const auto is_gone = [&](const Place& place, const Json& here, const Json& there) {
            const auto former = record_at(place, here);
            return former && !main_row(rows_of(copy_, *former)).is_null()
                && main_row(rows_of(team_, record_at(place, there).value())).is_null();
        };
        for (const auto& change : writes_) {
            if (change.table != "document_links" || change.kind == Kind::remove)
                continue;
            const auto row = renamed(change.table, change.row);
            for (const auto& place : places())
                if (place.table == change.table && place.role == Place::Role::part
                    && is_gone(place, change.row, row))
                    team_.write(change.table,
                        part_of(
                            row, {"source_doc_type", "source_doc_id", "target_doc_type", "target_doc_id"}),
                        {{"is_active", 0}});
        }
    }

    // Each side has cancelled one invoice, and could not know of the other.
    void note_second_cancellations()
    {
        const auto is_new = [&](const Json& document) {
            return is_issued(document)
                && !is_issued(basis_.find("snapshots", part_of(document, {"doc_type", "doc_id"})));
        };
        for (const auto& change : writes_) {
            if (change.kind == Kind::remove || text_at(change.row, "variant") != "CANCELLATION_INVOICE"
                || !is_new(change.row))
                continue;
            const auto ours = renamed(change.table, change.row);
            const auto all = team_.find_all("snapshots", part_of(ours, {"variant", "preceding_number"}));
            if (std::ranges::any_of(all,
                    [&](const Json& other) { return other["doc_id"] != ours["doc_id"] && is_new(other); }))
                result_.notes.push_back(name_of(change.table, ours) + ": "
                    + sales::cancelled_twice_text(text_at(ours, "preceding_number")));
        }
    }

    // A payment covers no more than it brought. Others may have linked it meanwhile.
    bool may_insert(const RowChange& change, const Json& row)
    {
        if (change.table != "bank_tx_links")
            return true;
        const finance::PaymentLink link{get(row, "bank_transaction_id").get<long long>(),
            text_at(row, "target_type"), text_at(row, "target_id"), number_at(row, "mapped_amount")};
        const auto problem = finance::find_link_problem(team_.db(), link);
        if (problem.empty())
            return true;
        result_.notes.push_back(fmt::format("{}: Die Zuordnung zu {} ist nicht übernommen. {}",
            payment_name(change.row), target_name(change.row), problem));
        refused_links_.push_back(row);
        return false;
    }

    // Both sides have linked one payment to one document: the link that is there stays.
    void note_other_sum(const Json& link, const Json& theirs)
    {
        const auto sum = [](const Json& row) { return format_money(number_at(row, "mapped_amount")); };
        if (sum(link) == sum(theirs))
            return;
        result_.notes.push_back(
            fmt::format("{}: Zu {} sind hier {}, in der Firma {} zugeordnet. Es bleibt bei {}.",
                payment_name(link), target_name(link), sum(link), sum(theirs), sum(theirs)));
        refused_links_.push_back(renamed("bank_tx_links", link));
    }

    // As they are called here: there they may not be stored yet, or no longer.
    std::string payment_name(const Json& link)
    {
        return name_of(
            "bank_transactions", copy_.find("bank_transactions", {{"id", get(link, "bank_transaction_id")}}));
    }
    std::string target_name(const Json& link)
    {
        const auto id = text_at(link, "target_id");
        const auto receipt = copy_.find("incoming_documents", {{"id", id}});
        return receipt.is_null() ? id : name_of("incoming_documents", receipt);
    }

    // The trail says that they were made here.
    void add_traces_of_refused_links()
    {
        for (const Json& link : refused_links_) {
            database::AuditEvent event;
            event.action = "payment_link_removed";
            event.entity = "payment_link";
            event.entity_id = text_at(link, "bank_transaction_id");
            event.os_user = platform::user_name();
            event.details = {{"target_type", get(link, "target_type")}, {"target_id", get(link, "target_id")},
                {"amount", number_at(link, "mapped_amount")}, {"link_id", get(link, "id")}};
            database::append_audit_event(team_.db(), event);
        }
    }

    void add_traces()
    {
        std::map<std::string, Conflict*> held;
        for (auto& conflict : result_.conflicts)
            held.emplace(conflict.thing.id, &conflict);
        for (const auto& change : changes_) {
            if (!is_trace(change.table) || change.kind != Kind::insert)
                continue;
            if (const auto waits = held.find(text_at(change.after, "entity_id")); waits != held.end()) {
                waits->second->changes.push_back(change);
                continue;
            }
            auto row = renamed(change.table, change.after);
            row.erase(team_.info(change.table).id_column);
            team_.insert(change.table, row);
        }
    }

    TableRows team_;
    TableRows copy_;
    TableRows basis_;
    const std::vector<RowChange>& changes_;
    const MergeTerms& terms_;
    Owners owners_;
    std::vector<RowChange> writes_;
    std::map<Record, std::string> numbers_there_;
    Renames renames_{[this](const Record& row) { return number_there(row); }};
    std::map<std::string, long long> last_numbers_;
    std::vector<Json> refused_links_;
    MergeResult result_;
};

}

MergeResult merge_changes(SQLite::Database& team, const std::vector<RowChange>& changes,
    SQLite::Database& copy, SQLite::Database& basis, const MergeTerms& terms)
{
    auto stricter = terms;
    for (;;) {
        team.exec("SAVEPOINT merge");
        try {
            auto result = Merger(team, changes, copy, basis, stricter).run();
            team.exec("RELEASE merge");
            return result;
        } catch (const Misfit& misfit) {
            // One record must not keep all others from coming home: the user decides about it.
            LOG.error("{} {} does not fit: {}", misfit.thing.kind, misfit.thing.id, misfit.what());
            team.exec("ROLLBACK TO merge; RELEASE merge");
            if (!stricter.undecided.insert(misfit.thing).second)
                throw;
        }
    }
}

}
