/*
 * Opens one SQLite file and reads and writes the key-value tables that concern the file as a
 * whole. The constructor decides once whether the file is a database, whether it counts as shared
 * and whether its schema is to be brought up to date. After that conn picks read, write or shared
 * write access from those decisions for each operation, while conn_readonly_fast asks for read
 * access whatever they are. Between calls only the path, the options, the sharing decision and the
 * reason for being switched off are kept.
 */
#include "database/store.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "database/store_sql.h"
#include "database/write_permit.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::database {

namespace {

// A working copy of a team database belongs to one workstation, whatever mode it is opened in.
bool is_checkout_working_copy(const std::filesystem::path& path)
{
    if (to_lower(trimmed(from_path(path.filename()))) != "working.db")
        return false;
    bool in_checkout = false;
    for (const auto& part : expand_path(from_path(path))) {
        const auto name = to_lower(trimmed(from_path(part)));
        // This folder name overrules team_checkout wherever it stands in the path, so the loop
        // must not stop at the first team_checkout.
        if (name == "blocked_runtime")
            return false;
        in_checkout = in_checkout || name == "team_checkout";
    }
    return in_checkout;
}

// One that cannot be read at the moment may be: each operation tells.
bool is_other_file(const std::filesystem::path& path)
{
    const auto header = read_header(path);
    return header && !header->starts_with("SQLite format 3");
}

// Waits at least half a second: 0.1 becomes 500 ms, 30.0 becomes 30000 ms, and zero or a negative
// number gives 500 ms too.
std::chrono::milliseconds lock_wait(double timeout_sec)
{
    return std::chrono::milliseconds(static_cast<long long>(std::max(0.5, timeout_sec) * 1000));
}

}

// The initialisers depend on the order of the members in the class: db_path_ and options_ must be
// filled before effective_shared_mode_ reads them. A working copy opened read-only keeps the
// shared mode it was given.
SQLiteStore::SQLiteStore(std::filesystem::path db_path, StoreOptions options)
    : db_path_(std::move(db_path)), options_(std::move(options)),
      effective_shared_mode_(
          options_.shared_mode && (options_.read_only || !is_checkout_working_copy(db_path_)))
{
    if (options_.snapshots_dir.empty())
        options_.snapshots_dir = db_path_.parent_path() / "snapshots";
    // Comes before anything is created, so that a foreign file gets neither folders nor a schema.
    // A path where nothing exists yet passes.
    if (std::filesystem::exists(db_path_) && is_other_file(db_path_)) {
        disabled_reason_ = "Not a SQLite database file: " + from_path(db_path_);
        return;
    }
    if (options_.read_only)
        return;
    std::error_code ignored;
    std::filesystem::create_directories(options_.snapshots_dir, ignored);
    if (!effective_shared_mode_) // in the place of a share that is gone it would keep it from coming back
        std::filesystem::create_directories(db_path_.parent_path());
    ensure_schema(db_path_, effective_shared_mode_ ? Journal::shared : Journal::local);
}

SQLite::Database SQLiteStore::conn(double timeout_sec) const
{
    if (!disabled_reason_.empty())
        throw StoreDisabled("SQLite backend disabled: " + disabled_reason_);
    const auto access = read_only() ? Access::read
        : effective_shared_mode_    ? Access::write_shared
                                    : Access::write;
    try {
        auto db = open_connection(db_path_, access, lock_wait(timeout_sec));
        if (access == Access::write_shared)
            require_write_permit(db);
        return db;
    } catch (const SQLite::Exception& error) {
        // Only local write access falls back to reading. A busy file is reported as busy, and a
        // shared store that cannot write says so instead of turning into a reader.
        if (access != Access::write || is_busy(error))
            throw;
        return open_connection(db_path_, Access::read, lock_wait(timeout_sec)); // the disk may have filled
    }
}

// Zero stands for the default of 2 seconds; other values go through lock_wait and so wait 500 ms
// or more.
SQLite::Database SQLiteStore::conn_readonly_fast(double timeout_sec) const
{
    return open_connection(db_path_, Access::read, lock_wait(timeout_sec == 0 ? 2.0 : timeout_sec));
}

std::optional<std::string> SQLiteStore::get_meta(const std::string& key) const
{
    auto db = conn();
    const auto value = query_value(db, "SELECT value FROM app_meta WHERE key = ?", {key});
    return value.is_null() ? std::nullopt : std::optional(as_text(value));
}

void SQLiteStore::set_meta(const std::string& key, const std::string& value)
{
    auto db = conn();
    execute(db,
        "INSERT INTO app_meta (key, value) VALUES (?, ?)"
        " ON CONFLICT(key) DO UPDATE SET value = excluded.value",
        {key, value});
}

std::string SQLiteStore::get_setting(const std::string& key, const std::string& fallback) const
{
    auto db = conn();
    if (!table_exists(db, "settings"))
        return fallback;
    const auto row = query_row(db, "SELECT value FROM settings WHERE key = ?", {key});
    // Only a missing row gives the fallback; a row that holds an empty text is an answer.
    return row.is_null() ? fallback : text_at(row, "value");
}

void SQLiteStore::set_setting(const std::string& key, const std::string& value)
{
    set_settings({{key, value}});
}

void SQLiteStore::set_settings(const std::map<std::string, std::string>& values)
{
    auto db = conn();
    // IMMEDIATE takes the write lock before the first row, so waiting for another writer happens
    // here and not halfway through. If a statement throws, the transaction rolls back when it goes
    // out of scope.
    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    for (const auto& [key, value] : values)
        execute(db,
            "INSERT INTO settings (key, value) VALUES (?, ?)"
            " ON CONFLICT(key) DO UPDATE SET value = excluded.value",
            {key, value});
    transaction.commit();
}

}
