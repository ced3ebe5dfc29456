#include "einvoice/zugferd/pack_files.h"

#include "foundation/archive.h"
#include "foundation/event_log.h"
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

constexpr UnzipLimits LIMITS_OF_PACKAGE{.megabytes = 1024, .entries = 50'000};
constexpr std::uintmax_t LARGEST_FILE = 128 * 1024 * 1024;
// Longer paths cannot be opened on Windows.
constexpr size_t LONGEST_PATH = 258;

constexpr std::string_view BANNED_EXTENSIONS[]
    = {".js", ".bat", ".cmd", ".com", ".dll", ".exe", ".hta", ".msi", ".pif", ".ps1", ".scr", ".vbs"};

constexpr std::pair<std::string_view, const char*> LANGUAGES[]
    = {{"de", "deutsch"}, {"en", "english"}, {"fr", "francais"}, {"de/en", "deutsch/english"},
        {"en/fr", "english/french"}, {"de/en/fr", "deutsch/english/french"}};

// The information package may bring Java programs outside the folders that are copied.
bool is_banned(const fs::path& path, PackageKind kind)
{
    const auto extension = to_lower(from_path(path.extension()));
    return std::ranges::find(BANNED_EXTENSIONS, extension) != std::end(BANNED_EXTENSIONS)
        || (kind == PackageKind::profile_pack && extension == ".jar");
}

PackError refusal(const UnzipResult& result)
{
    using Status = UnzipResult::Status;
    switch (result.status) {
    case Status::missing:
        return {"infopaket_zip_missing", "Die ZIP-Datei wurde nicht gefunden."};
    case Status::too_many_entries:
        return {"zip_file_count_limit_exceeded", "Das Paket enthält zu viele Dateien."};
    case Status::too_large:
        return {"zip_total_size_limit_exceeded", "Das Paket ist entpackt zu groß."};
    case Status::unsafe_name:
        return {"unsafe_zip_path", "Das Paket enthält einen unsicheren Dateinamen.", result.message};
    default:
        return {"install_failed", "Das Paket konnte nicht entpackt werden: " + result.message};
    }
}

}

void unpack_package(const fs::path& zip, const fs::path& target, PackageKind kind)
{
    if (const auto result = safe_extract_zip(zip, target, LIMITS_OF_PACKAGE); !result)
        throw refusal(result);
    for (const auto& name : files_below(target)) {
        const auto path = target / to_path(name);
        if (is_banned(path, kind))
            throw PackError(kind == PackageKind::profile_pack ? "forbidden_filetype"
                                                              : "forbidden_extension_in_infopaket_zip",
                "Das Paket enthält verbotene Dateitypen: " + name, name);
        if (fs::file_size(path) > LARGEST_FILE)
            throw PackError(
                "zip_single_file_size_limit_exceeded", "Eine Datei des Pakets ist zu groß: " + name, name);
        if (to_code_points(from_path(path)).size() > LONGEST_PATH)
            throw PackError("path_too_long",
                "Interner Installationspfad zu lang. Bitte Support/Update kontaktieren; keine "
                "Admin-Änderungen "
                "erforderlich.",
                name);
    }
}

std::vector<std::string> files_below(const fs::path& folder)
{
    std::vector<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file())
            names.push_back(replace_all(from_path(entry.path().lexically_relative(folder)), "\\", "/"));
    std::ranges::sort(names);
    return names;
}

std::string to_sorted_json(const Json& value)
{
    // The library's other kind of object sorts its keys.
    return nlohmann::json::parse(value.dump()).dump(2, ' ', false) + "\n";
}

std::string language_label(std::string_view code)
{
    for (const auto& [known, label] : LANGUAGES)
        if (to_lower(code) == known)
            return label;
    return to_lower(code);
}

std::string publication_label(const std::string& family, const std::string& version,
    const std::string& language, const std::string& date)
{
    auto label = family.empty() ? "ZUGFeRD" : family.substr(0, family.find('/'));
    if (!version.empty())
        label += " " + version;
    if (!language.empty())
        label += " (" + language + ")";
    if (date.empty())
        return label + " · offizielles Infopaket";
    const auto day = parse_date(date);
    return label + " · Infopaket vom " + (day ? to_german(*day) : date);
}

void record_pack_event(const std::string& event, const Json& extra, int exit_code)
{
    try {
        log_run_metadata({.event = event,
            .command = {"zugferd_pack_manager"},
            .versions = {{"component", "zugferd_pack_manager"}},
            .exit_code = exit_code,
            .extra = extra});
    } catch (const std::exception& error) {
        LOG.warning("Event not recorded: {}", error.what());
    }
}

PackWorkFolder::PackWorkFolder(const std::string& prefix)
    : path_(get_appdata_root() / "t" / (prefix + to_hex(random_bytes(3))))
{
    fs::create_directories(path_);
}

PackWorkFolder::~PackWorkFolder()
{
    try {
        remove_tree(path_);
    } catch (const std::exception& error) {
        LOG.warning("Unpacked files not removed: {}", error.what());
    }
}

}
