/*
 * Empties the application data folder by moving the program's folders into a new one named after
 * the time. hard_reset first asks reason_to_refuse, closes the log files, has move_all rename the
 * folders and only then deletes logs and caches among the moved data. If a rename fails, move_back
 * returns what has already gone. Failures come back as text in the result.
 */
#include "upkeep/reset.h"

#include "foundation/files/archive.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "team_checkout/state/checkout_state.h"

#include <vector>

namespace orvedo::upkeep {

namespace fs = std::filesystem;

namespace {

const Logger LOG("reset");

constexpr const char* PROGRAM_LOG = "rc1_startup.log"; // open since the start
constexpr const char* FOLDERS[] = {"data", "logs", "exports", "config"};
// Paths below the folder with the moved data. They are deleted only after the last move has
// succeeded, so a failed move costs none of them.
constexpr const char* NOT_KEPT[] = {"logs", "data/logs", "data/temp", "data/xr_bundles/cache"};

// Changes in a working copy that the team's database does not have yet.
bool has_team_checkout()
{
    const auto base = get_data_dir() / "team_checkout";
    if (!fs::exists(base))
        return false;
    for (const auto& folder : fs::directory_iterator(base)) {
        const team_checkout::TeamCheckoutStateService state(folder.path() / "checkout_state.json");
        if (state.is_workspace_ready(state.read_checkout_state()))
            return true;
    }
    return false;
}

std::string reason_to_refuse(const fs::path& root)
{
    // On Windows "C:\" has two parts, the drive and the root directory, and is refused, while
    // "C:\Orvedo" has three and passes. An empty path has none.
    if (std::distance(root.begin(), root.end()) < 3)
        return "AppData Root unplausibel.";
    if (has_team_checkout())
        return "Ein Team-Checkout ist aktiv. Bitte zuerst abschließen oder verwerfen.";
    // Only the path counts, not whether the shared database is switched on, since the file would
    // be moved away in either case.
    const auto shared_db = SettingsStore(get_config_path()).get_shared_db_settings().db_path;
    if (!shared_db.empty() && is_inside(to_path(shared_db), root))
        return "Die gemeinsame Datenbank liegt in den Daten dieses Programms und ginge dem Team verloren: "
            + shared_db;
    return {};
}

using Folders = std::vector<std::string>;

// Undoes the renames of move_all. It goes on after a failure and names the folders left behind
// together, so that the user knows where their data is.
void move_back(const fs::path& root, const fs::path& kept_in, const Folders& folders)
{
    Folders left;
    for (const auto& folder : folders) {
        std::error_code error;
        // Whoever has asked for a path meanwhile has made the folder anew.
        if (fs::exists(root / folder))
            platform::rename_path(root / folder, kept_in / (folder + "_neu"), error);
        platform::rename_path(kept_in / folder, root / folder, error);
        if (error)
            left.push_back(folder);
    }
    if (!left.empty())
        throw std::runtime_error("Diese Ordner konnten nicht an ihren Platz zurück: " + join(left, ", ")
            + ". Sie liegen vollständig in " + from_path(kept_in));
    // remove deletes a directory only when it is empty, so kept_in stays if a folder set aside,
    // such as "config_neu", lies in it.
    std::error_code ignored;
    fs::remove(kept_in, ignored);
}

void move_all(const fs::path& root, const fs::path& kept_in)
{
    Folders moved;
    try {
        fs::create_directories(kept_in);
        for (const char* folder : FOLDERS)
            if (fs::exists(root / folder)) {
                platform::rename_path(root / folder, kept_in / folder);
                // Noted after the rename, so that move_back gets just the folders that have really
                // moved.
                moved.emplace_back(folder);
            }
    } catch (const fs::filesystem_error& error) {
        // If this throws, its message takes the place of the one below, which would then be
        // untrue.
        move_back(root, kept_in, moved);
        throw std::runtime_error(
            "Es wurde nichts verändert, weil sich dieser Ordner nicht verschieben lässt:\n"
            + from_path(error.path1()) + "\n\nBitte schließen Sie Programme, die Dateien daraus benutzen ("
            + error.code().message() + ").");
    }
}

}

ResetResult hard_reset()
{
    const auto root = get_appdata_root();
    try {
        if (const auto reason = reason_to_refuse(root); !reason.empty())
            return {.error = reason};
        // Its name is not among FOLDERS, so a later reset leaves this folder where it is.
        const auto kept_in = root / ("reset_" + file_stamp());
        close_log_files(); // an open file keeps its folder from being moved
        try {
            move_all(root, kept_in);
        } catch (...) {
            // Opened again before the exception goes on, so that the error logged below has a file
            // to go to.
            add_log_file(get_logs_root() / PROGRAM_LOG);
            throw;
        }
        for (const char* folder : NOT_KEPT)
            try {
                // A folder that cannot be deleted does not undo the reset: it is logged and the
                // next one is tried.
                remove_tree(kept_in / folder);
            } catch (const fs::filesystem_error& error) {
                LOG.warning("Left after the reset: {}", error.what());
            }
        return {.ok = true, .kept_in = kept_in};
    } catch (const std::exception& error) {
        LOG.error("Reset failed: {}", error.what());
        return {.error = error.what()};
    }
}

}
