/*
 * Looks for the generator's folder in three places and accepts one only if the expected subfolders
 * and a main source are there. Each candidate goes through find_generator, and the first that
 * passes is the answer. ensure_generator_in_path then enters the parent of that folder into the
 * caller's list.
 */
#include "foundation/settings/generator_root.h"

#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "platform/identity.h"

#include <algorithm>

namespace orvedo {

namespace {

namespace fs = std::filesystem;

const Logger LOG("generator_root");

constexpr const char* FOLDER = "xml_generator";

bool holds_main_source(const fs::path& folder)
{
    std::error_code error;
    // With the error code, a folder that cannot be opened gives an empty range and so false, not
    // an exception.
    const auto files = fs::directory_iterator(folder, error);
    // Compares the name without its extension, whatever the extension is.
    return std::any_of(begin(files), end(files),
        [](const fs::directory_entry& file) { return file.path().stem() == "generator"; });
}

// The generator in this folder, or the folder itself when it is the generator.
std::optional<fs::path> find_generator(const std::optional<fs::path>& folder)
{
    if (!folder)
        return std::nullopt;
    std::error_code error;
    // For "/work" this tries "/work/xml_generator" and, if that is no folder, "/work" itself. A
    // folder already named xml_generator is not searched for another one inside it.
    const bool below = folder->filename() != FOLDER && fs::is_directory(*folder / FOLDER, error);
    auto root = below ? *folder / FOLDER : *folder;
    for (const char* part : {"spec", "ui", "xsd_driven"})
        if (!fs::is_directory(root / part, error))
            return std::nullopt;
    return holds_main_source(root / "xsd_driven") ? std::optional(std::move(root)) : std::nullopt;
}

std::optional<fs::path> configured_folder()
{
    try {
        // Opening the store may create folders and the settings file, and may throw; a failure
        // here only means that no folder is configured.
        return normalize_path(SettingsStore(get_config_path()).get_generator_path());
    } catch (const std::exception& error) {
        LOG.warning("Generator path not read: {}", error.what());
        return std::nullopt;
    }
}

}

std::optional<fs::path> get_generator_root()
{
    if (auto root = find_generator(normalize_path(platform::environment("GENERATOR_ROOT"))))
        return root;
    if (auto root = find_generator(get_project_root()))
        return root;
    // Last, so that the settings are opened only when the two other places have failed.
    return find_generator(configured_folder());
}

bool ensure_generator_in_path(std::vector<fs::path>& module_folders)
{
    const auto root = get_generator_root();
    if (!root)
        return false;
    const auto folder = root->parent_path();
    // A folder already listed keeps its position; paths are compared as they are written.
    if (std::find(module_folders.begin(), module_folders.end(), folder) == module_folders.end())
        module_folders.insert(module_folders.begin(), folder);
    return true;
}

}
