/*
 * Reports on the local SQLite database, backs it up and replaces it with another file. A restore
 * first backs up the present database, then checks the source and prepares a copy of it, and only
 * then exchanges the two. When another connection holds the database, the prepared copy is queued
 * for the next start. Because the work before the exchange is done on copies, a failure there
 * leaves the database as it was. Expected failures come back in the result as text for the user.
 */
#include "database/upkeep/admin.h"

#include "database/backups.h"
#include "database/connection.h"
#include "database/failure_text.h"
#include "database/schema_gate.h"
#include "database/upkeep/bootstrap.h"
#include "database/upkeep/queued_restore.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

const Logger LOG("db_admin_service");

// The length is spelled out because the header ends in a zero byte, at which a string_view made
// from the bare literal would stop.
constexpr std::string_view SQLITE_HEADER("SQLite format 3\0", 16);
constexpr std::chrono::seconds LOCK_WAIT{2};
constexpr const char* CORE_TABLES[] = {"offers", "order_confirmations", "snapshots"};

DbAdminResult failure(std::string error)
{
    return {.error = std::move(error)};
}

std::string text_of(const std::exception& error)
{
    return is_full_disk(error)
        ? "Auf dem Datenträger ist kein Platz mehr. Bitte schaffen Sie Platz und versuchen Sie es erneut."
        : error.what();
}

// "WARN" means the check ran and found something; "ERROR" means SQLite could not even run it.
std::string health_of(SQLite::Database& db)
{
    try {
        return to_lower(as_text(query_value(db, "PRAGMA integrity_check"))) == "ok" ? "OK" : "WARN";
    } catch (const SQLite::Exception&) {
        return "ERROR";
    }
}

// Looks for both columns first, as selecting from a missing table or column would throw. An empty
// answer means unknown, and get_db_status shows it as "n/a".
std::string schema_version_of(SQLite::Database& db)
{
    const bool known
        = column_exists(db, "schema_version", "id") && column_exists(db, "schema_version", "version");
    return known ? as_text(query_value(db, "SELECT version FROM schema_version WHERE id = 1"))
                 : std::string();
}

std::string time_of_last_migration()
{
    const auto marker = get_data_dir() / "migrations" / LEGACY_MIGRATION_MARKER;
    const auto content = read_json_file(marker);
    return content.ok() ? text_at(content.value, "ts", "done") : "n/a";
}

// Only a file with none of the core tables is refused. One that has just "offers" passes with a
// warning naming the other two. Integrity problems are warnings here too; whether damage stops a
// restore is decided in restore_db.
DbAdminResult check_content(const fs::path& path)
{
    auto db = open_connection(path, Access::read);
    DbAdminResult result{.ok = true};
    const auto health = health_of(db);
    if (health != "OK")
        result.warnings.push_back("Integrity: " + health);
    std::vector<std::string> missing;
    for (const char* table : CORE_TABLES)
        if (!table_exists(db, table))
            missing.push_back(table);
    if (missing.size() == std::size(CORE_TABLES))
        return failure("Schema unvollständig (keine Kern-Tabellen gefunden).");
    if (!missing.empty())
        result.warnings.push_back("Fehlende Tabellen: " + join(missing, ", "));
    return result;
}

// A copy beside the database, brought up to date: what takes the database's place has passed every step
// that could fail.
class PreparedCopy {
public:
    // Once the delegated constructor has finished, the object counts as constructed, so its
    // destructor runs even if this body throws.
    explicit PreparedCopy(const fs::path& source) : PreparedCopy() // so that a failure leaves no file
    {
        // Damage is kept as a finding for restore_db to judge, while other errors leave the
        // constructor. The schema is brought up to date only on a copy without damage;
        // ensure_schema can still come upon some, and the catch records that as well.
        try {
            copy_disarmed(source);
            damage_ = find_damage(path_);
            if (damage_.empty())
                ensure_schema(path_);
        } catch (const SQLite::Exception& error) {
            if (!is_damage(error))
                throw;
            damage_ = error.what();
        }
    }
    ~PreparedCopy()
    {
        // SQLite may have put its side files next to the copy, so they go with it. Errors are
        // ignored because a destructor must not throw and some of these files need not exist.
        std::error_code ignored;
        for (const char* ending : {"", "-wal", "-shm", "-journal"}) {
            auto file = path_;
            fs::remove(file += ending, ignored);
        }
    }
    PreparedCopy(const PreparedCopy&) = delete;
    PreparedCopy& operator=(const PreparedCopy&) = delete;

    const fs::path& path() const { return path_; }
    const std::string& damage() const { return damage_; }

private:
    PreparedCopy() : path_(get_db_path())
    {
        // The random part keeps the copies of two attempts apart.
        path_.replace_extension(".restore-" + random_uuid().substr(0, 8));
    }

    // Never without: a damaged copy may be accepted.
    void copy_disarmed(const fs::path& source) const
    {
        // Damage that stops the copying itself leaves nothing that could be accepted. It is thrown
        // on as a plain runtime_error, which the constructor's handler for SQLite errors does not
        // catch and so cannot record as acceptable damage.
        try {
            copy_database(source, path_);
            disarm_database(path_);
        } catch (const SQLite::Exception& error) {
            if (!is_damage(error))
                throw;
            throw std::runtime_error(
                std::string("Die Datei ist beschädigt und lässt sich nicht übernehmen: ") + error.what());
        }
    }

    fs::path path_;
    std::string damage_;
};

// A damaged copy gets this far only when the caller has accepted the damage, so the queued order
// carries that fact along.
void restore_at_next_start(const PreparedCopy& copy, const fs::path& source, DbAdminResult& result)
{
    result.staged_path = queue_restore({copy.path(), source, !copy.damage().empty()});
    result.restart_required = true;
}

// The name is the prefix, the time stamp and, if there is a label, an underscore with the label
// made fit for a file name. A missing database is a failure here; restore_db tells that case apart
// itself.
DbAdminResult copy_to_backups(const std::string& label, const fs::path& folder)
{
    const auto db_path = get_db_path();
    if (!fs::exists(db_path))
        return failure("DB nicht gefunden: " + from_path(db_path));
    try {
        const auto ending = label.empty() ? std::string() : "_" + safe_segment(label);
        const auto name = "orvedo_backup_" + file_stamp() + ending + ".db";
        const auto target = (folder.empty() ? get_db_backup_dir() : folder) / to_path(name);
        back_up_database(db_path, target);
        return {.ok = true, .backup_path = target};
    } catch (const std::exception& error) {
        return failure(text_of(error));
    }
}

// Others may hold the database for a moment: a list that is being read.
bool is_free(const fs::path& db_path)
{
    // Each try waits up to a second for the lock, so a database that stays held costs about three
    // seconds before the restore is queued.
    for (int attempts = 3; attempts > 0; --attempts)
        if (check_db_lock(db_path).ok)
            return true;
    return false;
}

}

DbStatus get_db_status()
{
    DbStatus status;
    status.db_path = get_db_path();
    status.exists = fs::exists(status.db_path);
    status.last_migration = time_of_last_migration();
    // Without a file the defaults stand, among them the health "MISSING".
    if (!status.exists)
        return status;
    try {
        auto db = open_connection(status.db_path, Access::write, LOCK_WAIT);
        const auto version = schema_version_of(db);
        status.schema_version = version.empty() ? "n/a" : version;
        status.health = health_of(db);
    } catch (const std::exception& error) {
        status.health = "ERROR";
        status.errors.push_back(text_of(error));
    }
    return status;
}

DbAdminResult create_backup(const std::string& label, const fs::path& folder)
{
    auto result = copy_to_backups(label, folder);
    // Damage does not turn the result into a failure: the backup is kept and the finding becomes a
    // warning.
    if (result.ok)
        if (const auto damage = find_damage(result.backup_path); !damage.empty())
            result.warnings.push_back(damage);
    return result;
}

DbAdminResult validate_db_file(const fs::path& path)
{
    if (!fs::exists(path))
        return failure("Datei nicht gefunden: " + from_path(path));
    if (!fs::is_regular_file(path))
        return failure("Kein Datei-Pfad: " + from_path(path));
    // The header is compared before SQLite opens the file, so that a file of another kind gets a
    // message of its own.
    const auto header = read_header(path);
    if (!header)
        return failure("Header-Check fehlgeschlagen: nicht lesbar");
    if (!header->starts_with(SQLITE_HEADER))
        return failure("Datei ist keine SQLite-Datenbank.");
    try {
        return check_content(path);
    } catch (const std::exception& error) {
        return failure(std::string("DB-Prüfung fehlgeschlagen: ") + error.what());
    }
}

// Takes the exclusive lock and gives it back with an empty transaction, so nothing is changed. A
// missing file counts as free, since nobody can be holding it.
DbAdminResult check_db_lock(const fs::path& db_path)
{
    const auto path = db_path.empty() ? get_db_path() : db_path;
    if (!fs::exists(path))
        return {.ok = true};
    try {
        auto db = open_connection(path, Access::write, std::chrono::seconds(1));
        db.exec("BEGIN EXCLUSIVE");
        db.exec("COMMIT");
    } catch (const SQLite::Exception& error) {
        if (!is_damage(error)) // a damaged database is the one that needs replacing
            return failure(error.what());
    }
    return {.ok = true};
}

DbAdminResult restore_db(const fs::path& source, DamagedCopy damaged)
{
    if (!fs::exists(source))
        return failure("Quelle nicht gefunden: " + from_path(source));
    const auto db_path = get_db_path();
    // A failed backup stops the restore only if there is a database to lose; on a machine without
    // one, the failure is expected.
    const auto backup = copy_to_backups("pre_restore", {});
    if (!backup.ok && fs::exists(db_path))
        return failure("Die vorhandene Datenbank konnte nicht gesichert werden: " + backup.error);

    // The result of the check becomes the result of the restore and brings its warnings. The
    // backup path is added before any return, so the caller learns of the backup even when the
    // source is refused.
    auto result = validate_db_file(source);
    result.backup_path = backup.backup_path;
    if (!result.ok)
        return result;
    try {
        const PreparedCopy copy(source);
        if (!copy.damage().empty() && damaged == DamagedCopy::refuse) {
            result.ok = false;
            result.error = "Die Datei ist beschädigt und wurde nicht übernommen: " + copy.damage();
            // Acceptance is offered only when the present database is missing or damaged itself; a
            // sound one is not to be given up for a damaged copy.
            result.damage_may_be_accepted = !fs::exists(db_path) || !find_damage(db_path).empty();
            return result;
        }
        if (!is_free(db_path)) {
            restore_at_next_start(copy, source, result);
            return result;
        }
        try {
            // Noted before the exchange, so that the record exists even if the exchange breaks
            // off.
            note_restore(copy.path(), source, backup.backup_path);
            replace_local_database(copy.path());
            result.restored_to = db_path;
        } catch (const SQLite::Exception& error) {
            // Someone may have taken the database since is_free looked. The copy is still good, so
            // it is queued like one that found the database held from the outset.
            if (!is_busy(error))
                throw;
            restore_at_next_start(copy, source, result);
        }
    } catch (const std::exception& error) {
        LOG.warning("Restore failed: {}", error.what());
        // The check of the source had set this to true.
        result.ok = false;
        result.error = text_of(error);
    }
    return result;
}

}
