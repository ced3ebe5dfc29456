/*
 * Flushes an existing file through a handle of its own.
 */
#include "platform/sync_file.h"

#include <system_error>
#include <windows.h>

namespace orvedo::platform {

void sync_file(const std::filesystem::path& path)
{
    // FlushFileBuffers needs write access; sharing lets others keep the file open.
    const HANDLE file = CreateFileW(path.c_str(), GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
        OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr);
    const bool synced = file != INVALID_HANDLE_VALUE && FlushFileBuffers(file);
    // Fetched before CloseHandle can replace it; used only when the flush failed.
    const auto error = static_cast<int>(GetLastError());
    if (file != INVALID_HANDLE_VALUE)
        CloseHandle(file);
    if (!synced)
        throw std::system_error(error, std::system_category(), path.string());
}

}
