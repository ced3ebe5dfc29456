/*
 * Unpacks packages from outside under limits, turns failures into error codes with German
 * messages, and supplies the JSON, label and logging helpers for pack work. The code links the
 * parts: code_of derives it from the unzip status, PackError looks up its message, and callers may
 * branch on it. Unpacking has two stages, the limited extraction and then a walk over the
 * extracted files that tests extension and size. The label and JSON functions depend on their
 * arguments alone.
 */
#include "einvoice/zugferd/pack_files.h"

#include "foundation/event_log.h"
#include "foundation/files/archive.h"
#include "foundation/files/zip_writer.h"
#include "foundation/hash.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("zugferd_pack");

// Bound for one unpacked file, 134,217,728 bytes. A file of exactly this size still passes.
constexpr std::uintmax_t LARGEST_FILE = 128 * 1024 * 1024;
// These bounds hold for the package as a whole and are handed to the extraction, while
// LARGEST_FILE is tested afterwards on the files on disk.
constexpr UnzipLimits LIMITS_OF_PACKAGE{.megabytes = 1024, .entries = 50'000, .longest_path = LONGEST_PATH};

// Entries need the dot and lower case, because is_banned compares them with a lowered extension
// that includes its dot.
constexpr std::string_view BANNED_EXTENSIONS[]
    = {".js", ".bat", ".cmd", ".com", ".dll", ".exe", ".hta", ".msi", ".pif", ".ps1", ".scr", ".vbs"};

// Keys must be lower case, since language_label lowers the code before it compares. Combined codes
// match in this order alone: "en/de" has no entry and comes back as it is.
constexpr std::pair<std::string_view, const char*> LANGUAGES[]
    = {{"de", "deutsch"}, {"en", "english"}, {"fr", "francais"}, {"de/en", "deutsch/english"},
        {"en/fr", "english/french"}, {"de/en/fr", "deutsch/english/french"}};

// The information package may bring Java programs outside the folders that are copied.
bool is_banned(const fs::path& path, PackageKind kind)
{
    // "Setup.EXE" gives ".exe" and is refused in both kinds of package; "tool.jar" is refused in a
    // profile pack alone.
    const auto extension = to_lower(from_path(path.extension()));
    return std::ranges::find(BANNED_EXTENSIONS, extension) != std::end(BANNED_EXTENSIONS)
        || (kind == PackageKind::profile_pack && extension == ".jar");
}

struct Explanation {
    std::string_view code;
    const char* message;
};

constexpr const char* LIMITS_EXCEEDED
    = "Das ausgewählte ZIP überschreitet die erlaubten Importgrenzen.\n"
      "Bitte ein vollständiges offizielles Infopaket ohne Zusatzdateien verwenden.";
constexpr const char* NOT_ALLOWED = "Das ausgewählte ZIP enthält nicht erlaubte Inhalte.\n"
                                    "Bitte das offizielle, unveränderte Infopaket verwenden.";
constexpr const char* UNKNOWN_STRUCTURE
    = "Die Struktur des ZIP passt nicht zum erwarteten offiziellen Infopaket.\n"
      "Bitte Quelle und Vollständigkeit der Datei prüfen.";

// A new error code needs a row here to get its own text. Without one it still works as a code, but
// the user sees the general message of message_of.
constexpr Explanation EXPLANATIONS[] = {
    {"path_too_long",
        "Interner Importpfad ist auf diesem System zu lang.\n"
        "Bitte Orvedo aktualisieren bzw. Support kontaktieren.\nEs sind keine Admin-Änderungen "
        "erforderlich."},
    {"infopaket_zip_missing",
        "Das ausgewählte ZIP wurde nicht gefunden.\nBitte Datei erneut auswählen und Import wiederholen."},
    {"unsafe_zip_path", NOT_ALLOWED},
    {"symlink_not_allowed", NOT_ALLOWED},
    {"forbidden_extension_in_infopaket_zip", NOT_ALLOWED},
    {"zip_file_count_limit_exceeded", LIMITS_EXCEEDED},
    {"zip_total_size_limit_exceeded", LIMITS_EXCEEDED},
    {"zip_single_file_size_limit_exceeded", LIMITS_EXCEEDED},
    {"infopaket_schema_dir_missing", UNKNOWN_STRUCTURE},
    {"infopaket_profile_dirs_missing", UNKNOWN_STRUCTURE},
    {"infopaket_profiles_unresolved", UNKNOWN_STRUCTURE},
    {"copy_plan_missing_files",
        "Das ZIP ist unvollständig oder beschädigt.\n"
        "Bitte das Infopaket erneut herunterladen und lokal erneut importieren."},
    {"target_not_written",
        "Die Dateien des ZIP konnten nicht gespeichert werden.\n"
        "Bitte prüfen Sie den freien Platz auf dem Datenträger und wiederholen Sie den Import."},
    {"zip_missing", "ProfilePack-ZIP wurde nicht gefunden."},
    {"forbidden_filetype", "ProfilePack enthält verbotene Dateitypen."},
    {"pack_layout_invalid", "ProfilePack-Struktur ist ungültig."},
    {"verify_failed", "ProfilePack-Verifikation fehlgeschlagen."},
    {"win_copy_failed", "Pack-Commit konnte nicht abgeschlossen werden."},
    {"install_failed", "Pack-Installation fehlgeschlagen."},
    {"pack_not_installed", "Das Profilpaket ist nicht installiert."},
    {"no_active_pack",
        "Es ist kein ZUGFeRD-Profilpaket aktiv. Bitte importieren Sie das offizielle Infopaket."},
    {"pack_verify_failed",
        "Das ZUGFeRD-Profilpaket wurde verändert oder ist beschädigt und wird nicht benutzt. Bitte "
        "importieren Sie das Infopaket neu."},
};

// The result points to a literal, so it stays valid for the whole run.
const char* message_of(std::string_view code)
{
    for (const auto& explanation : EXPLANATIONS)
        if (explanation.code == code)
            return explanation.message;
    return "Infopaket konnte nicht verarbeitet werden.\n"
           "Bitte ZIP-Quelle und Integrität prüfen und Import erneut starten.";
}

// Any ZipError counts, but a system error must report a full disk. Denied permission therefore
// keeps the code the caller chose. Filesystem errors are covered too, since they derive from
// std::system_error.
bool is_unwritten(const std::exception& cause)
{
    const auto* of_system = dynamic_cast<const std::system_error*>(&cause);
    return dynamic_cast<const ZipError*>(&cause)
        || (of_system && of_system->code() == std::errc::no_space_on_device);
}

// The kind matters in two cases, a missing ZIP and the default, so that a user who picked an
// information package reads about that and not about a profile pack.
const char* code_of(UnzipResult::Status status, PackageKind kind)
{
    using Status = UnzipResult::Status;
    switch (status) {
    case Status::missing:
        return kind == PackageKind::profile_pack ? "zip_missing" : "infopaket_zip_missing";
    case Status::too_many_entries:
        return "zip_file_count_limit_exceeded";
    case Status::too_large:
        return "zip_total_size_limit_exceeded";
    case Status::unsafe_name:
        return "unsafe_zip_path";
    case Status::link:
        return "symlink_not_allowed";
    case Status::path_too_long:
        return "path_too_long";
    case Status::not_written:
        return "target_not_written";
    default:
        return kind == PackageKind::profile_pack ? "install_failed" : "copy_plan_missing_files";
    }
}

}

// The view is copied into the code member, so the caller's text need not outlive the call.
PackError::PackError(std::string_view why, std::string details)
    : std::runtime_error(message_of(why)), code(why), hint(std::move(details))
{
}

// Whichever code is chosen, the text of the cause is kept as the hint for the logs.
PackError::PackError(std::string_view why, const std::exception& cause)
    : PackError(is_unwritten(cause) ? "target_not_written" : why, cause.what())
{
}

// Nothing is removed here when a check fails, so the caller owns the target folder and its
// clean-up. install() passes the path of a WorkFolder.
void unpack_package(const fs::path& zip, const fs::path& target, PackageKind kind)
{
    if (const auto result = safe_extract_zip(zip, target, LIMITS_OF_PACKAGE); !result)
        throw PackError(code_of(result.status, kind), result.message);
    // The first file that breaks a rule ends the walk, and its name relative to the target becomes
    // the hint.
    for (const auto& name : files_below(target)) {
        const auto path = target / to_path(name);
        if (is_banned(path, kind))
            throw PackError(kind == PackageKind::profile_pack ? "forbidden_filetype"
                                                              : "forbidden_extension_in_infopaket_zip",
                name);
        if (fs::file_size(path) > LARGEST_FILE)
            throw PackError("zip_single_file_size_limit_exceeded", name);
    }
}

std::string to_sorted_json(const Json& value)
{
    // The library's other kind of object sorts its keys.
    return nlohmann::json::parse(value.dump()).dump(2, ' ', false) + "\n";
}

// "DE/EN" gives "deutsch/english", and "IT", which has no entry, gives "it".
std::string language_label(std::string_view code)
{
    for (const auto& [known, label] : LANGUAGES)
        if (to_lower(code) == known)
            return label;
    return to_lower(code);
}

// The language is expected as a finished label, not as a code; callers run language_label first.
std::string publication_label(const std::string& family, const std::string& version,
    const std::string& language, const std::string& date)
{
    // "ZUGFeRD/Factur-X" is cut to "ZUGFeRD". Without a slash find gives npos, and substr then
    // takes the whole name.
    auto label = family.empty() ? "ZUGFeRD" : family.substr(0, family.find('/'));
    if (!version.empty())
        label += " " + version;
    if (!language.empty())
        label += " (" + language + ")";
    if (date.empty())
        return label + " · offizielles Infopaket";
    // A date that cannot be parsed is shown as it came, so odd metadata does not stop the display.
    const auto day = parse_date(date);
    return label + " · Infopaket vom " + (day ? to_german(*day) : date);
}

void record_pack_event(const std::string& event, const Json& extra, const Json& hashes)
{
    // Making a pack counts as a run of its own program, which alone has an exit code for failures.
    const bool is_import = event.starts_with("zugferd_infopaket_import");
    const auto* component = is_import ? "zugferd_infopaket_runtime_builder" : "zugferd_pack_manager";
    // A log that cannot be written must not abort the import or installation it reports on, so the
    // error ends here as a warning.
    try {
        log_run_metadata({.event = event,
            .command = {is_import ? "zugferd_infopaket_import" : component},
            .versions = {{"component", component}},
            .hashes = hashes,
            .exit_code = is_import && event.ends_with(".failed") ? 1 : 0,
            .extra = extra});
    } catch (const std::exception& error) {
        LOG.warning("Event not recorded: {}", error.what());
    }
}

// Four random bytes give eight hex digits, which keep runs apart at little cost in path length.
// The folder itself is not created here.
fs::path new_unpack_path()
{
    return get_appdata_root() / "t" / to_hex(random_bytes(4));
}

}
