#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <vector>

namespace orvedo::database {

// In the migrations folder.
inline constexpr const char* LEGACY_MIGRATION_MARKER = "legacy_project_to_appdata_v1.done";

// What a start has done, for the log.
struct StartupActions {
    std::string project_root;
    std::vector<Json> actions; // each a record named after its step
    Json dirs = Json::object();
    std::string db_path;
    bool ok = true; // of the warm-up
    bool is_damaged = false; // the database, as the warm-up has found it
};

struct StartupOptions {
    std::optional<std::filesystem::path> project_root;
    std::optional<std::filesystem::path> appdata_root;
    bool force_migration = false;
};

// Brings the user's folder into a usable state before anything opens the database: folders, a restore that
// waited for this start, the database with its schema, the first master-data files and presets, and once the
// data of a database beside the program. Safe at every start; nothing of the user's is overwritten.
StartupActions bootstrap_appdata(const StartupOptions& options = {});

// What stayed in the database beside the program, because another record has its name here. Until it is
// forgotten: the user must hear of it once.
struct MergeLosses {
    std::filesystem::path source;
    std::vector<std::string> names;
};
MergeLosses read_merge_losses();
void forget_merge_losses();

// The database beside the program, when a start could not merge it with the user's own. Each start tries
// anew, but the user must hear of it only once: empty when it is merged or he knows.
std::filesystem::path read_refused_merge();
void forget_refused_merge();

// The database beside the program while the user has none of his own: the start could not take it over. Empty
// otherwise.
std::filesystem::path find_refused_first_database(const StartupOptions& options = {});
// The next start makes an empty database in its place.
void begin_without_first_database(const StartupOptions& options = {});

// Checks that the database opens and is whole. `ok` is false when not; nothing is thrown but for folders that
// cannot be made.
StartupActions startup_warmup(const StartupOptions& options = {});

}
