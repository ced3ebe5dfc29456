#pragma once

#include <filesystem>

namespace orvedo {

// Copies a file with its time beside the target and renames it over it: a reader finds the whole old file or
// the whole new one. The folder is created. Throws std::filesystem::filesystem_error or std::system_error.
void copy_file_atomic(const std::filesystem::path& source, const std::filesystem::path& target);

}
