#pragma once

// Called by nothing yet: the program takes `foundation/json_file.h` and `platform/file.h`.

#include "foundation/json.h"

#include <filesystem>
#include <optional>

// File operations for callers that only want to know whether it worked; why it did not stands in the log.
namespace orvedo {

bool atomic_write_json(const std::filesystem::path& path, const Json& value);
std::optional<Json> atomic_read_json(const std::filesystem::path& path);
// A failed copy leaves the target as it was.
bool safe_copy_file(const std::filesystem::path& source, const std::filesystem::path& target);

}
