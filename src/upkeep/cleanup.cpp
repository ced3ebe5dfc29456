/*
 * Frees disk space in the folders for logs, temporary files, backups and XRechnung bundles; the
 * functions share no state and can run in any order. A deletion that fails comes back as an error
 * code or as a caught filesystem_error, so the loops go on with the next entry. Only what really
 * went is added to the answer.
 */
#include "upkeep/cleanup.h"

#include "database/backups.h"
#include "foundation/files/archive.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"

#include <algorithm>
#include <vector>

namespace orvedo::upkeep {

namespace fs = std::filesystem;

namespace {

bool try_remove_tree(const fs::path& path)
{
    try {
        // symlink_status does not follow links, so a link whose target is gone still counts as
        // present and is removed.
        if (!fs::exists(fs::symlink_status(path)))
            return false;
        remove_tree(path);
        return true;
    } catch (const fs::filesystem_error&) {
        return false;
    }
}

// Copies the listing before anything is deleted, so that callers do not remove entries under a
// running iterator. A missing folder has no entries.
std::vector<fs::directory_entry> entries_of(const fs::path& folder)
{
    if (!fs::exists(folder))
        return {};
    return {fs::directory_iterator(folder), fs::directory_iterator()};
}

}

int cleanup_logs()
{
    int deleted = 0;
    std::error_code error;
    for (const auto& entry : entries_of(get_logs_root())) {
        if (entry.is_directory()) {
            for (const auto& file : fs::recursive_directory_iterator(entry))
                if (!file.is_directory())
                    deleted += fs::remove(file, error);
        } else if (entry.path().extension() == ".log") {
            // Emptied instead of removed, because the program may still hold the file open.
            fs::resize_file(entry, 0, error);
            deleted += !error;
        } else
            deleted += fs::remove(entry, error);
    }
    return deleted;
}

int cleanup_temp(double max_age_hours)
{
    return cleanup_temp_files(get_temp_root(), max_age_hours);
}

int cleanup_old_backups(int retention)
{
    auto backups = database::list_backups();
    // What leaves the list here is neither deleted below nor takes up a place in the retention.
    std::erase_if(backups,
        [](const auto& path) { return database::backup_time(path).empty() || database::was_replaced(path); });
    // The newest stand first. Of 12 backups a retention of 10 deletes the last 2; of 3 it deletes
    // none. A negative retention counts as 0.
    const size_t kept = std::clamp<size_t>(std::max(retention, 0), 0, backups.size());
    if (kept == backups.size() || !fs::exists(get_db_path()) || !database::find_damage(get_db_path()).empty())
        return 0;

    int deleted = 0;
    std::error_code error;
    for (auto backup = backups.begin() + kept; backup != backups.end(); ++backup) {
        deleted += fs::remove(*backup, error);
        for (const char* ending : {"-wal", "-shm"}) // beside the copy of a damaged database
            fs::remove(fs::path(*backup) += ending, error);
    }
    return deleted;
}

int cleanup_autogen()
{
    const auto active = try_get_active_bundle_name();
    int deleted = 0;
    // Without an active bundle there is nothing to spare, and all entries go.
    for (const auto& entry : entries_of(get_xr_autogen_root()))
        if (!active || entry.path() != get_xr_autogen_root(*active))
            deleted |= try_remove_tree(entry);
    return deleted;
}

int cleanup_bundle_cache()
{
    return try_remove_tree(get_xr_bundle_root() / "cache");
}

}
