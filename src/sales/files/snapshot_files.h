#pragma once

// Called by nothing yet: the program keeps documents by `sales/store/sales_repository.h`.

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>

// Single copies of documents as files of their own, which no list shows.
namespace orvedo::sales {

// Answers the written file, which replaces no earlier one; empty when that failed.
std::filesystem::path save_snapshot(const std::string& doc_id, const Json& snapshot);
std::optional<Json> load_snapshot(const std::filesystem::path& path);

}
