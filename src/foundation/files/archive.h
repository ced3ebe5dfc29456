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
    size_t longest_path = 0; // letters of an unpacked file's path; 0: whatever the system takes
};

struct UnzipResult {
    enum class Status {
        ok,
        missing,
        damaged,
        too_many_entries,
        too_large,
        unsafe_name,
        link,
        path_too_long,
        not_written
    };

    Status status = Status::ok;
    std::string message; // in German, for the user; empty when all went well
    size_t files = 0;

    explicit operator bool() const { return status == Status::ok; }
};

// Unpacks a ZIP file from outside into the folder, without hidden files. Refuses the whole archive for a name
// that leads out of the folder or a symbolic link, and counts the bytes that it writes instead of trusting
// the archive. The files become read-only. When anything was refused or failed, no file of the archive stays.
UnzipResult safe_extract_zip(const std::filesystem::path& zip_path, const std::filesystem::path& target,
    const UnzipLimits& limits = {});

bool is_safe_entry_name(std::string_view name);

// Every file below the folder, relative and with "/", in the order of their names.
std::vector<std::string> files_below(const std::filesystem::path& folder);

// Deletes a file or a folder with all it holds, read-only files too. A link goes as a link: what it leads to
// stays. Nothing happens when the path is missing; throws std::filesystem::filesystem_error when anything
// stays.
void remove_tree(const std::filesystem::path& path);

// Deletes files below the folder that are older; answers how many.
int cleanup_temp_files(const std::filesystem::path& folder, double max_age_hours = 24.0);

}
