#pragma once

// Called by nothing yet.

#include <cstdint>
#include <filesystem>
#include <string>

namespace orvedo {

struct FolderSize {
    std::uintmax_t size_bytes = 0;
    double size_mb = 0.0;
    int file_count = 0;
    int dir_count = 0;
    std::string error; // why nothing was counted; empty when all went well, also for a missing folder
};

// Everything below the folder; links are not followed.
FolderSize get_directory_size(const std::filesystem::path& folder);
// 0 when the file cannot be read.
double get_file_size_mb(const std::filesystem::path& path);

}
