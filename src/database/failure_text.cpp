/*
 * Turns an exception or a refused folder into one German sentence for the user. describe_failure
 * sorts by exception type first, then asks is_full_disk, and only then goes by SQLite's result
 * code, because several codes can be the mere consequence of a full disk. The active context
 * decides whether the text speaks of the team database and whether the drive may be asked for its
 * free space.
 */
#include "database/failure_text.h"

#include "database/write_permit.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/system_error.h"

#include <SQLiteCpp/Exception.h>
#include <sqlite3.h>
#include <system_error>

namespace orvedo::database {

namespace {

constexpr const char* NO_SPACE = "Auf dem Laufwerk der Datenbank ist kein Platz mehr.";

// A database beside which no file can be made looks like one that is out of reach. A share is not asked: it
// might not answer.
bool local_disk_is_full()
{
    const auto context = get_active_context();
    const auto path = context.db_path.empty() ? get_db_path() : context.db_path;
    return !context.shared_mode && has_no_room(path.parent_path());
}

}

bool is_full_disk(const std::exception& error)
{
    const auto* sqlite = dynamic_cast<const SQLite::Exception*>(&error);
    const auto* system = dynamic_cast<const std::system_error*>(&error);
    const int code = sqlite ? sqlite->getErrorCode() : SQLITE_OK;
    // These three codes have several causes, so they count as a full disk only if the local drive
    // confirms it. SQLITE_FULL needs no such look.
    const bool may_be = code == SQLITE_CANTOPEN || code == SQLITE_IOERR || code == SQLITE_READONLY;
    return code == SQLITE_FULL || (may_be && local_disk_is_full())
        || (system && system->code() == std::errc::no_space_on_device);
}

std::string describe_failure(const std::exception& error)
{
    if (dynamic_cast<const std::system_error*>(&error))
        return describe_error(error);
    // Must come before the switch, which would call a file that cannot be opened on a full disk
    // out of reach.
    if (is_full_disk(error))
        return NO_SPACE;
    const auto* of_sqlite = dynamic_cast<const SQLite::Exception*>(&error);
    // An exception that is not from SQLite counts as SQLITE_OK, matches no case and keeps its own
    // text.
    switch (of_sqlite ? of_sqlite->getErrorCode() : SQLITE_OK) {
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
        return "Ein anderer Arbeitsplatz speichert gerade. Bitte versuchen Sie es gleich noch einmal.";
    case SQLITE_CANTOPEN:
    case SQLITE_IOERR:
        return get_active_context().shared_mode
            ? "Die Team-Datenbank ist nicht erreichbar. Bitte prüfen Sie die Verbindung."
            : "Die Datenbank ist nicht erreichbar. Bitte prüfen Sie die Verbindung.";
    case SQLITE_READONLY:
    case SQLITE_PERM:
        return "Ihnen fehlt das Recht, im Ordner der Datenbank zu schreiben.";
    case SQLITE_CONSTRAINT:
        return is_permit_refusal(*of_sqlite)
            ? "Sie haben das Schreibrecht nicht mehr. Bitte fordern Sie es erneut an."
            : error.what();
    case SQLITE_NOTADB:
    case SQLITE_CORRUPT:
        return "Die Datenbank ist beschädigt. Bitte stellen Sie eine Datensicherung wieder her.";
    default:
        return error.what();
    }
}

std::string describe_refused_file(const std::filesystem::path& path)
{
    const auto folder = path.parent_path();
    std::error_code error;
    if (!std::filesystem::is_directory(folder, error))
        return "Der Ordner " + from_path(folder) + " ist nicht erreichbar. Ist das Laufwerk verbunden?";
    // If the free space cannot be determined, the answer is the one about missing rights.
    const auto space = std::filesystem::space(folder, error);
    return !error && space.available == 0
        ? "Auf dem Laufwerk von " + from_path(folder) + " ist kein Platz mehr."
        : "Ihnen fehlt das Recht, im Ordner " + from_path(folder) + " zu schreiben.";
}

}
