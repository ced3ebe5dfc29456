#include "team_checkout/merge/merge.h"

#include "database/audit.h"
#include "database/rows.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "platform/identity.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

// Rows of these are only ever added, and numbered where they arrive.
constexpr std::string_view SEQUENCES[] = {"audit_events", "change_journal"};

// Their unique keys come from the bank's statement: a row of the same key is the same row.
constexpr std::string_view IMPORTED[] = {"bank_import_runs", "bank_transactions"};

// People know these by their number: two records of one number are two records.
constexpr std::string_view NUMBERED[]
    = {"customers", "vendors", "snapshots", "invoices", "offers", "order_confirmations"};

template <size_t COUNT>
bool contains(const std::string_view (&tables)[COUNT], std::string_view table)
{
    return std::ranges::find(tables, table) != std::end(tables);
}

struct Noun {
    std::string_view table;
    const char* noun;
    std::initializer_list<std::string_view> names;
};

const Noun NOUNS[] = {
    {"customers", "Kunde", {"customer_number", "name"}},
    {"suppliers", "Firmenprofil", {"name"}},
    {"vendors", "Lieferant", {"vendor_number", "name"}},
    {"snapshots", "Dokument", {"doc_id"}},
    {"invoices", "Rechnung", {"invoice_number", "invoice_id"}},
    {"offers", "Angebot", {"offer_id"}},
    {"order_confirmations", "Auftragsbestätigung", {"oc_id"}},
    {"bank_transactions", "Bankbuchung", {"counterparty_name", "purpose"}},
    {"incoming_documents", "Eingangsbeleg", {"invoice_number", "source_filename"}},
    {"settings", "Einstellung", {"key"}},
};

std::string describe(const std::string& table, const Json& row)
{
    for (const auto& [name, noun, columns] : NOUNS)
        if (name == table)
            return std::string(noun) + " " + first_text(row, columns);
    return "Datensatz in " + table;
}

struct TableInfo {
    std::string id_column; // of tables that number their rows
    std::vector<std::vector<std::string>> unique_keys;
    std::map<std::string, std::string> parents; // the table whose number a column holds
};

TableInfo read_table_info(SQLite::Database& db, const std::string& table)
{
    TableInfo info;
    const auto key = database::query(db, "SELECT name, type FROM pragma_table_info(?) WHERE pk > 0", {table});
    if (key.size() == 1 && to_upper(text_at(key[0], "type")) == "INTEGER")
        info.id_column = text_at(key[0], "name");
    for (const Json& index : database::query(
             db, "SELECT name FROM pragma_index_list(?) WHERE \"unique\" = 1 AND partial = 0", {table})) {
        std::vector<std::string> columns;
        for (const Json& column :
            database::query(db, "SELECT name FROM pragma_index_info(?)", {index["name"]}))
            columns.push_back(text_at(column, "name"));
        if (std::ranges::find(columns, "") == columns.end())
            info.unique_keys.push_back(std::move(columns));
    }
    for (const Json& link :
        database::query(db, "SELECT \"table\", \"from\" FROM pragma_foreign_key_list(?)", {table}))
        info.parents[text_at(link, "from")] = text_at(link, "table");
    return info;
}

Json part_of(const Json& row, const std::vector<std::string>& columns)
{
    Json part = Json::object();
    for (const auto& column : columns)
        part[column] = get(row, column);
    return part;
}

bool has_null(const Json& record)
{
    return std::ranges::any_of(record, [](const Json& value) { return value.is_null(); });
}

class Merger {
public:
    Merger(SQLite::Database& team, const std::vector<RowChange>& changes, OnConflict on_conflict)
        : team_(team), changes_(changes), on_conflict_(on_conflict)
    {
    }

    MergeResult run()
    {
        // Removed rows make room for new ones of the same name; a parent may follow its children.
        team_.exec("PRAGMA defer_foreign_keys=ON");
        each(RowChange::Kind::remove, &Merger::remove);
        each(RowChange::Kind::update, &Merger::update);
        each(RowChange::Kind::insert, &Merger::insert);
        return std::move(result_);
    }

private:
    void each(RowChange::Kind kind, void (Merger::*apply)(const RowChange&))
    {
        for (const auto& change : changes_)
            if (change.kind == kind)
                (this->*apply)(change);
    }

    void remove(const RowChange& change)
    {
        const auto theirs = find(change.table, change.key);
        if (theirs.is_null())
            return;
        if (differs(change.table, change.before, theirs)) {
            if (on_conflict_ == OnConflict::keep_ours && is_issued(change.table, theirs))
                return;
            if (!may_overwrite(change.table, theirs, "dort inzwischen geändert, hier gelöscht"))
                return;
        }
        remove_row(change.table, change.key);
    }

    void update(const RowChange& change)
    {
        const auto theirs = find(change.table, change.key);
        if (theirs.is_null())
            return refuse(change.table, change.key, "dort inzwischen gelöscht, hier geändert");
        bool clash = false;
        for (const auto& [column, value] : change.after.items()) {
            const Json& there = get(theirs, column);
            clash = clash
                || (!is_incidental(change.table, column) && there != get(change.before, column)
                    && there != value);
        }
        if (clash && !may_overwrite(change.table, theirs, "dort und hier geändert"))
            return;
        write_columns(change.table, change.key, with_new_parents(change.table, change.after));
    }

    void insert(const RowChange& change)
    {
        const auto& table = change.table;
        const auto& info = info_of(table);
        auto row = with_new_parents(table, change.after);
        if (contains(SEQUENCES, table)) {
            row.erase(info.id_column);
            insert_row(table, row);
            return;
        }
        for (const auto& columns : info.unique_keys) {
            const auto key = part_of(row, columns);
            const auto theirs = has_null(key) ? Json() : find(table, key);
            if (theirs.is_null())
                continue;
            if (contains(IMPORTED, table) || !differs(table, row, theirs, info.id_column))
                return note_number(info, table, change, get(theirs, info.id_column));
            const bool new_version = is_new_version(table, key);
            if (contains(NUMBERED, table) && !new_version)
                return refuse(table, row, "dort inzwischen unter derselben Nummer angelegt");
            if (!may_overwrite(table, theirs, "dort und hier geändert"))
                return;
            if (!new_version) {
                row.erase(info.id_column);
                write_columns(table, key, row);
                return note_number(info, table, change, get(theirs, info.id_column));
            }
            remove_row(table, key);
        }
        if (info.id_column.empty()) {
            insert_row(table, row);
            return;
        }
        const bool taken = !find(table, {{info.id_column, get(row, info.id_column)}}).is_null();
        if (taken)
            row.erase(info.id_column);
        insert_row(table, row);
        note_number(info, table, change, team_.getLastInsertRowid());
    }

    // Rows that were numbered anew, for those that refer to them.

    void note_number(
        const TableInfo& info, const std::string& table, const RowChange& change, const Json& number)
    {
        const Json& ours = get(change.after, info.id_column);
        if (info.id_column.empty() || ours == number)
            return;
        numbers_[table][ours] = number;
        result_.renumbered = true;
    }

    Json with_new_parents(const std::string& table, Json row)
    {
        for (const auto& [column, parent] : info_of(table).parents) {
            const auto numbers = numbers_.find(parent);
            if (numbers == numbers_.end() || is_missing(row, column))
                continue;
            if (const auto number = numbers->second.find(row[column]); number != numbers->second.end())
                row[column] = number->second;
        }
        return row;
    }

    // Conflicts

    bool differs(
        const std::string& table, const Json& ours, const Json& theirs, std::string_view except = {}) const
    {
        return std::ranges::any_of(ours.items(), [&](const auto& column) {
            return column.key() != except && !is_incidental(table, column.key())
                && column.value() != get(theirs, column.key());
        });
    }

    // A document gets a new row with each version: the old one is among the removed.
    bool is_new_version(const std::string& table, const Json& key) const
    {
        return std::ranges::any_of(changes_, [&](const RowChange& change) {
            return change.table == table && change.kind == RowChange::Kind::remove
                && std::ranges::all_of(key.items(),
                    [&](const auto& column) { return get(change.before, column.key()) == column.value(); });
        });
    }

    static bool is_issued(const std::string& table, const Json& row)
    {
        const auto status = to_upper(trimmed_at(row, "status"));
        return table == "snapshots" && !status.empty() && status != "DRAFT";
    }

    bool may_overwrite(const std::string& table, const Json& theirs, const char* reason)
    {
        if (on_conflict_ == OnConflict::refuse || is_issued(table, theirs)) {
            result_.conflicts.push_back(describe(table, theirs) + ": " + reason);
            result_.can_be_forced = result_.can_be_forced && !is_issued(table, theirs);
            return false;
        }
        database::AuditEvent event;
        event.action = "team_checkout_version_replaced";
        event.entity = table;
        event.entity_id = describe(table, theirs);
        event.os_user = platform::user_name();
        event.details = theirs;
        database::append_audit_event(team_, event);
        return true;
    }

    void refuse(const std::string& table, const Json& row, const char* reason)
    {
        result_.conflicts.push_back(describe(table, row) + ": " + reason);
        result_.can_be_forced = false;
    }

    // Statements

    const TableInfo& info_of(const std::string& table)
    {
        const auto found = tables_.find(table);
        return found != tables_.end() ? found->second
                                      : tables_.emplace(table, read_table_info(team_, table)).first->second;
    }

    struct Clause {
        std::string text;
        database::Values values;
    };

    static Clause clause(const Json& record, const char* comparison, const char* separator)
    {
        Clause result;
        for (const auto& [column, value] : record.items()) {
            result.text += (result.text.empty() ? "" : separator) + database::quoted(column) + comparison;
            result.values.push_back(value);
        }
        return result;
    }

    Json find(const std::string& table, const Json& key)
    {
        const auto where = clause(key, " IS ?", " AND ");
        SQLite::Statement rows(
            team_, fmt::format("SELECT * FROM {} WHERE {}", database::quoted(table), where.text));
        database::bind_values(rows, where.values);
        return rows.executeStep() ? exact_row(rows) : Json();
    }

    void remove_row(const std::string& table, const Json& key)
    {
        const auto where = clause(key, " IS ?", " AND ");
        database::execute(
            team_, fmt::format("DELETE FROM {} WHERE {}", database::quoted(table), where.text), where.values);
    }

    void write_columns(const std::string& table, const Json& key, const Json& columns)
    {
        auto set = clause(columns, " = ?", ", ");
        const auto where = clause(key, " IS ?", " AND ");
        set.values.insert(set.values.end(), where.values.begin(), where.values.end());
        database::execute(team_,
            fmt::format("UPDATE {} SET {} WHERE {}", database::quoted(table), set.text, where.text),
            set.values);
    }

    void insert_row(const std::string& table, const Json& row)
    {
        const auto columns = clause(row, "", ", ");
        const auto marks = join(std::vector<std::string>(row.size(), "?"), ", ");
        database::execute(team_,
            fmt::format("INSERT INTO {} ({}) VALUES ({})", database::quoted(table), columns.text, marks),
            columns.values);
    }

    SQLite::Database& team_;
    const std::vector<RowChange>& changes_;
    const OnConflict on_conflict_;
    std::map<std::string, TableInfo> tables_;
    std::map<std::string, std::map<Json, Json>> numbers_;
    MergeResult result_;
};

}

MergeResult merge_changes(
    SQLite::Database& team, const std::vector<RowChange>& changes, OnConflict on_conflict)
{
    return Merger(team, changes, on_conflict).run();
}

}
