/*
 * Forwards a second set of names to the functions for paths, bundles and the base folder, and
 * holds no state of its own. What differs between the names is whether a folder is created on the
 * way and what is answered without an active bundle.
 */
#pragma once

// Called by nothing yet: the program asks `foundation/paths.h`.

#include "foundation/program/base_dir.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/paths.h"
#include "platform/identity.h"

// The names under which shared services and the older core ask for the same places. Those of a folder that is
// to be written to create it.
namespace orvedo {

// An existing folder is no error; one that cannot be made throws
// std::filesystem::filesystem_error.
inline std::filesystem::path created(std::filesystem::path folder)
{
    std::filesystem::create_directories(folder);
    return folder;
}

inline std::filesystem::path local_appdata_root() { return get_appdata_root(); }
// The same folder as `data_dir`, but asking for it here does not go through `created`.
inline std::filesystem::path app_dir() { return get_data_dir(); }
inline std::filesystem::path data_dir() { return created(get_data_dir()); }
inline std::filesystem::path config_dir() { return created(get_config_dir()); }
inline std::filesystem::path logs_dir() { return created(get_logs_root()); }
inline std::filesystem::path sqlite_dir() { return get_db_path().parent_path(); }
inline std::filesystem::path sqlite_backup_dir() { return get_db_backup_dir(); }
inline std::filesystem::path get_main_db_file() { return get_db_path(); }
inline std::filesystem::path get_settings_file() { return get_config_path(); }
inline void ensure_all_dirs() { ensure_app_dirs(); }

inline std::filesystem::path xr_bundles_dir() { return get_xr_bundle_root(); }
inline std::optional<std::filesystem::path> try_get_active_bundle_dir()
{
    return get_active_bundle_dir_optional();
}
// Throws NoActiveBundle, where the optional form below answers nothing.
inline std::filesystem::path get_xr_bundle_current_dir() { return get_active_bundle_dir(); }
inline std::optional<std::filesystem::path> get_xr_bundle_current_dir_optional()
{
    return get_active_bundle_dir_optional();
}
// Falls back to the store itself, so a caller cannot take the answer for a bundle folder without
// checking.
inline std::filesystem::path xr_bundles_current_dir()
{
    return get_active_bundle_dir_optional().value_or(get_xr_bundle_root());
}

inline std::filesystem::path downloads_dir()
{
    return platform::home_folder() / "Downloads";
}

// Follows `set_base_dir`, so it can differ from the project root.
inline std::filesystem::path resource_dir() { return get_base_dir(); }
inline std::filesystem::path get_central_db_path() { return get_db_path(); }
inline std::filesystem::path get_central_logs_dir() { return get_logs_root(); }
inline std::filesystem::path get_central_exports_dir() { return get_exports_root(); }
inline bool is_using_central_paths() { return true; }

}
