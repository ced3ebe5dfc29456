#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Locations that depend on the operating mode. The binding in force answers first; before anything is bound,
// the settings file does.
namespace orvedo {

// The `shared_db` object of the settings file as it stands there; an empty object when there is none.
Json read_shared_db_settings_raw();

std::string get_operating_mode();
// Only in the two shared modes.
std::optional<std::filesystem::path> get_shared_db_path_optional();

// The local side of a team checkout, per team database.
std::filesystem::path get_team_checkout_root(std::string_view db_id);
std::filesystem::path get_team_checkout_state_path(std::string_view db_id);
// The empty database that is opened while a team-checkout binding is blocked.
std::filesystem::path get_failclosed_db_path(std::string_view db_id = {});
// What it says of documents is never true.
bool is_failclosed_db(const std::filesystem::path& db_path);

// The database that holds the records of the artifacts.
std::filesystem::path get_artifact_db_path();
std::filesystem::path get_artifacts_root();
std::filesystem::path get_document_attachments_root();
// The folders with `assets/logos` and `doc_assets`: in a team first the one beside its database, which all
// colleagues share, then this PC's own.
std::vector<std::filesystem::path> get_asset_roots();

// For a path that a row of a database names, which may lead to any server: whether it leads into the folder.
// The names are compared before a disk is asked.
bool leads_into(const std::filesystem::path& path, const std::filesystem::path& folder);
// Into the folders that the program fills on this PC and beside the bound database.
bool is_own_path(const std::filesystem::path& path);
// To a server, and there not into those folders.
bool is_strange_server(const std::filesystem::path& path);

// A team checkout has files beside its working copy and beside the team's database: one that is missing where
// it should be may lie at the other place. The folder is "artifacts" or "document_attachments".
std::optional<std::filesystem::path> find_checkout_file(std::string_view folder, std::string_view rel_path);

// Called by nothing yet: the files of a checkout are named by `team_checkout/workspace.h`.
std::filesystem::path get_team_checkout_db_path(std::string_view db_id);
std::filesystem::path get_team_checkout_dirty_journal_path(std::string_view db_id);
std::filesystem::path get_team_checkout_artifacts_root(std::string_view db_id);
std::filesystem::path get_team_checkout_attachments_root(std::string_view db_id);
// The mode under which artifacts are stored: local, or one of the two shared modes.
std::string get_artifact_storage_mode();

}
