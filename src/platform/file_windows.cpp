#include "platform/file.h"

#include "platform/wide_text.h"

#include <atomic>
#include <system_error>
#include <windows.h>

namespace orvedo::platform {

namespace {

constexpr int REPLACE_ATTEMPTS = 20;
constexpr DWORD REPLACE_PAUSE_MS = 50;

[[noreturn]] void fail(DWORD error, const std::filesystem::path& path)
{
    throw std::system_error(static_cast<int>(error), std::system_category(), to_utf8(path.wstring()));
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

// Where the file or folder really lies; nothing when there is none.
std::optional<std::filesystem::path> final_path(const std::filesystem::path& path)
{
    const Handle file(CreateFileW(path.c_str(), 0, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
        nullptr, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr));
    std::wstring target(32768, L'\0');
    const DWORD length = file.valid() ? GetFinalPathNameByHandleW(
                             file.get(), target.data(), static_cast<DWORD>(target.size()), VOLUME_NAME_DOS)
                                      : 0;
    if (length == 0 || length >= target.size())
        return std::nullopt;
    target.resize(length);
    constexpr std::wstring_view NETWORK = L"\\\\?\\UNC\\";
    constexpr std::wstring_view LONG = L"\\\\?\\";
    if (target.starts_with(NETWORK))
        return L"\\\\" + target.substr(NETWORK.size());
    return target.starts_with(LONG) ? target.substr(LONG.size()) : target;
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
        if (blocked && attempt == REPLACE_ATTEMPTS && std::filesystem::exists(to))
            throw std::system_error(static_cast<int>(error), std::system_category(),
                to_utf8(to.filename().wstring())
                    + " ist noch in einem anderen Programm geöffnet. Bitte dort schließen und erneut "
                      "versuchen.");
        if (!blocked || attempt == REPLACE_ATTEMPTS)
            fail(error, to);
        Sleep(REPLACE_PAUSE_MS);
    }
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
    auto result = Created::failed;
    for (int attempt = 1; written && result == Created::failed && attempt <= REPLACE_ATTEMPTS; ++attempt) {
        if (MoveFileExW(temporary.c_str(), path.c_str(), MOVEFILE_WRITE_THROUGH))
            return Created::yes;
        const DWORD error = GetLastError();
        if (error == ERROR_ALREADY_EXISTS || error == ERROR_FILE_EXISTS)
            result = Created::exists;
        else if (error == ERROR_ACCESS_DENIED || error == ERROR_SHARING_VIOLATION)
            Sleep(REPLACE_PAUSE_MS); // the name of a deleted file stays taken while somebody reads it
        else
            break;
    }
    DeleteFileW(temporary.c_str());
    return result;
}

std::filesystem::path absolute_path(const std::filesystem::path& path)
{
    std::wstring full(32768, L'\0');
    const DWORD length
        = GetFullPathNameW(path.c_str(), static_cast<DWORD>(full.size()), full.data(), nullptr);
    if (length == 0 || length >= full.size())
        fail(length == 0 ? GetLastError() : ERROR_FILENAME_EXCED_RANGE, path);
    full.resize(length);
    return full;
}

bool is_absolute_path(const std::filesystem::path& path)
{
    const auto& text = path.native();
    const auto is_slash = [](wchar_t letter) { return letter == L'\\' || letter == L'/'; };
    return path.is_absolute()
        || (text.size() > 2 && is_slash(text[0]) && is_slash(text[1]) && !is_slash(text[2]));
}

void make_writable(const std::filesystem::path& path)
{
    const DWORD attributes = GetFileAttributesW(path.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES
        || !SetFileAttributesW(path.c_str(), attributes & ~static_cast<DWORD>(FILE_ATTRIBUTE_READONLY)))
        fail(GetLastError(), path);
}

std::filesystem::path canonical_path(const std::filesystem::path& path)
{
    if (path.empty())
        return path;
    const auto full = absolute_path(path).native();
    // "C:\\" or "\\\\server\\share": there is nothing above.
    const size_t root = full.starts_with(L"\\\\") ? full.find(L'\\', full.find(L'\\', 2) + 1) : 3;
    for (size_t end = full.size(); end != std::wstring::npos && end >= root; end = full.rfind(L'\\', end - 1))
        if (const auto existing = final_path(full.substr(0, end)))
            return existing->native() + full.substr(end);
    return full;
}

std::optional<std::filesystem::path> link_target(const std::filesystem::path& path)
{
    const DWORD attributes = GetFileAttributesW(path.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_REPARSE_POINT))
        return std::nullopt;
    return final_path(path);
}

bool is_folder_writable(const std::filesystem::path& folder)
{
    const auto probe = temporary_beside(folder / L"probe");
    Handle file(CreateFileW(probe.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_NEW,
        FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE, nullptr));
    return file.valid();
}

}
