/*
 * Records for support where this run of the program keeps its files. The manifest gathers the
 * runtime paths once, uses that list both for its path section and for the policy check, adds the
 * mode and the active bundle, and writes the result as JSON to the logs folder. The second entry
 * point builds a plain text listing from the same path functions without writing anything. Neither
 * changes the locations it reports.
 */
#include "foundation/program/runtime_manifest.h"

#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <fmt/format.h>

namespace orvedo {

namespace {

const Logger LOG("runtime_manifest");

// Keeps a key in the manifest with null when its value is absent. Paths need their own branch
// because they must become UTF-8 text first.
template <class Value>
Json text_or_null(const std::optional<Value>& value)
{
    if (!value)
        return nullptr;
    if constexpr (std::is_same_v<Value, std::filesystem::path>)
        return from_path(*value);
    else
        return *value;
}

// Just one of the two paths is filled: the executable for a packaged program, the project root
// otherwise.
Json describe_mode()
{
    if (is_packaged())
        return {{"is_frozen", true}, {"exe_path", from_path(platform::executable_path())},
            {"project_root", nullptr}};
    return {{"is_frozen", false}, {"exe_path", nullptr}, {"project_root", from_path(get_project_root())}};
}

Json describe_active_bundle()
{
    // The autogen id is read from the bundle root whether or not an active folder is found.
    // Without a folder, bundle_id, bundle_root and autogen_current stay null.
    const auto folder = get_active_bundle_dir_optional();
    const auto autogen_id = read_current_bundle_id(get_xr_bundle_root());
    Json context{{"bundle_id", nullptr}, {"bundle_root", text_or_null(folder)},
        {"autogen_id", text_or_null(autogen_id)}, {"autogen_current", nullptr}};
    if (folder) {
        context["bundle_id"] = text_or_null(derive_bundle_id_from_bundle_dir(*folder));
        context["autogen_current"] = from_path(get_active_autogen_dir(Ensure::no));
    }
    return context;
}

// What the program writes belongs below the user's folder, never below its own.
Json check_policies(const std::vector<std::pair<std::string, std::filesystem::path>>& runtime_paths)
{
    bool appdata_only = true;
    Json violations = Json::array();
    // The two checks are independent. A path inside the project root and outside the user's folder
    // adds two violations, while one inside both adds only the second and leaves the flag true.
    for (const auto& [key, path] : runtime_paths) {
        if (!is_inside(path, get_appdata_root())) {
            appdata_only = false;
            violations.push_back(key + " not under appdata_root: " + from_path(path));
        }
        if (is_inside(path, get_project_root()))
            violations.push_back(key + " under project_root: " + from_path(path));
    }
    return {{"runtime_appdata_only", appdata_only}, {"violations", violations}};
}

}

std::optional<std::filesystem::path> write_runtime_manifest()
{
    // The gathering lies inside the try as well, so a path function that throws costs only the
    // manifest and a warning, not the start.
    try {
        const std::vector<std::pair<std::string, std::filesystem::path>> runtime_paths
            = {{"data_root", get_data_dir()}, {"config_root", get_config_dir()},
                {"logs_root", get_logs_root()}, {"db_path", get_db_path()}};
        Json paths{{"appdata_root", from_path(get_appdata_root())}};
        for (const auto& [key, path] : runtime_paths)
            paths[key] = from_path(path);
        const Json manifest{{"schema_version", "1.0"}, {"timestamp", utc_now_iso()},
            {"mode", describe_mode()}, {"paths", paths}, {"active_context", describe_active_bundle()},
            {"policies_check", check_policies(runtime_paths)}};
        const auto target = get_logs_root() / "runtime_manifest.json";
        // Indented by two blanks with everything beyond ASCII escaped. The replace handler matters
        // for paths with invalid UTF-8: the default one would throw and no manifest would be
        // written.
        platform::write_file_atomic(target, manifest.dump(2, ' ', true, Json::error_handler_t::replace));
        return target;
    } catch (const std::exception& error) {
        LOG.warning("Runtime manifest not written: {}", error.what());
        return std::nullopt;
    }
}

std::string paths_info()
{
    const auto shown = [](const std::optional<std::filesystem::path>& path) {
        return path ? from_path(*path) : std::string("NICHT GEFUNDEN");
    };
    std::optional<std::filesystem::path> artifacts;
    // A missing artifacts folder is reported by an exception; here it only becomes "NICHT
    // GEFUNDEN", so the rest of the listing still appears.
    try {
        artifacts = get_xr_artifacts_dir();
    } catch (const std::runtime_error&) {
    }
    // Without an active bundle the bundle line shows the root of all bundles instead.
    const std::pair<const char*, std::string> lines[] = {
        {"AppData", from_path(get_appdata_root())},
        {"Programm", from_path(get_project_root())},
        {"Installiert", is_packaged() ? "ja" : "nein"},
        {"Datenbank", from_path(get_db_path())},
        {"Belege", from_path(get_sales_root())},
        {"Snapshots", from_path(get_snapshots_dir())},
        {"Exporte", from_path(get_exports_root())},
        {"Protokolle", from_path(get_logs_root())},
        {"Einstellungen", from_path(get_config_path())},
        {"XRechnung-Bundle", from_path(get_active_bundle_dir_optional().value_or(get_xr_bundle_root()))},
        {"Autogen", from_path(get_xr_autogen_root())},
        {"Artefakte", shown(artifacts)},
        {"Icons", from_path(get_resource_path("icons"))},
        {"Themes", from_path(get_resource_path("themes"))},
    };
    std::string info;
    // Names are padded to 18 columns: "AppData" gets 11 blanks, and "XRechnung-Bundle", the
    // longest, still gets two.
    for (const auto& [name, value] : lines)
        info += fmt::format("{:<18}{}\n", name, value);
    return info;
}

}
