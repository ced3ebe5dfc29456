#pragma once

#include <filesystem>
#include <string>

// Shortcuts to the program on the user's desktop and in the start menu.
namespace orvedo {

struct ShortcutResult {
    std::filesystem::path path;
    std::string error; // empty when it went well

    bool ok() const { return error.empty(); }
};

struct ShortcutStatus {
    struct Place {
        std::filesystem::path path;
        bool exists = false;
    };

    Place desktop;
    Place startmenu;
};

// An existing shortcut is replaced.
ShortcutResult create_desktop_shortcut();
ShortcutResult create_startmenu_shortcut();
ShortcutResult remove_desktop_shortcut();
ShortcutResult remove_startmenu_shortcut();
ShortcutStatus shortcut_status();

}
