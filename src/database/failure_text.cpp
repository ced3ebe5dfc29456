#include "database/failure_text.h"

#include "database/write_permit.h"
#include "foundation/safe_path.h"

#include <SQLiteCpp/Exception.h>
#include <filesystem>
#include <sqlite3.h>
#include <system_error>

namespace orvedo::database {

bool is_full_disk(const std::exception& error)
{
    const auto* sqlite = dynamic_cast<const SQLite::Exception*>(&error);
    const auto* system = dynamic_cast<const std::system_error*>(&error);
    return (sqlite && sqlite->getErrorCode() == SQLITE_FULL)
        || (system && system->code() == std::errc::no_space_on_device);
}

namespace {

// What it is about: mostly a path. The system's own words, in its language, go.
std::string subject_of(const std::system_error& error)
{
    if (const auto* of_file = dynamic_cast<const std::filesystem::filesystem_error*>(&error);
        of_file && !of_file->path1().empty())
        return from_path(of_file->path1());
    const std::string text = error.what();
    return text.substr(0, text.rfind(": " + error.code().message()));
}

std::string describe_system_failure(const std::system_error& error)
{
    static const std::pair<std::errc, const char*> TEXTS[] = {
        {std::errc::filename_too_long, "Der Name der Datei ist zu lang. Bitte wählen Sie einen kürzeren."},
        {std::errc::permission_denied, "Ihnen fehlt das Recht, hier zu lesen oder zu schreiben."},
        {std::errc::operation_not_permitted, "Ihnen fehlt das Recht, hier zu lesen oder zu schreiben."},
        {std::errc::read_only_file_system,
            "Hier kann nur gelesen werden. Bitte wählen Sie einen anderen Ordner."},
        {std::errc::no_such_file_or_directory,
            "Die Datei oder ihr Ordner fehlt. Ist das Laufwerk verbunden?"},
        {std::errc::not_a_directory, "Die Datei oder ihr Ordner fehlt. Ist das Laufwerk verbunden?"},
        {std::errc::no_space_on_device, "Auf dem Laufwerk ist kein Platz mehr."},
        {std::errc::device_or_resource_busy,
            "Ein anderes Programm benutzt die Datei. Bitte schließen Sie sie dort."},
    };
    for (const auto& [code, text] : TEXTS)
        if (error.code() == code)
            return text + ("\n" + subject_of(error));
    return "Lesen oder Schreiben ist fehlgeschlagen.\n" + subject_of(error);
}

}

std::string describe_failure(const std::exception& error)
{
    if (const auto* of_system = dynamic_cast<const std::system_error*>(&error))
        return describe_system_failure(*of_system);
    const auto* of_sqlite = dynamic_cast<const SQLite::Exception*>(&error);
    switch (of_sqlite ? of_sqlite->getErrorCode() : SQLITE_OK) {
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
        return "Ein anderer Arbeitsplatz speichert gerade. Bitte versuchen Sie es gleich noch einmal.";
    case SQLITE_FULL:
        return "Auf dem Laufwerk der Datenbank ist kein Platz mehr.";
    case SQLITE_CANTOPEN:
    case SQLITE_IOERR:
        return "Die Datenbank ist nicht erreichbar. Bitte prüfen Sie die Verbindung.";
    case SQLITE_READONLY:
    case SQLITE_PERM:
        return "Ihnen fehlt das Recht, im Ordner der Datenbank zu schreiben.";
    case SQLITE_CONSTRAINT:
        return is_permit_refusal(*of_sqlite)
            ? "Sie haben das Schreibrecht nicht mehr. Bitte fordern Sie es erneut an."
            : error.what();
    case SQLITE_NOTADB:
    case SQLITE_CORRUPT:
        return "Die Datenbank ist beschädigt.";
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
    const auto space = std::filesystem::space(folder, error);
    return !error && space.available == 0
        ? "Auf dem Laufwerk von " + from_path(folder) + " ist kein Platz mehr."
        : "Ihnen fehlt das Recht, im Ordner " + from_path(folder) + " zu schreiben.";
}

}
