/*
 * Answers where the program keeps its data and where it finds what it ships with. Data paths hang
 * from `get_appdata_root`, resources from `get_project_root`; both are worked out anew on each
 * call. Many getters only build a path, while those that go through `created` also make the
 * folder. `ensure_app_dirs` lays out the start folders. Looking up the build manifest is recorded
 * as run events besides its result.
 */
#include "foundation/paths.h"

#include "foundation/event_log.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/identity.h"

namespace orvedo {

namespace {

namespace fs = std::filesystem;

const Logger LOG("paths");

constexpr const char* BUILD_MANIFEST = "resources/build_manifest.json";
constexpr const char* LEGACY_BUILD_MANIFEST = "build_manifest.json";

// Relative to the app data root; created by `ensure_app_dirs`.
constexpr const char* START_FOLDERS[] = {"data/sqlite", "data/sales", "data/sales/offers", "data/sales/ocs",
    "data/sales/snapshots", "data/xr_bundles", "data/xr_autogen", "data/artifacts",
    "data/document_attachments", "exports", "logs", "config"};

fs::path created(fs::path folder)
{
    // Throws when the folder can't be created; one that exists is fine.
    fs::create_directories(folder);
    return folder;
}

// The order is that of `MODES` in `read_build_manifest`, which uses the value as its index.
enum class ManifestPlace { canonical_resources, legacy_root_fallback, missing };

ManifestPlace find_build_manifest()
{
    // `get_project_root` stops only at a folder with the canonical manifest and otherwise answers
    // the program's own folder. The legacy file is therefore found only beside the program.
    const auto root = get_project_root();
    if (fs::exists(root / BUILD_MANIFEST))
        return ManifestPlace::canonical_resources;
    if (fs::exists(root / LEGACY_BUILD_MANIFEST))
        return ManifestPlace::legacy_root_fallback;
    return ManifestPlace::missing;
}

void record_manifest_event(const char* outcome, const char* mode, const char* error_code = "")
{
    const bool failed = std::string_view(outcome) == "failed";
    // A record that fails must not stop the lookup, so it leaves only a debug line.
    try {
        log_run_metadata({.event = std::string("build_manifest.resolve.") + outcome,
            .command = {"build_manifest.resolve"},
            .versions = {{"component", "paths"}},
            .exit_code = failed ? 1 : 0,
            .extra = {{"mode", mode}, {"error_code", error_code}}});
    } catch (const std::exception& error) {
        LOG.debug("Build manifest lookup not recorded: {}", error.what());
    }
}

}

fs::path get_appdata_root()
{
    const auto variable = platform::environment(APPDATA_ENV);
    // The variable replaces only the system's folder; `APP_NAME` is appended in both cases.
    return (variable.empty() ? platform::local_data_folder() : to_path(variable)) / APP_NAME;
}

fs::path get_project_root()
{
    const auto beside = platform::executable_path().parent_path();
    // Climbs from the program's folder: with a program in /opt/x/bin and the manifest under
    // /opt/x/resources, the answer is /opt/x. The top folder is its own parent, which ends the
    // loop before that folder is tested.
    for (auto folder = beside; folder != folder.parent_path(); folder = folder.parent_path())
        if (fs::exists(folder / BUILD_MANIFEST))
            return folder;
    return beside;
}

bool is_packaged()
{
    // CMake writes this file into its build folder, so a root that holds it counts as a build
    // tree.
    return !fs::exists(get_project_root() / "CMakeCache.txt");
}

void ensure_app_dirs()
{
    // The root is closed to other accounts before the folders below it are created. Running this
    // again is harmless, as existing folders stay.
    const auto root = get_appdata_root();
    fs::create_directories(root);
    fs::permissions(root, fs::perms::owner_all); // no other account of the PC reads customers and invoices
    for (const char* folder : START_FOLDERS)
        fs::create_directories(root / folder);
}

fs::path get_data_dir()
{
    return get_appdata_root() / "data";
}
fs::path get_db_path()
{
    return get_data_dir() / "sqlite" / "orvedo.db";
}
fs::path get_sales_root()
{
    return get_data_dir() / "sales";
}
fs::path get_offers_dir()
{
    return get_sales_root() / "offers";
}
fs::path get_ocs_dir()
{
    return get_sales_root() / "ocs";
}
fs::path get_snapshots_dir()
{
    return get_sales_root() / "snapshots";
}
fs::path get_exports_root()
{
    return get_appdata_root() / "exports";
}
fs::path get_pdfs_root()
{
    return get_exports_root() / "pdfs";
}
fs::path get_logs_root()
{
    return get_data_dir() / "logs";
}
fs::path get_config_dir()
{
    return get_appdata_root() / "config";
}
fs::path get_config_path()
{
    return get_config_dir() / "settings.json";
}

// From here to `get_pdfs_dir` the getters create their folder on each call, so a caller can write
// there at once but must expect an exception if that fails.
fs::path get_db_backup_dir()
{
    return created(get_data_dir() / "sqlite" / "backup");
}
fs::path get_migrations_dir()
{
    return created(get_data_dir() / "migrations");
}
fs::path get_temp_root()
{
    return created(get_data_dir() / "temp");
}
fs::path get_xrechnung_xml_dir()
{
    return created(get_exports_root() / "xrechnung_xml");
}

fs::path get_pdfs_dir(std::string_view doc_type)
{
    constexpr std::pair<const char*, const char*> FOLDERS[]
        = {{"INVOICE", "invoices"}, {"OFFER", "offers"}, {"OC", "order_confirmations"}};
    // The case of the type does not matter: "offer" leads to "offers". An unlisted type becomes a
    // folder name itself, in small letters and passed through `safe_segment`, since it ends up in
    // a path.
    const auto type = to_upper(doc_type);
    for (const auto& [name, folder] : FOLDERS)
        if (type == name)
            return created(get_pdfs_root() / folder);
    return created(get_pdfs_root() / to_path(safe_segment(to_lower(doc_type))));
}

fs::path get_resource_path(const fs::path& relative_path)
{
    return get_project_root() / relative_path;
}

fs::path get_help_system_root()
{
    return get_resource_path("app/help_system");
}

fs::path get_help_index_path(std::string_view lang)
{
    // "EN" and "en-US" give English; anything else, an empty text too, gives German.
    const bool english = to_lower(trimmed(lang)).starts_with("en");
    return get_help_system_root() / (english ? "en" : "de") / "index.html";
}

std::optional<fs::path> get_legacy_data_dir()
{
    // This is a data folder at the project root, not the one under the app data root. It is only
    // looked for, never created.
    auto folder = get_project_root() / "data";
    return fs::exists(folder) ? std::optional(std::move(folder)) : std::nullopt;
}

fs::path get_build_manifest_path()
{
    // A missing manifest also gives the canonical path, so the answer need not exist.
    if (find_build_manifest() != ManifestPlace::legacy_root_fallback)
        return get_resource_path(BUILD_MANIFEST);
    auto path = get_resource_path(LEGACY_BUILD_MANIFEST);
    LOG.warning("Legacy build_manifest fallback used: {}", from_path(path));
    return path;
}

std::optional<Json> read_build_manifest()
{
    constexpr const char* MODES[] = {"canonical_resources", "legacy_root_fallback", "missing"};
    // Each lookup that returns records "started" and then either "completed" or "failed". The
    // caller gets no value for a missing as for an unreadable manifest; only the error code of the
    // event tells them apart.
    record_manifest_event("started", "");
    const auto place = find_build_manifest();
    const char* mode = MODES[static_cast<int>(place)];
    if (place == ManifestPlace::missing) {
        record_manifest_event("failed", mode, "build_manifest_missing");
        return std::nullopt;
    }
    // This looks for the place a second time and, for the legacy file, logs the warning.
    auto manifest = read_json_file(get_build_manifest_path());
    if (!manifest.ok()) {
        record_manifest_event("failed", mode, "build_manifest_invalid");
        return std::nullopt;
    }
    record_manifest_event("completed", mode);
    return std::move(manifest.value);
}

std::optional<fs::path> normalize_path(std::string_view path)
{
    if (path.empty())
        return std::nullopt;
    return expand_path(path);
}

}
