/*
 * Turns a folder's `theme.json` into a complete Theme and keeps one theme current. The file's
 * colours, sizes and assets are laid over a copy of the built-in theme, then the mode is picked
 * and the derived colours are computed. Making a theme current copies its file and icons to a
 * folder below the application data; loading without an id prefers that copy to the id held in
 * memory. Single colours come from a cache that depends on both. The id and the cache are statics
 * without a lock, so calls belong on one thread.
 */
#include "ui/widgets/look/theme.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "ui/widgets/look/theme_color.h"

#include <fmt/format.h>
#include <optional>

namespace orvedo::ui {

namespace fs = std::filesystem;

namespace {

const Logger LOG("ui_theme_engine");

constexpr const char* THEME_FILE = "theme.json";
constexpr const char* CURRENT = "current";

// The id last passed to `load_theme` or `set_theme`, normalized. It decides what `load_theme()`
// reads while there is no usable copy of a current theme.
std::string& in_memory_theme_id()
{
    static std::string id = "default";
    return id;
}

// The theme behind `get_theme_color`, with the id, path and write time it was read under. A
// difference in one of the three, or `valid` being false, makes it stale.
struct ColorCache {
    bool valid = false;
    std::string id;
    fs::path file;
    fs::file_time_type time;
    Theme theme;
};

ColorCache& color_cache()
{
    static ColorCache cache;
    return cache;
}

// Other names a theme file may use for a built-in colour. Each target must be a key of the
// built-in theme, because `merge_colors` writes to it directly.
constexpr std::pair<std::string_view, std::string_view> COLOR_ALIASES[] = {
    {"background", "bg"},
    {"surface", "card"},
    {"panel_bg", "content_bg"},
    {"text_secondary", "text_muted"},
    {"accent", "primary_soft"},
    {"toolbar_accent", "primary"},
};

// Built-in keys stand for themselves and aliases are translated, so "surface" gives "card". Other
// keys give an empty text, and `merge_colors` drops them. A file therefore cannot set a derived
// colour such as "bg_app" itself.
std::string color_target(const std::string& key)
{
    if (default_theme().colors.contains(key))
        return key;
    for (const auto& [alias, target] : COLOR_ALIASES) {
        if (alias == key)
            return std::string(target);
    }
    return {};
}

// Colours that follow from the merged ones: the source (a key or a colour) and how far it moves, towards
// black in a light theme and towards white in a dark one. Later rows may name earlier ones.
struct DerivedColor {
    // The key that is written. `light` and `dark` each hold either the key of a colour or a colour
    // that starts with '#'.
    const char* key;
    const char* light;
    double light_share;
    const char* dark;
    double dark_share;
};

// The order matters: "subtab_active_bg" reads "tab_active_bg", which reads "selected_bg", so each
// must stand below its source. An example for a light theme: "border_strong" moves a border of
// #E6E9EC by 0.12 towards black, 230 * 0.88 = 202 for red, and becomes #CACDD0.
constexpr DerivedColor DERIVED_COLORS[] = {
    {"bg_app", "bg", 0, "bg", 0},
    {"bg_surface_1", "card", 0, "card", 0},
    {"bg_surface_2", "content_bg", 0, "content_bg", 0},
    {"bg_surface_3", "content_bg", 0.03, "content_bg", 0.12},
    {"bg_preview", "summary_bg", 0, "#2A2F35", 0},
    {"bg_input", "dropdown_bg", 0, "#2B3036", 0},
    {"border_subtle", "border", 0, "border", 0},
    {"border_strong", "border", 0.12, "#555E6B", 0},
    {"divider", "border", 0, "#46505C", 0},
    {"text_primary", "text", 0, "text", 0},
    {"text_secondary", "text_muted", 0, "text_muted", 0},
    {"text_disabled", "text_muted", 0, "#A3ABB6", 0},
    {"disabled_text", "text_muted", 0, "#A3ABB6", 0},
    {"disabled_bg", "content_bg", 0.06, "#3A4048", 0},
    {"splitter", "border", 0, "#3F4955", 0},
    {"splitter_bg", "border", 0, "#3F4955", 0},
    {"scrollbar_trough", "dropdown_bg", 0, "#2B3036", 0},
    {"scrollbar_thumb", "content_bg", 0, "#4A5563", 0},
    {"scrollbar_thumb_hover", "toolbar_bg", 0, "#5A6675", 0},
    {"selected_bg", "primary", 0, "#1F6AA5", 0},
    {"selected_hover_bg", "primary_hover", 0, "#144870", 0},
    {"selected_text", "button_text", 0, "button_text", 0},
    {"tab_active_bg", "selected_bg", 0, "selected_bg", 0},
    {"tab_active_hover_bg", "selected_hover_bg", 0, "selected_hover_bg", 0},
    {"tab_active_text", "selected_text", 0, "selected_text", 0},
    {"tab_inactive_bg", "button_secondary", 0, "content_bg", 0.14},
    {"tab_inactive_hover_bg", "button_secondary_hover", 0, "tab_inactive_bg", 0.1},
    {"tab_inactive_text", "button_text", 0, "text_muted", 0},
    {"subtab_active_bg", "tab_active_bg", 0, "tab_active_bg", 0},
    {"subtab_active_hover_bg", "tab_active_hover_bg", 0, "tab_active_hover_bg", 0},
    {"subtab_active_text", "tab_active_text", 0, "tab_active_text", 0},
    {"subtab_inactive_bg", "tab_inactive_bg", 0, "tab_inactive_bg", 0},
    {"subtab_inactive_hover_bg", "tab_inactive_hover_bg", 0, "tab_inactive_hover_bg", 0},
    {"subtab_inactive_text", "tab_inactive_text", 0, "tab_inactive_text", 0},
};

// Needs the merged colours and the final mode. The mode "system" takes the light columns, as
// `is_dark` is true for "dark" alone.
void add_derived_colors(Theme& theme)
{
    for (const DerivedColor& derived : DERIVED_COLORS) {
        const std::string source = theme.is_dark() ? derived.dark : derived.light;
        const std::string base = source.starts_with('#') ? source : theme.color(source);
        const std::string color = theme.is_dark() ? towards_white(base, derived.dark_share)
                                                  : towards_black(base, derived.light_share);
        // A source key without a colour gives an empty text here. Skipping it leaves the key
        // unset, so that the caller's fallback still applies.
        if (!color.empty())
            theme.colors[derived.key] = color;
    }
}

// A colour set apart from its ground: lighter on a dark one, darker on a light one.
std::string set_apart(const std::string& color, double on_dark, double on_light)
{
    return is_dark(color) ? towards_white(color, on_dark) : towards_black(color, on_light);
}

// Lays the file's colours over those already in the theme, then lets the colours the file leaves
// out follow their relatives, so that they do not keep the built-in theme's look.
void merge_colors(Theme& theme, const Json& given)
{
    for (const auto& [key, value] : given.items()) {
        const std::string target = color_target(key);
        // Values that are not texts are ignored. If a file has both an alias and its target, the
        // one visited later wins.
        if (value.is_string() && !target.empty())
            theme.colors[target] = value.get<std::string>();
    }

    // Looks at the file's own keys, not at the merged table: there each of these colours already
    // has its built-in value and would never seem to be missing.
    const auto follow = [&](const char* key, const std::string& color) {
        if (!given.contains(key))
            theme.colors[key] = color;
    };
    // The order counts from here on: "dropdown_bg" must be settled before the button and the menu
    // read it. If a file gives only "content_bg" as #F6F7F8, the dropdown, its button and its menu
    // all take that colour, and the hover colours become #E7E8E9, which is 0.06 darker.
    follow("dashboard_card_bg", theme.color("card"));
    follow("dashboard_card_border", theme.color("border"));
    follow("dashboard_icon_bg", theme.color("summary_bg"));
    follow("dropdown_bg", theme.color("content_bg"));
    follow("dropdown_text", theme.color("text"));
    follow("dropdown_button_bg", theme.color("dropdown_bg"));
    follow("dropdown_button_hover", set_apart(theme.color("dropdown_bg"), 0.08, 0.06));
    follow("dropdown_border", set_apart(theme.color("border"), 0.24, 0.08));
    follow("dropdown_menu_bg", theme.color("dropdown_bg"));
    follow("dropdown_menu_hover", set_apart(theme.color("dropdown_menu_bg"), 0.08, 0.06));

    // The built-in theme has both button colours, so they are empty only if the file set them to
    // an empty text. Then the primary colours step in.
    if (theme.color("button").empty())
        theme.colors["button"] = theme.color("primary");
    if (theme.color("button_hover").empty())
        theme.colors["button_hover"] = theme.color("primary_hover");
}

// Walks the known numbers rather than the file, so unknown keys in the file add nothing. The
// present number is passed along as the fallback for a value that gives no number.
void merge_numbers(Theme::Table<int>& numbers, const Json& given)
{
    for (auto& [key, number] : numbers) {
        if (const Json& value = get(given, key); !value.is_null())
            number = as_int(value, number);
    }
}

void merge_sizes(Theme& theme, const Json& raw)
{
    merge_numbers(theme.sizes, object_at(raw, "sizes"));
    const Json& spacing = object_at(raw, "spacing");
    merge_numbers(theme.spacing, spacing);

    // Some sizes may also stand in the sections "spacing" and "fonts" under other names. They are
    // read after "sizes" and win: with `sizes.font_base` 12 and `fonts.base_size` 13, the result
    // is 13.
    const Json& fonts = object_at(raw, "fonts");
    const std::tuple<const char*, const Json*, const char*> elsewhere[] = {
        {"button_height", &spacing, "button_height"},
        {"entry_height", &spacing, "entry_height"},
        {"font_base", &fonts, "base_size"},
        {"font_header", &fonts, "header_size"},
        {"font_small", &fonts, "small_size"},
    };
    for (const auto& [size, section, key] : elsewhere) {
        if (const Json& value = get(*section, key); !value.is_null())
            theme.sizes[size] = as_int(value, theme.sizes[size]);
    }
}

void merge_assets(Theme& theme, const Json& assets)
{
    if (assets.contains("tool_logo"))
        theme.tool_logo = text_at(assets, "tool_logo");
    if (!assets.contains("icons"))
        return;
    // A file's icon list replaces the built-in one as a whole. Icons it does not name are gone
    // from the table; without a list the built-in icons stay.
    theme.icons.clear();
    for (const auto& [name, path] : object_at(assets, "icons").items())
        theme.icons[name] = as_text(path);
}

// A valid mode in the file wins. Otherwise "dark" anywhere in the hint or in the theme's name
// makes it dark, and everything else is light. The hint is compared as it is, so the caller passes
// it in lower case; the name must already be merged.
std::string pick_mode(const Theme& theme, const Json& raw, std::string_view hint)
{
    const std::string mode = to_lower(trimmed_at(raw, "appearance.mode"));
    if (mode == "light" || mode == "dark" || mode == "system")
        return mode;
    const bool named_dark
        = hint.find("dark") != hint.npos || to_lower(theme.name).find("dark") != std::string::npos;
    return named_dark ? "dark" : "light";
}

fs::path resource_themes_root()
{
    std::error_code ignored;
    const fs::path root = get_resource_path("themes");
    return fs::is_directory(root, ignored) ? root : platform::executable_path().parent_path() / "themes";
}

fs::path appdata_themes_root()
{
    return get_appdata_root() / "themes";
}

fs::path current_theme_folder()
{
    return appdata_themes_root() / CURRENT;
}

// The id comes from the settings file: it must name one folder, and not the copy of the current theme.
bool names_theme_folder(const std::string& id)
{
    return id != CURRENT && id != "." && id != ".." && id.find_first_of("/\\:") == std::string::npos;
}

// Looks for a folder that holds a theme file, first in the user's themes and then in the supplied
// ones, so a user's folder hides a supplied one of the same name. The id "default" is looked up
// only among the supplied themes. An empty path means that nothing was found.
fs::path find_theme_folder(const std::string& id)
{
    if (!names_theme_folder(id))
        return {};
    std::vector<fs::path> roots{resource_themes_root()};
    if (id != "default")
        roots.insert(roots.begin(), appdata_themes_root());
    for (const fs::path& root : roots) {
        std::error_code ignored;
        if (const fs::path folder = root / to_path(id); fs::is_regular_file(folder / THEME_FILE, ignored))
            return folder;
    }
    return {};
}

Json read_theme_file(const fs::path& path)
{
    return read_json_file(path).value;
}

// Tells a place that cannot be written from other failures. `set_theme` and
// `prepare_current_folder` go on with the id in memory in the first case and report failure in the
// second.
bool is_denied(const std::system_error& error)
{
    return error.code() == std::errc::permission_denied || error.code() == std::errc::operation_not_permitted
        || error.code() == std::errc::read_only_file_system;
}

// Expects the current folder to exist, so `prepare_current_folder` runs first. Throws on failure;
// an unreadable source does so before the current copy is touched.
void copy_to_current(const fs::path& folder)
{
    const fs::path current = current_theme_folder();
    const platform::FileContent content = platform::read_file(folder / THEME_FILE);
    if (!content.ok())
        throw std::runtime_error(content.error);
    platform::write_file_atomic(current / THEME_FILE, content.text);
    // The copy carries the time of its source, and this is the time `get_theme_color` compares.
    fs::last_write_time(current / THEME_FILE, fs::last_write_time(folder / THEME_FILE));

    // The old icons go first, even if the new theme has none; otherwise those of the previous
    // theme would remain beside the new file.
    fs::remove_all(current / "icons");
    if (fs::is_directory(folder / "icons"))
        platform::copy_folder(folder / "icons", current / "icons");
}

// True when the folder is there; otherwise what `set_theme` answers.
std::optional<bool> prepare_current_folder(const std::string& id)
{
    try {
        fs::create_directories(current_theme_folder());
        return {};
    } catch (const std::system_error& error) {
        if (is_denied(error)) {
            LOG.warning("Theme runtime cache directory is not writable; using in-memory theme '{}' only: {}",
                id, error.what());
            // Counts as success: the id is in memory already, and `load_theme()` uses it as long
            // as there is no current theme file.
            return true;
        }
        LOG.error("Failed to prepare theme cache directory for '{}': {}", id, error.what());
        return false;
    }
}

}

// The fallback is for a missing key only. A key that is present with an empty text returns that
// empty text.
std::string Theme::color(std::string_view key, std::string_view fallback) const
{
    const auto found = colors.find(key);
    return found == colors.end() ? std::string(fallback) : found->second;
}

int Theme::size(std::string_view key) const
{
    const auto found = sizes.find(key);
    return found == sizes.end() ? 0 : found->second;
}

// Built once, on the first call. Its keys are also the list of what a theme file may set: colours,
// sizes and spacings without an entry here are ignored when a file is merged. A new key for theme
// files has to be added here first.
const Theme& default_theme()
{
    static const Theme theme = [] {
        Theme built_in;
        built_in.colors = {
            {"bg", "#FAFBFC"},
            {"content_bg", "#F6F7F8"},
            {"card", "#FFFFFF"},
            {"border", "#E6E9EC"},
            {"text", "#2E3A40"},
            {"text_muted", "#5B6B73"},
            {"primary", "#38A4B4"},
            {"primary_hover", "#2E8A98"},
            {"primary_soft", "#70BFCB"},
            {"secondary", "#2E3A40"},
            {"secondary_hover", "#1f272c"},
            {"secondary_text", "#FFFFFF"},
            {"button", "#70BFCB"},
            {"button_text", "#FFFFFF"},
            {"button_hover", "#5AACBC"},
            {"button_secondary", "#9CA3AF"},
            {"button_secondary_hover", "#6B7280"},
            {"success", "#10B981"},
            {"success_bg", "#D1FAE5"},
            {"error", "#EF4444"},
            {"error_bg", "#FEE2E2"},
            {"warning", "#F59E0B"},
            {"warning_bg", "#FEF3C7"},
            {"info", "#3B82F6"},
            {"info_bg", "#DBEAFE"},
            {"toolbar_bg", "#F1F3F5"},
            {"titlebar_bg", "#FFFFFF"},
            {"titlebar_border", "#70BFCB"},
            {"table_header_bg", "#70BFCB"},
            {"table_header_text", "#FFFFFF"},
            {"summary_bg", "#F9FAFB"},
            {"dashboard_card_bg", "#FFFFFF"},
            {"dashboard_card_border", "#E5E7EB"},
            {"dashboard_icon_bg", "#EFF6FF"},
            {"dropdown_bg", "#F6F7F8"},
            {"dropdown_text", "#2E3A40"},
            {"dropdown_button_bg", "#F6F7F8"},
            {"dropdown_button_hover", "#ECEFF2"},
            {"dropdown_border", "#D4D9DE"},
            {"dropdown_menu_bg", "#F6F7F8"},
            {"dropdown_menu_hover", "#ECEFF2"},
        };
        built_in.sizes = {
            {"header_height", 58},
            {"toolbar_height", 46},
            {"radius", 10},
            {"button_height", 22},
            {"entry_height", 26},
            {"checkbox_size", 18},
            {"font_base", 12},
            {"font_header", 14},
            {"font_small", 10},
            {"dialog_min_width", 600},
            {"dialog_min_height", 400},
            {"dialog_input_height", 32},
            {"dialog_button_height", 32},
        };
        built_in.spacing = {{"pad_x", 8}, {"pad_y", 6}, {"card_padding", 12}, {"section_spacing", 16}};
        for (const char* icon : {"save", "load", "open", "pdf", "reset", "add", "delete", "up", "down",
                 "edit", "folder", "image"})
            built_in.icons[icon] = fmt::format("icons/{}.png", icon);
        return built_in;
    }();
    return theme;
}

// Trims and lowers the id before comparing, so " Corporate Theme " becomes "default". An unknown
// id comes back trimmed and in lower case, and its folder is looked up by that spelling.
std::string normalize_theme_id(std::string_view theme_id)
{
    const std::string id = to_lower(trimmed(theme_id));
    for (const char* name : {"", "(default)", "light", "light theme", "corporate", "corporate theme"}) {
        if (id == name)
            return "default";
    }
    return id == "dark theme" ? "dark" : id;
}

Theme normalize_theme(const Json& raw, std::string_view hint)
{
    // Starts from the built-in theme, so a file may leave out whatever it likes. Content that is
    // not a JSON object gives the built-in theme under the hint's name, without derived colours.
    Theme theme = default_theme();
    theme.name = normalize_theme_id(hint);
    if (!raw.is_object())
        return theme;

    // The text may stand at the top or under "metadata"; if neither has one, the target keeps its
    // value.
    const auto take_text = [&](const char* key, std::string& target) {
        if (const std::string text = first_text(raw, {key, std::string("metadata.") + key}); !text.empty())
            target = text;
    };
    if (const std::string name = text_at(raw, "name"); !name.empty())
        theme.name = name;
    take_text("version", theme.version);
    take_text("description", theme.description);

    merge_colors(theme, object_at(raw, "colors"));
    merge_sizes(theme, raw);
    merge_assets(theme, object_at(raw, "assets"));
    // Has to come after the name, which `pick_mode` reads, and before the derived colours, which
    // depend on the mode.
    theme.mode = pick_mode(theme, raw, normalize_theme_id(hint));
    if (const std::string color_theme = trimmed_at(raw, "appearance.color_theme"); !color_theme.empty())
        theme.color_theme = color_theme;
    add_derived_colors(theme);
    return theme;
}

Theme load_theme(std::string_view theme_id)
{
    const std::string id = normalize_theme_id(theme_id);
    // Kept before the folder is looked up, so a later `load_theme()` uses this id even if no such
    // theme exists. The copy of the current theme is not touched.
    in_memory_theme_id() = id;
    const fs::path folder = find_theme_folder(id);
    return normalize_theme(folder.empty() ? Json() : read_theme_file(folder / THEME_FILE), id);
}

Theme load_theme()
{
    // The copy made by `set_theme` comes first. If it is missing or holds no JSON object, the id
    // in memory decides. The copy is named "current" unless its file gives a name.
    if (const Json current = read_theme_file(current_theme_folder() / THEME_FILE); current.is_object())
        return normalize_theme(current, CURRENT);
    const std::string& id = in_memory_theme_id();
    const fs::path folder = find_theme_folder(id);
    return folder.empty() ? default_theme() : normalize_theme(read_theme_file(folder / THEME_FILE), id);
}

ThemeAppearance get_theme_appearance(std::string_view theme_id)
{
    // With an id this goes through `load_theme(theme_id)` and so changes the id in memory as well.
    const Theme theme = theme_id.empty() ? load_theme() : load_theme(theme_id);
    return {theme.mode, theme.color_theme};
}

bool set_theme(std::string_view theme_id)
{
    const std::string id = normalize_theme_id(theme_id);
    // Both lines come before the work on files, since some of the ways out below answer true
    // without having written a file.
    in_memory_theme_id() = id;
    color_cache().valid = false;
    if (const auto answer = prepare_current_folder(id))
        return *answer;

    try {
        // The default theme is current when there is no copy: after the removal `load_theme()`
        // falls back to the id in memory, which is "default" at each start too. Removing a file
        // that is not there is no error, so this can be repeated.
        if (id == "default") {
            fs::remove(current_theme_folder() / THEME_FILE);
            fs::remove_all(current_theme_folder() / "icons");
            return true;
        }
        const fs::path folder = find_theme_folder(id);
        if (folder.empty()) {
            LOG.error("Theme not found: {}", id);
            return false;
        }
        copy_to_current(folder);
        return true;
    } catch (const std::system_error& error) {
        // This handler must stand before the one for `std::exception`, which would otherwise take
        // the denied writes too and turn them into failures.
        if (!is_denied(error)) {
            LOG.error("Failed to set theme '{}': {}", id, error.what());
            return false;
        }
        LOG.warning(
            "Theme cache write denied for '{}'; startup/settings theme id remains effective via in-memory "
            "fallback: {}",
            id, error.what());
        return true;
    } catch (const std::exception& error) {
        LOG.error("Failed to set theme '{}': {}", id, error.what());
        return false;
    }
}

// Asks for the file's write time on each call but reads the theme again only when the id, path or
// time has changed or `set_theme` has cleared the cache. The fallback also answers for derived
// colours while the plain built-in theme is in use, which has no "bg_app", for example.
std::string get_theme_color(std::string_view color_key, std::string_view fallback)
{
    std::error_code missing;
    const fs::path file = current_theme_folder() / THEME_FILE;
    const fs::file_time_type time = platform::write_time(file, missing);
    ColorCache& cache = color_cache();
    if (!cache.valid || cache.id != in_memory_theme_id() || cache.file != file || cache.time != time)
        cache = {true, in_memory_theme_id(), file, time, load_theme()};
    return cache.theme.color(color_key, fallback);
}

}
