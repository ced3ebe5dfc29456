#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo {

struct UnzipLimits {
    std::vector<std::string> extensions; // such as ".xml"; other files are left out. Empty: every file
    std::uint64_t megabytes = 500;
    std::uint64_t entries = 20'000;
};

// Unpacks a ZIP file from outside into the folder. Refuses the whole archive for a name that leads out of the
// folder or hides a file, and counts the bytes that it writes instead of trusting the archive. The files
// become read-only. False when anything was refused or failed: the log says why, and no file of it stays.
bool safe_extract_zip(const std::filesystem::path& zip_path, const std::filesystem::path& target,
    const UnzipLimits& limits = {});

bool is_safe_entry_name(std::string_view name);

// Deletes files below the folder that are older; answers how many.
int cleanup_temp_files(const std::filesystem::path& folder, double max_age_hours = 24.0);

}
