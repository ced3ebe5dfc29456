/*
 * Reads, writes, moves and resolves files through POSIX calls. write_file_atomic and
 * create_exclusive first fill a temporary file in the target's own folder, because rename and link
 * do not work across file systems, and then give it the final name in one step. Failures are
 * reported through errno, so it has to be read or saved before a later call overwrites it.
 */
#include "platform/file.h"

#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>

namespace orvedo::platform {

namespace {

// Reads errno itself, so the caller must bring it here unchanged.
[[noreturn]] void fail(const std::filesystem::path& path)
{
    throw std::system_error(errno, std::generic_category(), path.string());
}

bool write_all(int file, std::string_view content)
{
    while (!content.empty()) {
        const auto written = ::write(file, content.data(), content.size());
        if (written < 0) {
            // A signal came before anything was written, so the same piece is tried again.
            if (errno == EINTR)
                continue;
            return false;
        }
        // write may take less than it was given: with 4 of 10 bytes written, the next round offers
        // the other 6.
        content.remove_prefix(static_cast<size_t>(written));
    }
    return true;
}

Created create_new(const std::filesystem::path& path, std::string_view content)
{
    // O_EXCL makes the check and the creation one step, so only one of two callers gets the file.
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file < 0)
        return errno == EEXIST ? Created::exists : Created::failed;
    const bool written = write_all(file, content);
    // close comes first in the condition so that it runs after a failed write, too. It can itself
    // report a late write error, and then the file is removed as well.
    if (::close(file) == 0 && written)
        return Created::yes;
    ::unlink(path.c_str());
    return Created::failed;
}

std::filesystem::path temporary_beside(const std::filesystem::path& path)
{
    static std::atomic<unsigned> counter = 0;
    // The process id keeps processes apart, the counter the calls within one: "a.txt" may become
    // ".a.txt.4711.3.tmp".
    return path.parent_path()
        / ("." + path.filename().string() + "." + std::to_string(::getpid()) + "." + std::to_string(++counter)
            + ".tmp");
}

}

FileContent read_file(const std::filesystem::path& path)
{
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) {
        // ENOTDIR means that a file stands where the path needs a folder, so nothing can exist
        // there. Other errors, such as denied access, must not look like a missing file.
        const auto status = errno == ENOENT || errno == ENOTDIR ? FileContent::Status::missing
                                                                : FileContent::Status::unreadable;
        return {status, {}, std::generic_category().message(errno)};
    }
    FileContent content{FileContent::Status::ok, {}, {}};
    char buffer[64 * 1024];
    for (;;) {
        const auto got = ::read(file, buffer, sizeof buffer);
        if (got < 0 && errno == EINTR)
            continue;
        // Replaces the whole result, so that the text read so far is not taken for the full
        // content.
        if (got < 0)
            content = {FileContent::Status::unreadable, {}, std::generic_category().message(errno)};
        if (got <= 0)
            break;
        content.text.append(buffer, static_cast<size_t>(got));
    }
    ::close(file);
    return content;
}

void write_file_atomic(const std::filesystem::path& path, std::string_view content, Access access)
{
    if (path.has_parent_path())
        std::filesystem::create_directories(path.parent_path());
    const auto temporary = temporary_beside(path);
    // Given at creation, so that an owner_only file is at no moment readable by others.
    const mode_t mode = access == Access::owner_only ? 0600 : 0644;
    const int file = ::open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (file < 0)
        fail(temporary);
    // Without fsync before the rename, a system crash could leave the new name on a file whose
    // data never reached the disk.
    const bool written = write_all(file, content) && ::fsync(file) == 0;
    const int error = errno;
    // The order matters: close runs in every case, rename only after everything before it has
    // succeeded.
    if (::close(file) != 0 || !written || ::rename(temporary.c_str(), path.c_str()) != 0) {
        // If writing went well, close or rename has failed and errno is current; otherwise close
        // may have changed it and the saved value counts.
        const int reason = written ? errno : error;
        ::unlink(temporary.c_str());
        // unlink may have changed errno, which fail reads.
        errno = reason;
        fail(path);
    }
}

void replace_file(const std::filesystem::path& from, const std::filesystem::path& to)
{
    if (::rename(from.c_str(), to.c_str()) != 0)
        fail(to);
}

void rename_path(const std::filesystem::path& from, const std::filesystem::path& to, std::error_code& error)
{
    std::filesystem::rename(from, to, error);
}

std::filesystem::file_time_type write_time(const std::filesystem::path& path, std::error_code& error)
{
    return std::filesystem::last_write_time(path, error);
}

// Put in place complete: a process that dies meanwhile leaves no lock without its holder behind.
Created create_exclusive(const std::filesystem::path& path, std::string_view content)
{
    // Only a shortcut that saves the temporary file; the link below decides.
    if (::access(path.c_str(), F_OK) == 0)
        return Created::exists;
    const auto temporary = temporary_beside(path);
    // Even `exists` counts as failed here, since it speaks of the temporary name and not of the
    // target.
    if (const auto created = create_new(temporary, content); created != Created::yes)
        return Created::failed;
    // link fails with EEXIST when the name is taken, where rename would replace the file. Removing
    // the temporary name afterwards leaves the content under the new one.
    const int error = ::link(temporary.c_str(), path.c_str()) == 0 ? 0 : errno;
    ::unlink(temporary.c_str());
    if (error == 0 || error == EEXIST)
        return error == 0 ? Created::yes : Created::exists;
    const bool knows_no_links = error == EPERM || error == EOPNOTSUPP || error == ENOSYS || error == EMLINK;
    // Without hard links the file is created directly, still exclusively through O_EXCL.
    return knows_no_links ? create_new(path, content) : Created::failed;
}

std::filesystem::path absolute_path(const std::filesystem::path& path)
{
    // Works on the names alone: "/a/b/../c" becomes "/a/c", even if b is a link.
    return std::filesystem::absolute(path).lexically_normal();
}

bool is_absolute_path(const std::filesystem::path& path)
{
    return path.is_absolute();
}

std::filesystem::path canonical_path(const std::filesystem::path& path)
{
    std::error_code error;
    const auto resolved = std::filesystem::weakly_canonical(path, error);
    return error ? absolute_path(path) : resolved;
}

std::optional<std::filesystem::path> link_target(const std::filesystem::path& path)
{
    std::error_code error;
    if (!std::filesystem::is_symlink(path, error))
        return std::nullopt;
    // canonical needs an existing target, so a broken link gives nothing.
    auto target = std::filesystem::canonical(path, error);
    return error ? std::nullopt : std::optional(std::move(target));
}

bool is_folder_writable(const std::filesystem::path& folder)
{
    // Creating an entry in a folder takes the right to search it as well as to write it.
    return ::access(folder.c_str(), W_OK | X_OK) == 0;
}

}
