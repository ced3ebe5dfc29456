#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

namespace orvedo::platform {

// Reading tells a file that is not there from one that is there but cannot be read: only the first may be
// created anew.
struct FileContent {
    enum class Status { ok, missing, unreadable };

    Status status = Status::missing;
    std::string text;
    std::string error;

    bool ok() const { return status == Status::ok; }
};

FileContent read_file(const std::filesystem::path& path);

enum class Access { everyone, owner_only };

// Writes beside the target and renames over it, so that a reader finds the old or the new file, never a
// part. The folder is created when missing. Throws std::system_error; the old file is then untouched.
void write_file_atomic(
    const std::filesystem::path& path, std::string_view content, Access access = Access::everyone);

// Renames `from` over `to`; where a reader blocks the target it is tried again for a second.
void replace_file(const std::filesystem::path& from, const std::filesystem::path& to);

// Like std::filesystem::rename, for folders too, but as patient: a virus scanner reads what has just been
// unpacked, and Windows moves no folder out of which somebody reads.
void rename_path(const std::filesystem::path& from, const std::filesystem::path& to);
void rename_path(const std::filesystem::path& from, const std::filesystem::path& to, std::error_code& error);

// Like std::filesystem::last_write_time, which on Windows knows whole seconds only: two quick changes would
// look like one.
std::filesystem::file_time_type write_time(const std::filesystem::path& path, std::error_code& error);

enum class Created { yes, exists, failed };

// Creates the file with its content only when no file of that name exists, also on a network share.
Created create_exclusive(const std::filesystem::path& path, std::string_view content);

// Like std::filesystem's, but also for `\\server\share`, which GCC's takes for a folder of the local drive.
// "." and ".." are resolved by their names.
std::filesystem::path absolute_path(const std::filesystem::path& path);
bool is_absolute_path(const std::filesystem::path& path);

// Links resolved as far as the path exists.
std::filesystem::path canonical_path(const std::filesystem::path& path);

// A new file with the source's content and time: whole or not there. The copy of a read-only file can be
// written.
void copy_file_with_time(const std::filesystem::path& source, const std::filesystem::path& target);
// With all that lies in it, into a new folder.
void copy_folder(const std::filesystem::path& source, const std::filesystem::path& target);

// The folder to which a link or a junction leads; nothing for a real file or folder.
std::optional<std::filesystem::path> link_target(const std::filesystem::path& path);

bool is_folder_writable(const std::filesystem::path& folder);

}
