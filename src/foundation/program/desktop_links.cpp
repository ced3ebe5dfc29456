/*
 * Creates, removes and looks up two .lnk files, one on the desktop and one in the start menu. One
 * function computes the path for each place, so creating, removing and checking agree on the same
 * file without anything being stored between calls. The public functions only pair such a path
 * with a shared helper. Failures to make the folder or delete the file come back as text in the
 * result.
 */
#include "foundation/program/desktop_links.h"

#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "platform/desktop_folder.h"
#include "platform/identity.h"
#include "platform/shortcut.h"

namespace orvedo {

namespace {

namespace fs = std::filesystem;

constexpr const char* SHORTCUT_NAME = "Orvedo.lnk";

fs::path folder_of(const char* variable, const fs::path& fallback)
{
    // An unset variable counts like an empty one: without APPDATA the path starts at
    // AppData/Roaming in the home folder.
    const auto value = platform::environment(variable);
    return value.empty() ? platform::home_folder() / fallback : to_path(value);
}

fs::path desktop_shortcut()
{
    return platform::desktop_folder() / SHORTCUT_NAME;
}

fs::path startmenu_shortcut()
{
    return folder_of("APPDATA", "AppData/Roaming") / "Microsoft" / "Windows" / "Start Menu" / "Programs"
        / APP_NAME / SHORTCUT_NAME;
}

fs::path find_icon()
{
    const auto beside = platform::executable_path().parent_path();
    const auto themed = get_resource_path("themes/current/icons");
    // The first existing file wins, so an icon beside the program goes before the theme's, and the
    // theme's before the general resource.
    for (const auto& icon : {beside / "app_icon.ico", beside / "tools_logo.ico", themed / "app_icon.ico",
             themed / "tools_logo.ico", get_resource_path("resources/tools_logo.ico")})
        if (fs::exists(icon))
            return icon;
    return {};
}

ShortcutResult create_shortcut(const fs::path& path)
{
    std::error_code error;
    // The start menu place has a subfolder named after the program, which may not exist yet. A
    // folder that is already there is no error.
    fs::create_directories(path.parent_path(), error);
    if (error)
        return {path, error.message()};
    return {path,
        platform::write_shortcut(
            path, {.program = platform::executable_path(), .icon = find_icon(), .description = APP_NAME})};
}

ShortcutResult remove_shortcut(const fs::path& path)
{
    std::error_code error;
    // A shortcut that is already gone sets no error, so removing twice also succeeds.
    fs::remove(path, error);
    return {path, error ? error.message() : ""};
}

}

ShortcutResult create_desktop_shortcut()
{
    return create_shortcut(desktop_shortcut());
}

ShortcutResult create_startmenu_shortcut()
{
    return create_shortcut(startmenu_shortcut());
}

ShortcutResult remove_desktop_shortcut()
{
    return remove_shortcut(desktop_shortcut());
}

ShortcutResult remove_startmenu_shortcut()
{
    return remove_shortcut(startmenu_shortcut());
}

ShortcutStatus shortcut_status()
{
    const auto desktop = desktop_shortcut();
    const auto startmenu = startmenu_shortcut();
    return {{desktop, fs::exists(desktop)}, {startmenu, fs::exists(startmenu)}};
}

}
