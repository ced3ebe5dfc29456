/*
 * Holds the file operations that are built from other calls of the file layer: a throwing rename
 * over the one with an error code, and the copying of files and folders. copy_folder walks down
 * the tree and hands each file to copy_file_with_time.
 */
#include "platform/file.h"

#include "platform/whole_file.h"

#include <cerrno>
#include <vector>

namespace orvedo::platform {

namespace {

[[noreturn]] void fail_to_read(const std::filesystem::path& path)
{
    // The reason comes from errno, so this must be called directly after the failed operation.
    throw std::filesystem::filesystem_error(
        "cannot read", path, std::error_code(errno, std::generic_category()));
}

}

void rename_path(const std::filesystem::path& from, const std::filesystem::path& to)
{
    std::error_code error;
    rename_path(from, to, error);
    if (error)
        throw std::filesystem::filesystem_error("cannot rename", from, to, error);
}

void copy_file_with_time(const std::filesystem::path& source, const std::filesystem::path& target)
{
    if (std::error_code unknown; std::filesystem::equivalent(source, target, unknown)) // it would be emptied
        throw std::filesystem::filesystem_error(
            "cannot copy onto itself", source, make_error_code(std::errc::file_exists));
    std::ifstream from(source, std::ios::binary);
    if (!from)
        fail_to_read(source);
    WholeFile to(target);
    std::vector<char> piece(1 << 20);
    // The last read mostly comes up short and counts as failed, but gcount() still tells what
    // arrived: 2.5 MiB are written as 1, 1 and 0.5 MiB.
    while (from.read(piece.data(), static_cast<std::streamsize>(piece.size())) || from.gcount() > 0)
        to.write({piece.data(), static_cast<size_t>(from.gcount())});
    // The end of the file sets only the eof and fail bits; the bad bit marks a real read error.
    if (from.bad())
        fail_to_read(source);
    to.finish();
    // The time comes last, because writing would change it again.
    std::filesystem::last_write_time(target, std::filesystem::last_write_time(source));
}

void copy_folder(const std::filesystem::path& source, const std::filesystem::path& target)
{
    std::filesystem::create_directories(target);
    for (const auto& entry : std::filesystem::directory_iterator(source)) {
        const auto copy = target / entry.path().filename();
        entry.is_directory() ? copy_folder(entry, copy) : copy_file_with_time(entry, copy);
    }
}

}
