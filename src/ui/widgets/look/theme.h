#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <map>
#include <string>
#include <string_view>

// Colours, sizes and appearance of the program, read from `theme.json` in a theme folder.
namespace orvedo::ui {

inline constexpr const char* LEGACY_SCENE_KEY = "ui.scene"; // its mirror for older versions

struct Theme {
    template <class Value>
    using Table = std::map<std::string, Value, std::less<>>;

    std::string name = "default";
    std::string version = "2.0";
    std::string description = "Default theme";
    Table<std::string> colors;
    Table<int> sizes;
    Table<int> spacing;
    std::string tool_logo = "tool_logo.png";
    Table<std::string> icons; // name to path below the theme folder
    std::string mode = "light"; // "light", "dark" or "system"
    std::string color_theme = "blue";

    bool is_dark() const { return mode == "dark"; }
    std::string color(std::string_view key, std::string_view fallback = {}) const;
    int size(std::string_view key) const;
};

// The built-in theme. It lacks the derived colours, which only a theme file brings.
const Theme& default_theme();

// "Dark Theme" is "dark"; everything that means the built-in theme is "default".
std::string normalize_theme_id(std::string_view theme_id);

// The theme of that id; without one, the current theme. Missing and broken files fall back to the built-in
// theme.
Theme load_theme(std::string_view theme_id);
Theme load_theme();

// Makes the theme current for this and the next starts. False when there is no such theme.
bool set_theme(std::string_view theme_id);

// One colour of the current theme, read once per change of its file.
std::string get_theme_color(std::string_view color_key, std::string_view fallback = "#000000");

// A theme file's content over the built-in theme, with the derived colours. The hint names a theme that does
// not name itself.
Theme normalize_theme(const Json& raw, std::string_view hint);

// Called by nothing yet.
struct ThemeAppearance {
    std::string mode;
    std::string color_theme;
};
ThemeAppearance get_theme_appearance(std::string_view theme_id = {});

}
