/*
 * Decides whether a database file needs the schema upgrade and, if so, runs it in one transaction.
 * A file that this process has finished before is only opened, given its journal mode and compared
 * with the remembered schema counter and instance id. On a difference, or when that look fails,
 * ensure_schema() opens the file, sets an old version table aside, upgrades, writes the version
 * and remembers the new state after the commit. Creating a shared database and asking for an id
 * that must exist go through the same path. A mutex guards the map of remembered files.
 */
#include "database/schema_gate.h"

#include "database/connection.h"
#include "database/failure_text.h"
#include "database/schema_upgrade.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <mutex>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

const Logger LOG("schema_gate");

constexpr std::chrono::seconds LOCK_WAIT{5};

// What a checked file looked like. SQLite counts its schema changes; the id tells another file that has
// taken the place of the first.
struct Checked {
    Json schema_changes;
    Json instance_id;

    bool operator==(const Checked&) const = default;
};

std::mutex checked_mutex;
std::map<std::filesystem::path, Checked> checked_files;

Checked look_at(SQLite::Database& db)
{
    return {query_value(db, "PRAGMA schema_version"), read_instance_id(db)};
}

void set_journal(SQLite::Database& db, Journal journal)
{
    const std::string wanted = journal == Journal::local ? "wal" : "delete";
    try {
        if (query_value(db, "PRAGMA journal_mode=" + wanted) == wanted)
            return;
    } catch (const SQLite::Exception& error) {
        if (!is_busy(error))
            throw;
    }
    LOG.warning("The journal mode stays as it is while others use the database; the next start changes it");
}

bool is_unchanged(const std::filesystem::path& path, Journal journal)
{
    Checked known;
    {
        const std::lock_guard lock(checked_mutex);
        const auto found = checked_files.find(path);
        if (found == checked_files.end())
            return false;
        // Copied, so that the lock is free again before the file is opened, which may have to wait
        // for other users.
        known = found->second;
    }
    try {
        auto db = open_connection(path, Access::write, LOCK_WAIT);
        set_journal(db, journal);
        return look_at(db) == known;
    } catch (const SQLite::Exception&) {
        return false; // removed or replaced by something else: the full run says what is wrong
    }
}

bool has_legacy_version_table(SQLite::Database& db)
{
    return table_exists(db, "schema_version") && !column_exists(db, "schema_version", "id");
}

void back_up_before_migration(const std::filesystem::path& path, SchemaEnsureResult& result)
{
    // The stamp is appended to the whole name: data.db becomes data.db.bak_schema_version_ and the
    // stamp. A failed copy gives a warning and does not stop the upgrade.
    auto backup = path;
    backup += ".bak_schema_version_" + file_stamp();
    try {
        copy_database(path, backup);
        result.warnings.push_back("db_backup_created:" + from_path(backup));
    } catch (const std::exception& error) {
        result.warnings.push_back(std::string("db_backup_failed:") + error.what());
    }
}

// The old table was a history of versions; the new one, made with the others, holds the current version.
void set_legacy_version_table_aside(SQLite::Database& db, SchemaEnsureResult& result)
{
    const auto aside = "schema_version_legacy_" + file_stamp();
    // Has to come before upgrade_schema(), which creates the new table only when its name is free.
    db.exec("ALTER TABLE schema_version RENAME TO " + aside);
    result.warnings.push_back("schema_version_migrated_from:" + aside);
}

// A newer program may have raised it.
void write_version(SQLite::Database& db, const std::string& version)
{
    // The cast compares numbers, not text: a stored 10 stays when the target is 9, while a stored
    // 1 gives way to 2.
    execute(db,
        "INSERT INTO schema_version (id, version, updated_at) VALUES (1, ?, datetime('now'))"
        " ON CONFLICT (id) DO UPDATE SET updated_at = excluded.updated_at, version = iif("
        "CAST(version AS REAL) > CAST(excluded.version AS REAL), version, excluded.version)",
        {version});
}

SQLite::Database open_or_create(const std::filesystem::path& path, Journal journal)
{
    if (journal == Journal::shared)
        return open_connection(path, Access::write, LOCK_WAIT);
    if (path.has_parent_path())
        std::filesystem::create_directories(path.parent_path());
    // The timeout is a count of milliseconds: 5 s divided by 1 ms gives 5000.
    SQLite::Database db(from_path(path), SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE,
        static_cast<int>(LOCK_WAIT / std::chrono::milliseconds(1)));
    db.exec("PRAGMA foreign_keys=ON");
    return db;
}

}

SchemaEnsureResult ensure_schema(
    const std::filesystem::path& db_path, Journal journal, const std::string& target_schema_version)
{
    const auto path = expand_path(from_path(db_path));
    SchemaEnsureResult result;
    result.schema_version_written = true;
    if (is_unchanged(path, journal))
        return result;

    auto db = open_or_create(path, journal);
    // Stands before the transaction, since SQLite cannot switch to or from write-ahead logging
    // inside one.
    set_journal(db, journal);
    if (has_legacy_version_table(db))
        back_up_before_migration(path, result);

    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    // Asked again under the write lock: another process may have moved the old table since the
    // backup.
    if (has_legacy_version_table(db))
        set_legacy_version_table_aside(db, result);
    upgrade_schema(db, result);
    write_version(db, target_schema_version);
    transaction.commit();

    const std::lock_guard lock(checked_mutex);
    // Read after the commit, so that the remembered counter includes the changes just made.
    checked_files[path] = look_at(db);
    return result;
}

void disarm_database(const std::filesystem::path& copy)
{
    auto db = open_connection(copy, Access::write, LOCK_WAIT);
    // When a view is refused halfway, the triggers dropped before it come back with the rollback.
    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    remove_triggers_and_views(db);
    transaction.commit();
}

void create_shared_database(const std::filesystem::path& db_path)
{
    const auto path = expand_path(from_path(db_path));
    std::filesystem::create_directories(path.parent_path());
    switch (platform::create_exclusive(path, "")) {
    case platform::Created::yes:
        break;
    case platform::Created::exists:
        throw std::system_error(std::make_error_code(std::errc::file_exists), from_path(path));
    case platform::Created::failed:
        throw std::runtime_error(describe_refused_file(path));
    }
    try {
        ensure_schema(path, Journal::shared);
    } catch (...) {
        // The next attempt would take it for something else's file.
        std::error_code ignored;
        // The overload with an error code does not throw, so the caller gets the first error and
        // not one from the removal.
        std::filesystem::remove(path, ignored);
        throw;
    }
}

std::string get_db_instance_id(const std::filesystem::path& path)
{
    if (path.empty())
        return {};
    auto db = open_connection(path, Access::read, LOCK_WAIT);
    const auto id = read_instance_id(db);
    return id.is_string() ? id.get<std::string>() : std::string();
}

std::string ensure_db_instance_id(const std::filesystem::path& path, Journal journal)
{
    if (path.empty())
        return {};
    ensure_schema(path, journal);
    return get_db_instance_id(path);
}

}
