/*
 * Prepares the process before the rest of the program runs. The environment is set first, then the
 * single-instance guard is taken, and only its holder goes on to create folders, check the bundle
 * pointer and migrate older files. Changing this order could let a second start touch files that
 * the first one is using.
 */
#include "foundation/program/startup.h"

#include "foundation/legacy/core_files.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "platform/identity.h"
#include "platform/memory.h"
#include "platform/single_instance.h"

#include <cstdio>
#include <fmt/format.h>

namespace orvedo {

namespace {

constexpr const char* RENDERER_LIBRARIES = "WEASYPRINT_DLL_DIRECTORIES";

bool is_filled_folder(const std::filesystem::path& folder)
{
    // When the folder cannot be read, is_empty returns false and would count as filled; the last
    // check of the error prevents that.
    std::error_code error;
    return std::filesystem::is_directory(folder, error) && !std::filesystem::is_empty(folder, error)
        && !error;
}

void prepare_environment(const std::filesystem::path& runtime)
{
    if (const auto libraries = runtime / "weasyprint"; is_filled_folder(libraries)) {
        platform::set_environment(RENDERER_LIBRARIES, from_path(libraries));
        platform::prepend_search_path(libraries);
    }
    // Without a configuration of ours the system's stays in force: a missing one would leave no fonts at all.
    if (const auto fonts = runtime / "fontconfig" / "fonts"; std::filesystem::exists(fonts / "fonts.conf")) {
        platform::set_environment("FONTCONFIG_FILE", from_path(fonts / "fonts.conf"));
        platform::set_environment("FONTCONFIG_PATH", from_path(fonts));
    }
    // Without a filled cache of ours, a value inherited from the parent process is removed too, so
    // fontconfig does not follow it.
    if (const auto cache = runtime / "fontconfig" / "cache"; is_filled_folder(cache))
        platform::set_environment("FONTCONFIG_CACHE", from_path(cache));
    else
        platform::unset_environment("FONTCONFIG_CACHE");
}

}

bool init_paths()
{
    try {
        // The folders must exist before the bundle pointer is checked, so a failure here skips
        // that check.
        ensure_app_dirs();
    } catch (const std::exception& error) {
        // Without a console, fmt::print would throw.
        std::fputs(fmt::format("FEHLER beim Initialisieren der Pfade: {}\n", error.what()).c_str(), stderr);
        return false;
    }
    validate_or_clear_active_bundle();
    return true;
}

bool prepare_start()
{
    platform::keep_freed_memory();
    platform::ignore_foreign_time_zone();
    prepare_environment(platform::executable_path().parent_path() / "runtime");
    // The guard's file lies in the user's data folder, so the limit of one instance applies to
    // each such folder.
    if (!platform::acquire_single_instance_guard(get_appdata_root() / "orvedo.lock"))
        return false;
    // A failure is reported on stderr but does not end the start; false from this function means
    // only that the guard was not obtained.
    init_paths();
    migrate_older_layout();
    return true;
}

}
