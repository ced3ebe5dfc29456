#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <mutex>

namespace orvedo {

// What stands in a JSON file. Only a missing file may be created anew: one that is there and cannot be
// read or understood holds somebody's data.
struct JsonFile {
    enum class Status { ok, missing, unreadable, damaged };

    Status status = Status::missing;
    Json value;
    std::string error;

    bool ok() const { return status == Status::ok; }
};

JsonFile read_json_file(const std::filesystem::path& path);

// Two-space indentation, non-ASCII as it is, through a temporary file. Throws std::system_error.
void write_json_file(const std::filesystem::path& path, const Json& value);

// Renames a damaged file to `name.damaged-<time>` and answers its new place; throws when that fails, and
// then nothing may be written at the old place.
std::filesystem::path keep_damaged_aside(const std::filesystem::path& path);

// One lock for all who read, change and write the same file in this process.
std::unique_lock<std::recursive_mutex> lock_file_changes(const std::filesystem::path& path);

}
