#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::sales {

struct ArtifactMigrationEntry {
    std::string source_rel_or_abs; // as it stands in the database
    std::string target_rel;
    std::string snapshot_id;
    std::string kind;
    std::string action; // "migrated", "skipped", "missing" or "error"
    std::string hash;
    std::string message;
};

struct ArtifactMigrationReport {
    std::string timestamp;
    std::string source_db_path;
    std::string target_db_path;
    std::string source_root;
    std::string target_root;
    int total_found = 0;
    int migrated = 0;
    int skipped = 0; // already there with the same content
    Json missing = Json::array();
    Json errors = Json::array();
    std::string failure; // why the first file was not copied, in words for the user
    std::vector<std::string> warnings;
    std::vector<ArtifactMigrationEntry> entries;
    std::optional<std::filesystem::path> report_json_path;
    std::optional<std::filesystem::path> report_csv_path;
};

// Copies every file that the target database names from the local artifact folder to the shared one. Source
// files and existing target files stay as they are. Never throws; failures stand in the report. `go_on` hears
// before each file how many are done, and may end the run.
ArtifactMigrationReport migrate_db_linked_artifacts_to_shared_root(
    const std::filesystem::path& source_db_path, const std::filesystem::path& target_db_path,
    const std::filesystem::path& source_artifacts_root, const std::filesystem::path& target_artifacts_root,
    const std::function<bool(size_t done, size_t all)>& go_on = {});

}
