#pragma once

#include <filesystem>
#include <string>
#include <vector>

// Care for the local database: state, backup, restore. Never for a shared one.
namespace orvedo::database {

struct DbStatus {
    std::string db_type = "SQLite";
    std::filesystem::path db_path;
    bool exists = false;
    std::string schema_version = "n/a";
    std::string health = "MISSING"; // or "OK", "WARN", "ERROR"
    std::string last_migration = "n/a";
    std::vector<std::string> errors;
};

struct DbAdminResult {
    bool ok = false;
    std::string error; // for the user, when not ok
    std::vector<std::string> warnings; // about a file that can be used all the same
    std::filesystem::path backup_path; // also of the backup before a restore
    std::filesystem::path restored_to;
    // Another connection holds the database: the restore waits for the next start.
    bool restart_required = false;
    std::filesystem::path queued_marker;
    std::filesystem::path staged_path;
};

// Reads the whole file to check it.
DbStatus get_db_status();

// Into the backup folder unless another is given; the label becomes part of the name.
DbAdminResult create_backup(const std::string& label = {}, const std::filesystem::path& folder = {});

DbAdminResult validate_db_file(const std::filesystem::path& path);

// Whether the database, the local one unless a path is given, could be replaced now.
DbAdminResult check_db_lock(const std::filesystem::path& db_path = {});

// Replaces the local database after backing it up. Nothing is touched when that backup fails. The program
// should be started anew afterwards.
DbAdminResult restore_db(const std::filesystem::path& source);

}
