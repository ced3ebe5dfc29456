/*
 * Works out how veraPDF is started, as a list of tokens with the program first.
 * resolve_verapdf_command tries its sources in a fixed order and takes the first that yields
 * something: the embedded JAR if switched on, the setting, the environment variable, the search
 * path and the usual install folders. What it looked at is noted along the way in
 * checked_locations. A command from the setting or the variable is taken without a look at the
 * disk; whether it can be run is what command_exists tells afterwards.
 */
#include "pdf/files/verapdf_command.h"

#include "foundation/job_runner.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "platform/process.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace orvedo::pdf {

namespace {

namespace fs = std::filesystem;
using Tokens = std::vector<std::string>;

constexpr const char* COMMAND_VARIABLE = "ORVEDO_VERAPDF_CMD";
constexpr const char* EMBEDDED_VARIABLE = "ORVEDO_VERAPDF_EMBEDDED";
constexpr const char* EMBEDDED_FOLDER = "app/resources/verapdf";
// The order is the order of the search, and the first name also stands in when nothing is found.
constexpr const char* PROGRAM_NAMES[] = {"verapdf.bat", "verapdf.cmd", "verapdf.exe", "verapdf"};

constexpr const char* HOME_PLACES[] = {"verapdf/verapdf.bat", "verapdf/verapdf.cmd", "verapdf/verapdf.exe",
    "verapdf/bin/verapdf.bat", "verapdf/bin/verapdf.cmd", "veraPDF/verapdf.bat", "veraPDF/verapdf.cmd",
    "veraPDF/verapdf.exe", "veraPDF/bin/verapdf.bat", "veraPDF/bin/verapdf.cmd"};
constexpr const char* ROOT_PLACES[] = {"veraPDF/verapdf.bat", "veraPDF/verapdf.cmd", "veraPDF/verapdf.exe",
    "veraPDF/bin/verapdf.bat", "veraPDF/bin/verapdf.cmd", "verapdf-greenfield/verapdf.bat"};
// For folders directly below an install root whose names start with "verapdf" in any case, so a
// version number behind it does no harm.
constexpr const char* FOLDER_PLACES[]
    = {"verapdf.bat", "verapdf.cmd", "verapdf.exe", "bin/verapdf.bat", "bin/verapdf.cmd", "bin/verapdf.exe"};

bool is_on(const std::string& switch_text)
{
    const auto text = to_lower(trimmed(switch_text));
    return text == "1" || text == "on" || text == "yes" || text == "true";
}

std::string lower_name(const fs::path& path)
{
    return to_lower(from_path(path.filename()));
}

Tokens java_command(const std::string& jar)
{
    return {"java", "-jar", jar};
}

Tokens parse_command(const std::string& text)
{
    auto tokens = split_command(trimmed(text));
    // Text with nothing but empty tokens ends as an empty list, which resolve_verapdf_command
    // takes as not set.
    std::erase_if(tokens, [](const auto& token) { return token.empty(); });
    // A JAR can't be started by itself: "tools/verapdf.jar" becomes "java -jar tools/verapdf.jar".
    if (!tokens.empty() && to_lower(tokens[0]).ends_with(".jar"))
        return java_command(tokens[0]);
    return tokens;
}

std::string preview(const Tokens& tokens)
{
    constexpr size_t SHOWN = 4;
    Tokens shown(tokens.begin(), tokens.begin() + std::min(tokens.size(), SHOWN));
    // Of the program only the file name is shown: "C:\Tools\verapdf.bat" becomes "verapdf.bat".
    // Without a separator find_last_of gives npos, and npos + 1 is 0, so the whole name stays.
    if (!shown.empty())
        shown[0] = shown[0].substr(shown[0].find_last_of("/\\") + 1);
    return join(shown, " ") + (tokens.size() > SHOWN ? "..." : "");
}

std::optional<fs::path> embedded_jar()
{
    std::vector<fs::path> jars;
    std::error_code error;
    // If the folder is missing, the error code is set and the loop has nothing to walk through.
    for (const auto& entry : fs::recursive_directory_iterator(get_resource_path(EMBEDDED_FOLDER), error)) {
        const auto name = lower_name(entry.path());
        if (name.ends_with(".jar") && name.find("javadoc") == std::string::npos
            && name.find("sources") == std::string::npos)
            jars.push_back(entry.path());
    }
    if (jars.empty())
        return std::nullopt;
    // Folders are read in no certain order; sorting makes the choice the same each time. With
    // "a.jar" and "verapdf-cli.jar" the second is taken for its name, and without such a name the
    // first in the alphabet.
    std::sort(
        jars.begin(), jars.end(), [](const auto& a, const auto& b) { return lower_name(a) < lower_name(b); });
    const auto named = std::find_if(jars.begin(), jars.end(),
        [](const auto& jar) { return lower_name(jar).find("verapdf") != std::string::npos; });
    return named == jars.end() ? jars.front() : *named;
}

// Not the folders for downloads and documents: whatever lies there by chance must not be run.
std::vector<fs::path> install_roots()
{
    std::vector<fs::path> roots = {platform::home_folder()};
    const std::pair<const char*, const char*> variables[] = {{"LOCALAPPDATA", ""},
        {"ProgramFiles", "C:\\Program Files"}, {"ProgramFiles(x86)", "C:\\Program Files (x86)"}};
    for (const auto& [variable, otherwise] : variables) {
        const auto value = platform::environment(variable);
        // LOCALAPPDATA has no fallback and is left out when unset, while the two program folders
        // fall back to their usual paths.
        if (const auto root = value.empty() ? otherwise : value; !root.empty())
            roots.push_back(to_path(root));
    }
    return roots;
}

std::vector<fs::path> typical_places()
{
    std::vector<fs::path> places;
    for (const auto* place : HOME_PLACES)
        places.push_back(platform::home_folder() / place);
    const auto roots = install_roots();
    for (const auto& root : roots)
        for (const auto* place : ROOT_PLACES)
            places.push_back(root / place);
    // Roots that don't exist or can't be opened are passed over through the error code.
    std::error_code error;
    for (const auto& root : roots)
        for (const auto& entry : fs::directory_iterator(root, error))
            if (entry.is_directory(error) && lower_name(entry.path()).starts_with("verapdf"))
                for (const auto* place : FOLDER_PLACES)
                    places.push_back(entry.path() / place);

    std::set<std::string> seen;
    // insert reports false for a path seen before, and the later one goes. Upper and lower case
    // count as the same, so "verapdf/verapdf.bat" and "veraPDF/verapdf.bat" in the home folder are
    // one place. The order of the rest stays, as the first hit wins.
    std::erase_if(places, [&](const auto& place) { return !seen.insert(to_lower(from_path(place))).second; });
    return places;
}

// %NAME% and ${NAME} as the shells of both systems write them.
std::string with_variables(std::string text)
{
    const std::pair<std::string_view, std::string_view> marks[] = {{"%", "%"}, {"${", "}"}};
    // A variable that is unset or empty stays as written, and the search goes on one character
    // further. In "%A%B%" with only B set, the second percent sign therefore opens %B%, and the
    // result is "%A" followed by the value of B.
    for (const auto& [open, close] : marks)
        for (auto at = text.find(open); at != std::string::npos; at = text.find(open, at + 1)) {
            const auto end = text.find(close, at + open.size());
            if (end == std::string::npos)
                break;
            const auto name = text.substr(at + open.size(), end - at - open.size());
            if (const auto value = platform::environment(name.c_str()); !value.empty())
                text.replace(at, end + close.size() - at, value);
        }
    return text;
}

bool program_exists(const std::string& token)
{
    const auto name = with_variables(trimmed(replace_all(token, "\"", "")));
    std::error_code error;
    // A path is looked up on the disk, a bare name such as "java" on the search path as well.
    return !name.empty() && (fs::exists(expand_path(name), error) || platform::find_program(name));
}

}

VerapdfCommand resolve_verapdf_command()
{
    VerapdfCommand command;
    auto& checked = command.checked_locations;
    // Returns a copy of command with the notes made so far, so each note must be added before this
    // is called.
    const auto found = [&](Tokens tokens, const char* mode) {
        command.tokens = std::move(tokens);
        command.mode = mode;
        return command;
    };

    // Switched on but without a JAR, it goes on to the other sources.
    if (is_on(platform::environment(EMBEDDED_VARIABLE))) {
        checked.push_back("embedded:flag_enabled");
        if (const auto jar = embedded_jar()) {
            checked.push_back(fmt::format("embedded:{}", EMBEDDED_FOLDER));
            return found(java_command(from_path(*jar)), "embedded");
        }
        checked.push_back("embedded:not_found");
    }

    SettingsStore settings(get_config_path());
    // A setting that leads nowhere still ends the search here, and command_exists then says no to
    // it.
    if (auto tokens = parse_command(settings.get(settings::VERAPDF_COMMAND)); !tokens.empty()) {
        checked.push_back("settings:" + preview(tokens));
        return found(std::move(tokens), "settings");
    }
    auto tokens = parse_command(platform::environment(COMMAND_VARIABLE));
    checked.push_back(
        fmt::format("env:{}={}", COMMAND_VARIABLE, tokens.empty() ? "<empty>" : preview(tokens)));
    if (!tokens.empty())
        return found(std::move(tokens), "env_cmd");

    for (const auto* name : PROGRAM_NAMES) {
        const auto path = platform::find_program(name);
        checked.push_back(fmt::format("path:{}={}", name, path ? from_path(*path) : "not_found"));
        if (path)
            return found({from_path(*path)}, "path");
    }
    std::error_code error;
    for (const auto& place : typical_places()) {
        checked.push_back("typical:" + preview({from_path(place)}));
        if (fs::exists(place, error))
            return found({from_path(place)}, "typical_install");
    }
    // tokens is never empty, even now. find_verapdf goes by command_exists and not by this mode.
    return found({PROGRAM_NAMES[0]}, "not_found");
}

std::string normalized_verapdf_command(std::string_view typed)
{
    const auto text = trimmed(typed);
    const auto lower = to_lower(text);
    // This is already a command line; more quotes around it would make it a single token.
    if (lower.starts_with("java ") || text.starts_with('"'))
        return text;
    if (lower.ends_with(".jar"))
        return "java -jar \"" + text + "\"";
    const bool is_program = lower.ends_with(".bat") || lower.ends_with(".cmd") || lower.ends_with(".exe");
    // The text must end in the program's suffix: "C:\My Tools\verapdf.bat" gets quotes, while
    // "verapdf.bat --verbose" stays as typed, since its blank separates an argument.
    return is_program && text.find(' ') != std::string::npos ? "\"" + text + "\"" : text;
}

bool command_exists(const Tokens& tokens)
{
    if (tokens.empty())
        return false;
    const auto program = to_lower(tokens[0]);
    // That Java exists says nothing about the JAR, so both are looked up. This holds only with
    // "-jar" directly behind the program; with other options in between, Java alone is checked.
    if ((program == "java" || program == "java.exe") && tokens.size() > 2 && tokens[1] == "-jar") {
        std::error_code error;
        return program_exists(tokens[0]) && fs::exists(expand_path(with_variables(tokens[2])), error);
    }
    return program_exists(tokens[0]);
}

}
