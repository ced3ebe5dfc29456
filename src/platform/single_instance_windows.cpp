/*
 * Guards the start with a named mutex of the session: the open handle in `held` keeps the name
 * taken, and nobody ever waits for the mutex itself.
 */
#include "platform/single_instance.h"

#include <windows.h>

namespace orvedo::platform {

namespace {

HANDLE held = nullptr;

}

bool acquire_single_instance_guard(const std::filesystem::path&)
{
    const HANDLE mutex = CreateMutexW(nullptr, FALSE, L"Local\\Orvedo_SingleInstance_v1");
    // Read at once, before another call replaces it: an existing mutex also yields a valid handle.
    const DWORD error = GetLastError();
    if (!mutex && error == ERROR_ACCESS_DENIED)
        return false; // it runs already, as administrator
    if (mutex && error == ERROR_ALREADY_EXISTS) {
        CloseHandle(mutex);
        return false;
    }
    held = mutex;
    return true;
}

void release_single_instance_guard()
{
    if (held)
        CloseHandle(held);
    held = nullptr;
}

}
