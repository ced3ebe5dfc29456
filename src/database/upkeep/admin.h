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
    // Only a damaged copy is at hand and the present database is no better: ask the user.
    bool damage_may_be_accepted = false;
    std::filesystem::path staged_path;
};

// Reads the whole file to check it.
DbStatus get_db_status();

// Into the backup folder unless another is given; the label becomes part of the name. Reads the copy to warn
// of damage, which it shares with the database.
DbAdminResult create_backup(const std::string& label = {}, const std::filesystem::path& folder = {});

DbAdminResult validate_db_file(const std::filesystem::path& path);

// Whether the database, the local one unless a path is given, could be replaced now.
DbAdminResult check_db_lock(const std::filesystem::path& db_path = {});

enum class DamagedCopy { refuse, accept };

// Replaces the local database by a checked copy of the file, after backing it up. Nothing is touched when
// either fails. A damaged file is refused; only when the database is damaged or missing too can the caller
// accept it. Bind the database anew afterwards.
DbAdminResult restore_db(const std::filesystem::path& source, DamagedCopy damaged = DamagedCopy::refuse);

}
