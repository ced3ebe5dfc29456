/*
 * Reads, writes, moves and resolves files through Windows calls, where an open reader can block a
 * name. Moves go through move_patiently, which repeats a blocked one: write_file_atomic gets there
 * through replace_file, while create_exclusive calls it without the flag to replace. Both fill a
 * temporary file first and close it before the move, since a file opened without sharing cannot be
 * renamed. final_path resolves links for canonical_path and link_target. GetLastError has to be
 * read before a later call, such as a close or a delete, overwrites it.
 */
#include "platform/file.h"

#include "platform/wide_text.h"

#include <atomic>
#include <chrono>
#include <system_error>
#include <windows.h>

namespace orvedo::platform {

namespace {

// 20 attempts have 19 pauses of 50 ms between them, 950 ms in all.
constexpr int MOVE_ATTEMPTS = 20;
constexpr DWORD MOVE_PAUSE_MS = 50;

// The error is passed in because cleaning up between the failure and this call may change
// GetLastError.
[[noreturn]] void fail(DWORD error, const std::filesystem::path& path)
{
    throw std::system_error(static_cast<int>(error), std::system_category(), to_utf8(path.wstring()));
}

// Owns a file handle. It cannot be copied, since two owners would close the same handle twice.
class Handle {
public:
    explicit Handle(HANDLE handle) : handle_(handle) { }
    ~Handle() { close(); }
    Handle(const Handle&) = delete;
    Handle& operator=(const Handle&) = delete;

    bool valid() const { return handle_ != INVALID_HANDLE_VALUE; }
    HANDLE get() const { return handle_; }
    // May be called early and more than once: the handle is invalid afterwards, so the destructor
    // finds nothing to close.
    void close()
    {
        if (valid())
            CloseHandle(handle_);
        handle_ = INVALID_HANDLE_VALUE;
    }

private:
    HANDLE handle_;
};

bool write_all(HANDLE file, std::string_view content)
{
    while (!content.empty()) {
        // WriteFile takes its length as a 32-bit DWORD, so the content goes out in pieces of at
        // most 1 MiB: 2.5 MiB take at least three calls.
        const auto part = static_cast<DWORD>(std::min<size_t>(content.size(), 1 << 20));
        DWORD written = 0;
        if (!WriteFile(file, content.data(), part, &written, nullptr))
            return false;
        content.remove_prefix(written);
    }
    return true;
}

std::filesystem::path temporary_beside(const std::filesystem::path& path)
{
    static std::atomic<unsigned> counter = 0;
    // Process id and counter keep parallel writers apart: "a.txt" may become ".a.txt.812.1.tmp".
    return path.parent_path()
        / (L"." + path.filename().wstring() + L"." + std::to_wstring(GetCurrentProcessId()) + L"."
            + std::to_wstring(++counter) + L".tmp");
}

bool is_blocked(DWORD error)
{
    // A name whose deleted file is still open reports ERROR_ACCESS_DENIED. So does a real lack of
    // rights, which therefore also waits through all attempts.
    return error == ERROR_ACCESS_DENIED || error == ERROR_SHARING_VIOLATION;
}

// Whoever reads a file blocks its name for a while, also that of a deleted one.
DWORD move_patiently(const std::filesystem::path& from, const std::filesystem::path& to, DWORD flags)
{
    for (int attempt = 1;; ++attempt) {
        // MOVEFILE_WRITE_THROUGH returns only when the move has reached the disk. Whether an
        // existing target is replaced is up to the caller's flags.
        if (MoveFileExW(from.c_str(), to.c_str(), flags | MOVEFILE_WRITE_THROUGH))
            return ERROR_SUCCESS;
        const DWORD error = GetLastError();
        if (!is_blocked(error) || attempt == MOVE_ATTEMPTS)
            return error;
        Sleep(MOVE_PAUSE_MS);
    }
}

// A file or folder, without reading it.
HANDLE open_to_look_at(const std::filesystem::path& path)
{
    // Access 0 is enough to ask for path and times, and it gets past others who share nothing.
    // Folders can be opened only with FILE_FLAG_BACKUP_SEMANTICS. Links are followed to their
    // target.
    return CreateFileW(path.c_str(), 0, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
        OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr);
}

// Where the file or folder really lies; nothing when there is none.
std::optional<std::filesystem::path> final_path(const std::filesystem::path& path)
{
    const Handle file(open_to_look_at(path));
    std::wstring target(32768, L'\0');
    const DWORD length = file.valid() ? GetFinalPathNameByHandleW(
                             file.get(), target.data(), static_cast<DWORD>(target.size()), VOLUME_NAME_DOS)
                                      : 0;
    // 0 is a failure. A buffer that is too small returns the size needed, so only a smaller length
    // means that the path is complete.
    if (length == 0 || length >= target.size())
        return std::nullopt;
    target.resize(length);
    constexpr std::wstring_view NETWORK = L"\\\\?\\UNC\\";
    constexpr std::wstring_view LONG = L"\\\\?\\";
    // "\\?\UNC\server\share\a" becomes "\\server\share\a", and "\\?\C:\a" becomes "C:\a". The
    // network form is tested first because it begins with the other prefix, too.
    if (target.starts_with(NETWORK))
        return L"\\\\" + target.substr(NETWORK.size());
    return target.starts_with(LONG) ? target.substr(LONG.size()) : target;
}

}

FileContent read_file(const std::filesystem::path& path)
{
    // Sharing everything lets others write, rename or delete the file while it is read here.
    Handle file(
        CreateFileW(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
            nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr));
    if (!file.valid()) {
        const DWORD error = GetLastError();
        // ERROR_PATH_NOT_FOUND means that already a folder on the way is missing, so the file is
        // missing, too.
        const bool missing = error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND;
        return {missing ? FileContent::Status::missing : FileContent::Status::unreadable, {},
            std::system_category().message(static_cast<int>(error))};
    }
    FileContent content{FileContent::Status::ok, {}, {}};
    std::string buffer(64 * 1024, '\0');
    for (;;) {
        DWORD got = 0;
        // An error in the middle drops the text read so far, so that no part passes for the whole.
        if (!ReadFile(file.get(), buffer.data(), static_cast<DWORD>(buffer.size()), &got, nullptr))
            return {FileContent::Status::unreadable, {},
                std::system_category().message(static_cast<int>(GetLastError()))};
        // A successful read of 0 bytes is the end of the file.
        if (got == 0)
            return content;
        content.text.append(buffer.data(), got);
    }
}

void write_file_atomic(const std::filesystem::path& path, std::string_view content, Access)
{
    if (path.has_parent_path())
        std::filesystem::create_directories(path.parent_path());
    const auto temporary = temporary_beside(path);
    // CREATE_NEW fails on a name already in use, and sharing nothing keeps others out while the
    // file is being filled.
    Handle file(CreateFileW(
        temporary.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, FILE_ATTRIBUTE_NORMAL, nullptr));
    if (!file.valid())
        fail(GetLastError(), temporary);
    // Flushed before the move, so that the target's name does not come to stand for data that is
    // not on the disk yet.
    if (!write_all(file.get(), content) || !FlushFileBuffers(file.get())) {
        // Saved first, since closing and deleting may overwrite it. The file must be closed before
        // it can be deleted.
        const DWORD error = GetLastError();
        file.close();
        DeleteFileW(temporary.c_str());
        fail(error, path);
    }
    // Our own handle would block the move as well.
    file.close();
    try {
        replace_file(temporary, path);
    } catch (...) {
        // The old file is still in place; only the temporary one goes, and the error travels on.
        DeleteFileW(temporary.c_str());
        throw;
    }
}

void replace_file(const std::filesystem::path& from, const std::filesystem::path& to)
{
    const DWORD error = move_patiently(from, to, MOVEFILE_REPLACE_EXISTING);
    // Still blocked after all attempts. If the target exists, the user gets a message that he can
    // act on; otherwise the plain system error follows below.
    if (is_blocked(error) && std::filesystem::exists(to))
        throw std::system_error(static_cast<int>(error), std::system_category(),
            to_utf8(to.filename().wstring())
                + " ist noch in einem anderen Programm geöffnet. Bitte dort schließen und erneut "
                  "versuchen.");
    if (error != ERROR_SUCCESS)
        fail(error, to);
}

void rename_path(const std::filesystem::path& from, const std::filesystem::path& to, std::error_code& error)
{
    const DWORD problem = move_patiently(from, to, MOVEFILE_REPLACE_EXISTING);
    // ERROR_SUCCESS is 0, so a successful move also clears the caller's error.
    error.assign(static_cast<int>(problem), std::system_category());
}

std::filesystem::file_time_type write_time(const std::filesystem::path& path, std::error_code& error)
{
    error.clear();
    const Handle file(open_to_look_at(path));
    FILETIME time{};
    if (!file.valid() || !GetFileTime(file.get(), nullptr, nullptr, &time)) {
        error.assign(static_cast<int>(GetLastError()), std::system_category());
        return std::filesystem::file_time_type::min();
    }
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>;
    // FILETIME counts steps of 100 ns from 1601, the system clock counts from 1970. 134,774 days
    // of 86,400 seconds lie between them.
    constexpr std::chrono::seconds FROM_1601_TO_1970{11'644'473'600};
    // The high half is widened to 64 bits before the shift, which would otherwise push it out of
    // its 32 bits.
    const Ticks since_1601{(std::int64_t{time.dwHighDateTime} << 32) | time.dwLowDateTime};
    return std::chrono::file_clock::from_sys(std::chrono::sys_time<Ticks>(since_1601 - FROM_1601_TO_1970));
}

Created create_exclusive(const std::filesystem::path& path, std::string_view content)
{
    // Written beside it and moved: who dies in between leaves no empty lock.
    const auto temporary = temporary_beside(path);
    Handle file(CreateFileW(
        temporary.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, FILE_ATTRIBUTE_NORMAL, nullptr));
    if (!file.valid())
        return Created::failed;
    const bool written = write_all(file.get(), content);
    file.close();
    // Without the flag to replace, the move fails when the name is taken, and this makes the
    // creation exclusive. ERROR_WRITE_FAULT stands for a failed write and ends as `failed`.
    const DWORD error = written ? move_patiently(temporary, path, 0) : ERROR_WRITE_FAULT;
    if (error == ERROR_SUCCESS)
        return Created::yes;
    DeleteFileW(temporary.c_str());
    return error == ERROR_ALREADY_EXISTS || error == ERROR_FILE_EXISTS ? Created::exists : Created::failed;
}

std::filesystem::path absolute_path(const std::filesystem::path& path)
{
    std::wstring full(32768, L'\0');
    const DWORD length
        = GetFullPathNameW(path.c_str(), static_cast<DWORD>(full.size()), full.data(), nullptr);
    // 0 is a failure with its own error code. A length beyond the buffer sets none, so the error
    // for a name that is too long is given instead.
    if (length == 0 || length >= full.size())
        fail(length == 0 ? GetLastError() : ERROR_FILENAME_EXCED_RANGE, path);
    full.resize(length);
    return full;
}

bool is_absolute_path(const std::filesystem::path& path)
{
    const auto& text = path.native();
    const auto is_slash = [](wchar_t letter) { return letter == L'\\' || letter == L'/'; };
    // Two slashes and then a name, as in "\\server\share", count as absolute; a third slash does
    // not. The size is tested first, so that text[2] exists.
    return path.is_absolute()
        || (text.size() > 2 && is_slash(text[0]) && is_slash(text[1]) && !is_slash(text[2]));
}

std::filesystem::path canonical_path(const std::filesystem::path& path)
{
    if (path.empty())
        return path;
    const auto full = absolute_path(path).native();
    // "C:\\" or "\\\\server\\share": there is nothing above.
    const size_t root = full.starts_with(L"\\\\") ? full.find(L'\\', full.find(L'\\', 2) + 1) : 3;
    // Cuts off one name after the other until the rest exists, then appends what was cut off. If
    // only "C:\a" exists, "C:\a\new\x.txt" is tried at lengths 14, 8 and 4, and "\new\x.txt" is
    // put behind the resolved folder.
    for (size_t end = full.size(); end != std::wstring::npos && end >= root; end = full.rfind(L'\\', end - 1))
        if (const auto existing = final_path(full.substr(0, end)))
            return existing->native() + full.substr(end);
    return full;
}

std::optional<std::filesystem::path> link_target(const std::filesystem::path& path)
{
    const DWORD attributes = GetFileAttributesW(path.c_str());
    // Links and junctions are reparse points, so an ordinary file or folder ends here without
    // being opened.
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_REPARSE_POINT))
        return std::nullopt;
    return final_path(path);
}

bool is_folder_writable(const std::filesystem::path& folder)
{
    // Creating a file is the test, because a folder's read-only attribute does not tell whether
    // files can be created in it. The probe vanishes when its handle closes on return.
    const auto probe = temporary_beside(folder / L"probe");
    Handle file(CreateFileW(probe.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW,
        FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE, nullptr));
    return file.valid();
}

}
