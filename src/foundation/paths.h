#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Where things are. Everything the program writes lies under one folder of the user, everything it only reads
// beside the program. Nothing is cached: each call looks at the environment anew.
namespace orvedo {

inline constexpr const char* APP_NAME = "Orvedo";
inline constexpr const char* APPDATA_ENV = "LOCALAPPDATA";

std::filesystem::path get_appdata_root();
// The folder that holds the program's resources; the executable stands in it or below it.
std::filesystem::path get_project_root();
// False when the program runs from a build tree.
bool is_packaged();

// Creates the folders of a fresh user; throws when one cannot be made.
void ensure_app_dirs();

// The local database, whatever the operating mode: which one is in use says the binding context.
std::filesystem::path get_db_path();
std::filesystem::path get_data_dir();
std::filesystem::path get_sales_root();
std::filesystem::path get_snapshots_dir();
std::filesystem::path get_exports_root();
std::filesystem::path get_pdfs_root();
std::filesystem::path get_logs_root();
std::filesystem::path get_config_dir();
std::filesystem::path get_config_path(); // config/settings.json

// These create their folder when asked and throw when that fails.
std::filesystem::path get_db_backup_dir();
std::filesystem::path get_migrations_dir();
std::filesystem::path get_temp_root();

// Read-only files beside the program; the path is answered whether or not the file exists.
std::filesystem::path get_resource_path(const std::filesystem::path& relative_path);
std::filesystem::path get_help_system_root();
std::filesystem::path get_help_index_path(std::string_view lang = "de");

std::filesystem::path get_build_manifest_path();
std::optional<Json> read_build_manifest();

// Called by nothing yet: files of documents are kept by `sales/files/artifact_store.h`.
std::filesystem::path get_offers_dir();
std::filesystem::path get_ocs_dir();
std::filesystem::path get_pdfs_dir(std::string_view doc_type); // this one and the next create it
std::filesystem::path get_xrechnung_xml_dir();
std::optional<std::filesystem::path> get_legacy_data_dir();
std::optional<std::filesystem::path> normalize_path(std::string_view path); // nothing for an empty text

}
