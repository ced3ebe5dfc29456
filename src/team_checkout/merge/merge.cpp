#include "team_checkout/merge/merge.h"

#include "database/audit.h"
#include "finance/bank/payment_link.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "sales/document/lifecycle.h"
#include "sales/document/same_contents.h"
#include "team_checkout/merge/renames.h"
#include "team_checkout/merge/rules.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace orvedo::team_checkout {

namespace {

using Kind = RowChange::Kind;

// Rows of these are only ever added, and numbered where they arrive.
constexpr std::string_view TRACES[] = {"audit_events", "change_journal"};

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

bool has_null(const Json& record)
{
    return std::ranges::any_of(record, [](const Json& value) { return value.is_null(); });
}

void keep_in_audit_trail(SQLite::Database& db, const std::string& name, const Json& replaced)
{
    database::AuditEvent event;
    event.action = "team_checkout_version_replaced";
    event.entity = "team_checkout";
    event.entity_id = name;
    event.os_user = platform::user_name();
    event.details = replaced;
    database::append_audit_event(db, event);
}

// A stored row that is the same thing, and the key by which it is found.
struct Match {
    Json key;
    Json row;

    explicit operator bool() const { return !row.is_null(); }
};

Match find_match(TableRows& db, std::string_view table, const Json& row)
{
    for (const auto& columns : db.info(table).unique_keys)
        if (auto key = part_of(row, columns); !has_null(key))
            if (auto stored = db.find(table, key); !stored.is_null())
                return {std::move(key), std::move(stored)};
    return {};
}

// Our row in the place of a stored one, which keeps its number.
RowChange in_place_of(const Match& match, const TableInfo& info, std::string_view table, const Json& row)
{
    RowChange change{std::string(table), Kind::update, match.key, match.row, row, row};
    change.after.erase(info.id_column);
    for (const auto& [column, value] : match.key.items())
        change.after.erase(column);
    return change;
}

class Merger {
public:
    Merger(SQLite::Database& team, const std::vector<RowChange>& changes, SQLite::Database& copy,
        SQLite::Database& basis)
        : team_(team), copy_(copy), basis_(basis), changes_(changes)
    {
    }

    MergeResult run()
    {
        team_.db().exec("PRAGMA defer_foreign_keys=ON"); // a parent may follow its children
        note_deleted();
        std::map<Record, std::vector<RowChange>> records;
        for (const auto& change : changes_)
            if (const auto record = owner_of(change))
                records[*record].push_back(change);
            else if (!contains(TRACES, change.table))
                join({change}, name_of(change.table, change.row));
        for (const auto& [record, changes] : records)
            settle(record, changes);
        for (const Kind kind : {Kind::remove, Kind::update, Kind::insert})
            for (const auto& change : writes_)
                if (change.kind == kind)
                    write(change);
        end_links_to_nothing();
        add_traces();
        add_traces_of_refused_links();
        for (auto& change : result_.held_back) {
            change.after = renamed(change.table, change.after);
            change.row = renamed(change.table, change.row);
        }
        return std::move(result_);
    }

private:
    // Records

    void note_deleted()
    {
        for (const auto& change : changes_)
            if (is_main_table(change.table)
                && (change.kind == Kind::remove || flag_at(change.after, "deleted")))
                if (const auto record = record_of(basis_, change.table, change.row))
                    deleted_.insert(*record);
    }

    std::optional<Record> owner_of(const RowChange& change)
    {
        if (const auto source = source_of(change.table, change.row); source && deleted_.contains(*source))
            return source;
        auto record = record_of(change.kind == Kind::remove ? basis_ : copy_, change.table, change.row);
        // Companies have running numbers: two new ones of one number are two.
        if (record && record->kind == COMPANY && rows_of(basis_, *record).empty())
            record.reset();
        return record;
    }

    void settle(const Record& record, const std::vector<RowChange>& changes)
    {
        const auto before = rows_of(basis_, record);
        const auto here = rows_of(copy_, record);
        const auto there = rows_of(team_, record);
        const auto state_here = compare_records(before, here);
        const auto state_there = compare_records(before, there);
        const auto* rule = std::ranges::find_if(
            RULES, [&](const Rule& each) { return each.there == state_there && each.here == state_here; });
        // Two versions may say the same; and what is no document is joined anyway.
        const bool is_one = rule != std::end(RULES) && rule->fate == Fate::beside
            && sales::same_contents(document_in(main_row(here)), document_in(main_row(there)));
        const auto name = name_of(main_row(here).is_null() ? there : here);
        if (rule == std::end(RULES) || is_one) {
            join(changes, name);
            if (state_here == State::deleted && record.kind == RECEIPT)
                remove_all(there);
            return;
        }
        if (rule->fate == Fate::ours)
            take_ours(name, changes, before, here, there);
        if (rule->fate == Fate::beside)
            return put_beside(record, here, name, *rule);
        if (*rule->note)
            result_.notes.push_back(name + rule->note);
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
            if (change.kind == Kind::remove)
                writes_.push_back(change);
        // What deleting it has left there
        for (const auto& [table, row] : there)
            if (table == "deleted_suppliers")
                remove_all({{table, row}});
        for (const auto& [table, row] : here) {
            const auto& info = team_.info(table);
            const Json id = info.id_column.empty() ? Json() : part_of(row, {info.id_column});
            const bool is_known = !id.is_null() && std::ranges::any_of(before, [&](const RecordRow& known) {
                return known.table == table && part_of(known.row, {info.id_column}) == id;
            });
            if (const auto match
                = is_known ? Match{id, team_.find(table, id)} : find_match(team_, table, renamed(table, row)))
                writes_.push_back(in_place_of(match, info, table, row));
            else
                add(table, row);
        }
    }

    void put_beside(
        const Record& record, const std::vector<RecordRow>& rows, const std::string& name, const Rule& rule)
    {
        const auto number = free_number(record);
        renames_.add(record, number);
        for (const auto& [table, row] : rows) {
            const auto& info = team_.info(table);
            const bool is_shared = !basis_.find(table, team_.key_of(table, row)).is_null();
            // Money that came for the other one stays there, and so do the files of a common version.
            if (is_shared
                && (table == "artifacts" || table == "bank_tx_links" || table.starts_with("dunning_")))
                continue;
            Json own = row;
            if (is_shared && (table == "document_links" || table == "document_attachments"))
                own[info.primary_key[0]] = random_uuid();
            add(table, own);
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
    void join(const std::vector<RowChange>& changes, const std::string& name)
    {
        const auto writes = writes_.size();
        const bool clash = std::ranges::any_of(changes, [&](const RowChange& change) {
            return !(change.kind == Kind::remove  ? join_removed(change)
                    : change.kind == Kind::update ? join_changed(change)
                                                  : join_new(change));
        });
        if (!clash)
            return;
        writes_.resize(writes);
        result_.conflicts.push_back(name + ": in der Firma und hier geändert");
        result_.held_back.insert(result_.held_back.end(), changes.begin(), changes.end());
    }

    // These are false when the user must decide.

    bool join_removed(const RowChange& change)
    {
        const auto theirs = team_.find(change.table, change.key);
        if (theirs.is_null())
            return true;
        writes_.push_back(change);
        return !says_other(change.table, change.before, theirs);
    }

    bool join_changed(const RowChange& change)
    {
        const auto theirs = team_.find(change.table, change.key);
        if (theirs.is_null()) // gone, or a new version of it is there
            return join_new({change.table, Kind::insert, change.key, {}, change.row, change.row});
        auto ours = change;
        for (const auto& [column, value] : change.after.items()) {
            const Json& there = get(theirs, column);
            if (is_incidental(change.table, column) || there == get(change.before, column) || there == value)
                continue;
            if (counts(change.table, column))
                ours.after[column] = std::max(there, value);
            else
                return join_document(change, theirs);
        }
        writes_.push_back(std::move(ours));
        return true;
    }

    // Two versions that say the same differ in their status: the later one is right.
    bool join_document(const RowChange& change, const Json& theirs)
    {
        const Json document = document_in(change.row);
        if (document.is_null() || !sales::same_contents(document, document_in(theirs)))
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
        if (!match)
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
        if (contains(IMPORTED, table) || table == "bank_tx_links"
            || !says_other_than_number(table, row, match.row))
            return true;
        if (table == "artifacts" && is_issued_version(text_at(row, "snapshot_id")))
            return true; // the first file stays: it may have been sent
        auto ours = in_place_of(match, info, table, change.after);
        for (const auto& [column, value] : match.row.items())
            if (counts(table, column) && ours.after.contains(column))
                ours.after[column] = std::max(value, ours.after[column]);
        writes_.push_back(ours);
        return table == "artifacts" || table == "document_links" || table == "dunning_cases";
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

    bool is_issued_version(const std::string& snapshot_id)
    {
        for (const char* table : {"snapshots", "offers", "order_confirmations"})
            if (is_issued(team_.find(table, {{"snapshot_id", snapshot_id}})))
                return true;
        return false;
    }

    // People know customers by their number: two of one number are two.
    bool add_party(const Record& record, const RowChange& change)
    {
        const auto number = free_number(record);
        renames_.add(record, number);
        result_.notes.push_back(
            name_of(change.table, change.after) + fmt::format(fmt::runtime(SECOND_PARTY), number));
        return add(change.table, change.after);
    }

    bool add(const std::string& table, const Json& row)
    {
        const auto& info = team_.info(table);
        if (!info.id_column.empty())
            if (const Json& id = get(row, info.id_column);
                !team_.find(table, {{info.id_column, id}}).is_null())
                renames_.add({table, as_text(id)}, std::to_string(next_number(table)));
        writes_.push_back({table, Kind::insert, {}, {}, row, row});
        return true;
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

    void write(const RowChange& change)
    {
        if (change.kind == Kind::remove)
            team_.remove(change.table, change.key);
        else if (change.kind == Kind::update)
            team_.write(change.table, change.key, renamed(change.table, change.after));
        else if (const auto row = renamed(change.table, change.after); may_insert(change.table, row)) {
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

    // A payment covers no more than it brought. Others may have linked it meanwhile.
    bool may_insert(const std::string& table, const Json& row)
    {
        if (table != "bank_tx_links")
            return true;
        const finance::PaymentLink link{get(row, "bank_transaction_id").get<long long>(),
            text_at(row, "target_type"), text_at(row, "target_id"), number_at(row, "mapped_amount")};
        const auto problem = finance::find_link_problem(team_.db(), link);
        if (problem.empty())
            return true;
        const auto receipt = team_.find("incoming_documents", {{"id", link.target_id}});
        result_.notes.push_back(fmt::format("{}: Die Zuordnung zu {} ist nicht übernommen. {}",
            name_of("bank_transactions", team_.find("bank_transactions", {{"id", link.transaction_id}})),
            receipt.is_null() ? link.target_id : name_of("incoming_documents", receipt), problem));
        refused_links_.push_back(row);
        return false;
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
        std::set<std::string> held;
        for (const auto& change : result_.held_back)
            if (const auto record = record_of(copy_, change.table, change.row))
                held.insert(record->id);
        for (const auto& change : changes_) {
            if (!contains(TRACES, change.table) || change.kind != Kind::insert)
                continue;
            if (held.contains(text_at(change.after, "entity_id"))) {
                result_.held_back.push_back(change);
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
    std::set<Record> deleted_; // here
    std::vector<RowChange> writes_;
    Renames renames_;
    std::map<std::string, long long> last_numbers_;
    std::vector<Json> refused_links_;
    MergeResult result_;
};

}

MergeResult merge_changes(SQLite::Database& team, const std::vector<RowChange>& changes,
    SQLite::Database& copy, SQLite::Database& basis)
{
    return Merger(team, changes, copy, basis).run();
}

void put_back(SQLite::Database& fresh_copy, const std::vector<RowChange>& held_back)
{
    TableRows db(fresh_copy);
    for (const auto& change : held_back) {
        const auto& info = db.info(change.table);
        if (change.kind == Kind::remove) {
            db.remove(change.table, change.key);
            continue;
        }
        Match match = change.kind == Kind::update ? Match{change.key, db.find(change.table, change.key)}
                                                  : find_match(db, change.table, change.after);
        if (match) {
            keep_in_audit_trail(fresh_copy, name_of(change.table, match.row), match.row);
            db.write(change.table, match.key, in_place_of(match, info, change.table, change.after).after);
            continue;
        }
        Json row = change.kind == Kind::update ? change.row : change.after;
        if (!db.find(change.table, db.key_of(change.table, row)).is_null())
            row.erase(info.id_column);
        db.insert(change.table, row);
    }
}

}
