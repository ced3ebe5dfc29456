/*
 * Checks databases for damage and content, and picks the backup most worth restoring. File names
 * supply the time and tell which backups were made before a restore. list_backups orders the
 * candidates, was_replaced moves discarded states to the end, and holds_data and find_damage then
 * test them until one passes. SQLite errors become results here instead of reaching the caller.
 */
#include "database/backups.h"

#include "database/audit.h"
#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"

#include <algorithm>
#include <fmt/format.h>
#include <functional>

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

const Logger LOG("db_backups");

constexpr std::string_view PREFIX = "orvedo_backup_";
constexpr std::string_view BEFORE_RESTORE = "_pre_restore";

// "20261231_183000" from the name: the file itself has the time of the database it was made from.
std::string stamp_of(const fs::path& backup)
{
    // Eight digits, an underscore and six digits. "orvedo_backup_20261231_183000_pre_restore"
    // gives "20261231_183000". Length and underscore are checked, the digits are not.
    constexpr size_t LENGTH = 15;
    const auto name = from_path(backup.stem());
    const auto stamp = name.starts_with(PREFIX) ? name.substr(PREFIX.size(), LENGTH) : std::string();
    return stamp.size() == LENGTH && stamp[8] == '_' ? stamp : std::string();
}

// The restore was refused: the present database has all that happened until then. Bank statements and
// reminders leave no trace in trail and journal, so a state that the trail names as replaced may have more.
bool is_contained(const fs::path& backup)
{
    try {
        auto then = open_connection(backup, Access::read);
        auto now = open_connection(get_db_path(), Access::read);
        // Compares the whole last row, not just its key: after a restore the numbering goes on
        // from an older state, so the same id can belong to a different event. An empty table
        // proves nothing and counts as not contained.
        const auto has_last = [&](const char* table, const char* key) {
            const auto last
                = query_row(then, fmt::format("SELECT * FROM {} ORDER BY {} DESC LIMIT 1", table, key));
            return !last.is_null()
                && query_row(now, fmt::format("SELECT * FROM {} WHERE {} = ?", table, key), {get(last, key)})
                == last;
        };
        const auto replaced = query_value(now,
            "SELECT 1 FROM audit_events WHERE action = ? AND details_json ->> '$.replaced_state' = ?",
            {RESTORE_EVENT, from_path(backup.filename())});
        return replaced.is_null() && has_last("audit_events", "id") && has_last("change_journal", "seq");
    } catch (const SQLite::Exception&) {
        // When either database can't be read, the backup is treated as not contained.
        return false;
    }
}

}

// A file that can't be opened or is locked also gives a text, so a result that isn't empty doesn't
// always mean damage.
std::string find_damage(const fs::path& path)
{
    try {
        auto db = open_connection(path, Access::read);
        const auto answer = as_text(query_value(db, "PRAGMA integrity_check"));
        return answer == "ok" ? std::string() : answer;
    } catch (const SQLite::Exception& error) {
        return error.what();
    }
}

bool is_unreadable(const fs::path& path)
{
    try {
        auto db = open_connection(path, Access::read);
        // Reading the schema makes SQLite look at the content. Errors such as a locked or missing
        // file give false.
        query_value(db, "SELECT count(*) FROM sqlite_master");
        return false;
    } catch (const SQLite::Exception& error) {
        return is_damage(error);
    }
}

std::vector<fs::path> list_backups()
{
    const auto now = file_stamp();
    std::vector<std::pair<std::string, fs::path>> found;
    std::error_code error;
    // With the error code, a missing folder gives an empty list instead of an exception.
    for (const auto& entry : fs::directory_iterator(get_db_backup_dir(), error)) {
        const auto stamp = stamp_of(entry.path());
        // Stamps have a fixed width with the year first, so comparing text compares times:
        // "20270101_000000" is left out while it is still "20261231_183000". A .db file of another
        // name has an empty stamp, passes, and is sorted last.
        if (entry.path().extension() == ".db" && entry.is_regular_file(error) && stamp <= now)
            found.emplace_back(stamp, entry.path());
    }
    std::ranges::sort(found, std::greater());
    std::vector<fs::path> backups;
    for (auto& [stamp, path] : found)
        backups.push_back(std::move(path));
    return backups;
}

// The stable partition keeps the newest first within both groups, so a replaced state is still
// found when no other backup will do.
fs::path find_good_backup()
{
    auto backups = list_backups();
    // What a restore has replaced, the user did not want any more.
    std::ranges::stable_partition(backups, std::not_fn(was_replaced));
    // The quick look for content comes first and spares empty databases the full check.
    const auto found = std::ranges::find_if(
        backups, [](const auto& backup) { return holds_data(backup) && find_damage(backup).empty(); });
    return found == backups.end() ? fs::path() : *found;
}

bool was_replaced(const fs::path& backup)
{
    // The name is tested first, so ordinary backups are answered without opening a database.
    return from_path(backup.stem()).ends_with(BEFORE_RESTORE) && !is_contained(backup);
}

std::string backup_time(const fs::path& backup)
{
    const auto stamp = stamp_of(backup);
    return stamp.empty() ? std::string()
                         : fmt::format("{}.{}.{} {}:{}", stamp.substr(6, 2), stamp.substr(4, 2),
                             stamp.substr(0, 4), stamp.substr(9, 2), stamp.substr(11, 2));
}

bool holds_data(const fs::path& database)
{
    try {
        auto db = open_connection(database, Access::read);
        return std::ranges::any_of(
            std::initializer_list<const char*>{"snapshots", "offers", "order_confirmations", "customers"},
            [&](const char* table) {
                // A missing table must be skipped, since querying it would throw and make the
                // whole database count as empty.
                return table_exists(db, table)
                    && !query_value(db, std::string("SELECT 1 FROM ") + table + " LIMIT 1").is_null();
            });
    } catch (const SQLite::Exception& error) {
        LOG.warning("{} nicht gelesen: {}", from_path(database), error.what());
        return false;
    }
}

}
