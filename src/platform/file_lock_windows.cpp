#include "platform/file_lock.h"

#include <windows.h>

namespace orvedo::platform {

// A file opened without sharing can be opened by nobody else.
FileLock::FileLock(const std::filesystem::path& path)
{
    const HANDLE file = CreateFileW(
        path.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr);
    if (file != INVALID_HANDLE_VALUE)
        handle_ = reinterpret_cast<std::intptr_t>(file);
}

FileLock::~FileLock()
{
    if (is_held())
        CloseHandle(reinterpret_cast<HANDLE>(handle_));
}

}
