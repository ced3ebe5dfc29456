/*
 * Finds out what lies at the path of a team's database, prepares what is there, or builds a new
 * one under a second name and swaps it in. NewTeamDatabase is used in a fixed order: construct it,
 * fill it by create_empty or copy_local, then call take_place; if it is destroyed before that, the
 * unfinished database is deleted with it. The place is checked at construction and again just
 * before the swap, because copying can take long. Refusals are thrown as TeamDatabaseError with a
 * text for the user.
 */
#include "upkeep/team_database.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "sales/store/document_copies.h"
#include "sales/store/lost_database.h"
#include "sales/store/sales_repository.h"
#include "shared_db/writer_lock.h"
#include "team_checkout/state/checkout_lock.h"

namespace orvedo::upkeep {

namespace fs = std::filesystem;

namespace {

// Compares files and not spellings, so links and relative paths are recognised. A path that is
// missing or cannot be reached counts as another file; no file system error leaves this check.
bool is_same_file(const fs::path& a, const fs::path& b)
{
    std::error_code error;
    return fs::equivalent(a, b, error) && !error;
}

// A holder whose lock is stale does not count, so a writer that died cannot block the place for
// good.
void refuse_busy(const fs::path& path)
{
    const shared_db::SharedDbLockManager lock(path);
    const auto holder = lock.read_lock_info();
    if (!holder.empty() && !lock.is_stale(holder))
        throw TeamDatabaseError("In dieser Datenbank schreibt gerade " + shared_db::holder_name(holder)
            + ". Bitte warten Sie, bis das Schreibrecht freigegeben ist.");
}

// Whoever works on a copy of it would find no way home.
void refuse_used(const fs::path& path)
{
    refuse_local(path);
    refuse_busy(path);
    const auto settings = read_shared_db_settings_raw();
    if (flag_at(settings, "enabled") && is_same_file(path, expand_path(trimmed_at(settings, "db_path"))))
        throw TeamDatabaseError(
            "Mit dieser Datenbank arbeitet der PC gerade. Bitte wählen Sie einen anderen Ort.");
    // Unlike for the writer lock, is_stale is not asked here: an entry refuses the place for as
    // long as it stands.
    const auto checkout = team_checkout::TeamCheckoutLockManager(path).read_lock_info();
    if (!checkout.empty())
        throw TeamDatabaseError("Den Checkout dieser Datenbank hat gerade " + shared_db::holder_name(checkout)
            + ". Bitte warten Sie, bis er freigegeben ist.");
}

// SQLite's names beside a database: the write-ahead log, its shared memory index and the rollback
// journal. A log or journal left beside a different database of the same name could be applied to
// it.
constexpr const char* SIDE_FILES[] = {"", "-wal", "-shm", "-journal"};

struct KeptFile {
    fs::path place;
    fs::path kept;
};

// With the files that belong to it; the new database must not meet them.
void keep_aside(const fs::path& path, std::vector<KeptFile>& files)
{
    // The ending goes before the suffix: team.db-wal becomes team.db.former_X-wal, with X for the
    // stamp. SQLite looks for a log under the database's whole name plus -wal, so the kept
    // database still finds its own.
    const auto ending = ".former_" + file_stamp();
    for (const char* side : SIDE_FILES) {
        auto file = path;
        file += side;
        auto kept = path;
        kept += ending;
        kept += side;
        if (fs::exists(file)) {
            platform::rename_path(file, kept);
            // Noted only once the rename has worked, so if a later one throws, the list holds just
            // what has to be moved back.
            files.push_back({file, kept});
        }
    }
}

// A team's database that was restored on this PC has brought its accounts along, and perhaps nobody knows the
// administrator's password any more. The new team begins with a first one. No account gets the number of a
// former one, by which the audit trail names people.
void remove_accounts(const fs::path& path)
{
    // Both tables are emptied in one transaction, or neither. DELETE leaves sqlite_sequence alone,
    // where SQLite remembers the highest number of an AUTOINCREMENT table; dropping and creating
    // the table anew would start again at 1.
    auto db = database::open_connection(path, database::Access::write);
    SQLite::Transaction transaction(db);
    for (const char* table : {"user_sessions", "users"})
        database::execute(db, std::string("DELETE FROM ") + table);
    transaction.commit();
}

}

TeamDatabaseState look_at_team_database(const fs::path& path)
{
    std::error_code error;
    // A missing file is reported as missing only if its folder can be seen. Without the folder, as
    // with a network drive that is not connected, the answer is unreachable, and
    // prepare_team_database creates nothing.
    if (!fs::exists(path, error))
        return error || !fs::is_directory(path.parent_path(), error) ? TeamDatabaseState::unreachable
                                                                     : TeamDatabaseState::missing;
    try {
        auto db = database::open_connection(path, database::Access::read, std::chrono::seconds(5));
        if (!database::table_exists(db, "snapshots") || !database::table_exists(db, "offers"))
            return TeamDatabaseState::foreign;
        if (!database::table_exists(db, "users"))
            return TeamDatabaseState::not_prepared;
        return database::get_db_instance_id(path).empty() ? TeamDatabaseState::not_prepared
                                                          : TeamDatabaseState::prepared;
    } catch (const SQLite::Exception& problem) {
        // SQLite reports a file of another format as damage, hence foreign. Other failures may
        // pass, so they count as unreachable.
        return database::is_damage(problem) ? TeamDatabaseState::foreign : TeamDatabaseState::unreachable;
    }
}

std::string describe(TeamDatabaseState state)
{
    switch (state) {
    case TeamDatabaseState::prepared:
        return {};
    case TeamDatabaseState::not_prepared:
        return "Die Datenbank ist noch nicht für ein Team vorbereitet.";
    case TeamDatabaseState::missing:
        return "An dieser Stelle liegt keine Datenbank.";
    case TeamDatabaseState::foreign:
        return "Die Datei ist keine Datenbank von Orvedo.";
    case TeamDatabaseState::unreachable:
        return "Die Datenbank antwortet nicht. Bitte prüfen Sie die Verbindung und versuchen Sie es erneut.";
    }
    return {};
}

void refuse_local(const fs::path& path)
{
    if (is_same_file(get_db_path(), path))
        throw TeamDatabaseError("Das ist die lokale Datenbank selbst. Bitte wählen Sie einen anderen Ort.");
}

// The state decides the way: missing leads to creation, not prepared to the check for a writer,
// and a prepared one goes straight to its id. Foreign and unreachable end with the text from
// describe before anything is written.
std::string prepare_team_database(const fs::path& path)
{
    refuse_local(path);
    const auto state = look_at_team_database(path);
    if (state == TeamDatabaseState::foreign || state == TeamDatabaseState::unreachable)
        throw TeamDatabaseError(describe(state));
    if (state == TeamDatabaseState::missing)
        database::create_shared_database(path);
    else if (state == TeamDatabaseState::not_prepared)
        refuse_busy(path);
    return database::ensure_db_instance_id(path, database::Journal::shared);
}

// path_ is initialised from place_, so place_ must stay declared first. For team.db the work
// happens in team.db.new in the same folder, which lets take_place rename instead of copy. If
// refuse_used throws, nothing has been deleted yet.
NewTeamDatabase::NewTeamDatabase(fs::path place) : place_(std::move(place)), path_(place_)
{
    if (fs::exists(place_))
        refuse_used(place_);
    path_ += ".new";
    remove(); // a former attempt may have been killed
}

NewTeamDatabase::~NewTeamDatabase()
{
    remove();
}

// Also runs in the destructor, so it must not throw; files that do not exist are no problem. After
// take_place has succeeded, the database no longer has this name and survives.
void NewTeamDatabase::remove() const
{
    std::error_code ignored;
    for (const char* side : SIDE_FILES)
        fs::remove(fs::path(path_) += side, ignored);
}

void NewTeamDatabase::create_empty()
{
    database::create_shared_database(path_);
}

MoveReport NewTeamDatabase::copy_local(
    const std::function<bool(const std::string& step, double share_done)>& go_on)
{
    // Turns a no into an exception, so none of the later steps runs.
    const auto begin = [&](const char* step) {
        if (!go_on(step, 0))
            throw TeamDatabaseError("Der Umzug wurde abgebrochen.");
    };
    const auto source = get_db_path();
    if (!fs::exists(source))
        throw TeamDatabaseError("Keine lokale Datenbank zum Kopieren gefunden.");
    begin("Die Datenbank wird kopiert …");
    database::copy_database(source, path_);
    // The copy may have an older schema; the following steps write to its tables and need the
    // present one.
    database::ensure_schema(path_, database::Journal::shared);
    // A backup was restored, and the user has put off what becomes of the invoices that it lacks.
    if (const sales::SalesRepository local({.read_only = true}); !sales::belongs_to_copies(local))
        sales::note_left_out(path_, sales::find_newer_copies(local));
    remove_accounts(path_);
    MoveReport result;
    // The files go to the final folder at once, not beside the .new database. They therefore
    // outlive a failed attempt, and the next one can skip them.
    const auto folder = place_.parent_path();
    begin("Die Anhänge werden kopiert …");
    result.attachments = team_checkout::migrate_external_attachments(source, path_, folder);
    constexpr const char* FILES = "Die PDF- und XML-Dateien werden kopiert …";
    result.artifacts = sales::migrate_db_linked_artifacts_to_shared_root(source, path_,
        get_data_dir() / "artifacts", folder / "artifacts",
        [&](size_t done, size_t all) { return go_on(FILES, double(done) / double(all)); });
    // Asks once more after the last file: a no during the copying must end as an error and not as
    // a finished report.
    begin(FILES);
    return result;
}

std::string NewTeamDatabase::take_place()
{
    if (fs::exists(place_))
        refuse_used(place_); // somebody may have opened it meanwhile
    std::vector<KeptFile> former;
    // Two renames cannot happen as one. If the second fails, or keep_aside stops halfway, the
    // former files get their names back and the first error goes on to the caller; failures while
    // moving back are ignored so that they do not replace it.
    try {
        keep_aside(place_, former);
        platform::rename_path(path_, place_);
    } catch (...) {
        std::error_code ignored;
        for (const auto& file : former)
            platform::rename_path(file.kept, file.place, ignored);
        throw;
    }
    return database::get_db_instance_id(place_);
}

}
