#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <vector>

namespace orvedo::database {

// Both lie in the migrations folder.
inline constexpr const char* PENDING_RESTORE_MARKER = "pending_restore.json";
inline constexpr const char* LEGACY_MIGRATION_MARKER = "legacy_project_to_appdata_v1.done";

// What a start has done, for the log.
struct StartupActions {
    std::string project_root;
    std::vector<Json> actions; // each a record named after its step
    Json dirs = Json::object();
    std::string db_path;
    bool ok = true; // of the warm-up
};

struct StartupOptions {
    std::optional<std::filesystem::path> project_root;
    std::optional<std::filesystem::path> appdata_root;
    bool force_migration = false;
};

// What a full check finds wrong; empty for a sound database.
std::string find_damage(const std::filesystem::path& path);

// Brings the user's folder into a usable state before anything opens the database: folders, a restore that
// waited for this start, the database with its schema, the first master-data files and presets, and once the
// data of a database beside the program. Safe at every start; nothing of the user's is overwritten.
StartupActions bootstrap_appdata(const StartupOptions& options = {});

// Checks that the database opens and is whole. `ok` is false when not; nothing is thrown but for folders that
// cannot be made.
StartupActions startup_warmup(const StartupOptions& options = {});

}
