#include "platform/file.h"

#include <atomic>
#include <system_error>
#include <windows.h>

namespace orvedo::platform {

namespace {

constexpr int REPLACE_ATTEMPTS = 20;
constexpr DWORD REPLACE_PAUSE_MS = 50;

[[noreturn]] void fail(DWORD error, const std::filesystem::path& path)
{
    throw std::system_error(static_cast<int>(error), std::system_category(), path.string());
}

class Handle {
public:
    explicit Handle(HANDLE handle) : handle_(handle) { }
    ~Handle() { close(); }
    Handle(const Handle&) = delete;
    Handle& operator=(const Handle&) = delete;

    bool valid() const { return handle_ != INVALID_HANDLE_VALUE; }
    HANDLE get() const { return handle_; }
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
    return path.parent_path()
        / (L"." + path.filename().wstring() + L"." + std::to_wstring(GetCurrentProcessId()) + L"."
            + std::to_wstring(++counter) + L".tmp");
}

}

FileContent read_file(const std::filesystem::path& path)
{
    Handle file(
        CreateFileW(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
            nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr));
    if (!file.valid()) {
        const DWORD error = GetLastError();
        const bool missing = error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND;
        return {missing ? FileContent::Status::missing : FileContent::Status::unreadable, {},
            std::system_category().message(static_cast<int>(error))};
    }
    FileContent content{FileContent::Status::ok, {}, {}};
    std::string buffer(64 * 1024, '\0');
    for (;;) {
        DWORD got = 0;
        if (!ReadFile(file.get(), buffer.data(), static_cast<DWORD>(buffer.size()), &got, nullptr))
            return {FileContent::Status::unreadable, {},
                std::system_category().message(static_cast<int>(GetLastError()))};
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
    Handle file(CreateFileW(
        temporary.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, FILE_ATTRIBUTE_NORMAL, nullptr));
    if (!file.valid())
        fail(GetLastError(), temporary);
    if (!write_all(file.get(), content) || !FlushFileBuffers(file.get())) {
        const DWORD error = GetLastError();
        file.close();
        DeleteFileW(temporary.c_str());
        fail(error, path);
    }
    file.close();
    try {
        replace_file(temporary, path);
    } catch (...) {
        DeleteFileW(temporary.c_str());
        throw;
    }
}

void replace_file(const std::filesystem::path& from, const std::filesystem::path& to)
{
    for (int attempt = 1;; ++attempt) {
        if (MoveFileExW(from.c_str(), to.c_str(), MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH))
            return;
        const DWORD error = GetLastError();
        const bool blocked = error == ERROR_ACCESS_DENIED || error == ERROR_SHARING_VIOLATION;
        if (!blocked || attempt == REPLACE_ATTEMPTS)
            fail(error, to);
        Sleep(REPLACE_PAUSE_MS);
    }
}

Created create_exclusive(const std::filesystem::path& path, std::string_view content)
{
    Handle file(
        CreateFileW(path.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW, FILE_ATTRIBUTE_NORMAL, nullptr));
    if (!file.valid())
        return GetLastError() == ERROR_FILE_EXISTS ? Created::exists : Created::failed;
    if (write_all(file.get(), content))
        return Created::yes;
    file.close();
    DeleteFileW(path.c_str());
    return Created::failed;
}

std::optional<std::filesystem::path> link_target(const std::filesystem::path& path)
{
    const DWORD attributes = GetFileAttributesW(path.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_REPARSE_POINT))
        return std::nullopt;
    const Handle folder(CreateFileW(path.c_str(), 0, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
        nullptr, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr));
    std::wstring target(32768, L'\0');
    const DWORD length = folder.valid() ? GetFinalPathNameByHandleW(
                             folder.get(), target.data(), static_cast<DWORD>(target.size()), VOLUME_NAME_DOS)
                                        : 0;
    if (length == 0 || length >= target.size())
        return std::nullopt;
    target.resize(length);
    constexpr std::wstring_view LONG_PATH_PREFIX = L"\\\\?\\";
    return std::filesystem::path(
        target.starts_with(LONG_PATH_PREFIX) ? target.substr(LONG_PATH_PREFIX.size()) : target);
}

bool is_folder_writable(const std::filesystem::path& folder)
{
    const auto probe = temporary_beside(folder / L"probe");
    Handle file(CreateFileW(probe.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW,
        FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE, nullptr));
    return file.valid();
}

}
