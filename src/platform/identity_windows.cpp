/*
 * Answers the same questions through the Windows API, which speaks UTF-16, so text is converted on
 * its way in and out. Variables are read by wide_environment and written through the C runtime,
 * whose _wputenv_s also changes the process environment that is read here.
 */
#include "platform/identity.h"

#include "platform/wide_text.h"

#include <windows.h>

namespace orvedo::platform {

namespace {

std::wstring wide_environment(const std::wstring& name)
{
    // Without a buffer the call answers the size with the closing null, or 0 for an unset
    // variable. The second call answers the length without it, so the resize cuts the null off.
    const DWORD size = GetEnvironmentVariableW(name.c_str(), nullptr, 0);
    if (size == 0)
        return {};
    std::wstring value(size, L'\0');
    value.resize(GetEnvironmentVariableW(name.c_str(), value.data(), size));
    return value;
}

}

std::string user_name()
{
    // Not %USERNAME%, which anybody can set: it stands in the audit trail.
    wchar_t name[257] = {};
    DWORD size = 257;
    // The size counts the closing null here: "anna" gives 5, and 4 letters are kept.
    return GetUserNameW(name, &size) && size > 1 ? to_utf8({name, size - 1}) : "";
}

std::string host_name()
{
    wchar_t name[256] = {};
    DWORD size = 256;
    // On success this call, unlike GetUserNameW, leaves the null out of the size.
    return GetComputerNameExW(ComputerNameDnsHostname, name, &size) ? to_utf8({name, size}) : "";
}

int process_id()
{
    return static_cast<int>(GetCurrentProcessId());
}

std::optional<std::chrono::system_clock::time_point> process_start(int process_id)
{
    HANDLE process = OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, static_cast<DWORD>(process_id));
    if (!process)
        return std::nullopt;
    FILETIME created{}, exited{}, kernel{}, user{};
    const bool known = GetProcessTimes(process, &created, &exited, &kernel, &user);
    // Closed before the outcome is looked at, so that both ways out release the handle.
    CloseHandle(process);
    if (!known)
        return std::nullopt;
    // Steps of 100 ns since 1601.
    constexpr long long UNIX_EPOCH = 116444736000000000;
    // The two halves form one 64-bit count. A count of 116444736010000000 leaves 10,000,000 steps
    // after the subtraction, one second after the start of 1970.
    const long long steps = (static_cast<long long>(created.dwHighDateTime) << 32) | created.dwLowDateTime;
    return std::chrono::system_clock::time_point(
        std::chrono::duration_cast<std::chrono::system_clock::duration>(
            std::chrono::duration<long long, std::ratio<1, 10'000'000>>(steps - UNIX_EPOCH)));
}

bool process_alive(int process_id)
{
    HANDLE process = OpenProcess(SYNCHRONIZE, FALSE, static_cast<DWORD>(process_id));
    // A refusal still proves that the process exists.
    if (!process)
        return GetLastError() == ERROR_ACCESS_DENIED;
    // An ended process can still be opened while somebody holds a handle to it, so opening proves
    // nothing. Its handle is signalled from its end on, and only a running one lets the wait time
    // out.
    const bool running = WaitForSingleObject(process, 0) == WAIT_TIMEOUT;
    CloseHandle(process);
    return running;
}

std::filesystem::path executable_path()
{
    std::wstring path(32768, L'\0');
    path.resize(GetModuleFileNameW(nullptr, path.data(), static_cast<DWORD>(path.size())));
    return path;
}

std::filesystem::path home_folder()
{
    return wide_environment(L"USERPROFILE");
}

std::filesystem::path local_data_folder()
{
    return home_folder() / L"AppData" / L"Local";
}

std::string environment(const char* name)
{
    return to_utf8(wide_environment(to_wide(name)));
}

// Libraries read the copy that the C runtime keeps, so that one is set.
void set_environment(const char* name, const std::string& value)
{
    _wputenv_s(to_wide(name).c_str(), to_wide(value).c_str());
}

void unset_environment(const char* name)
{
    // An empty value removes the variable from the C runtime's copy.
    _wputenv_s(to_wide(name).c_str(), L"");
}

void ignore_foreign_time_zone()
{
    unset_environment("TZ");
}

void prepend_search_path(const std::filesystem::path& folder)
{
    set_environment("PATH", to_utf8(folder.wstring()) + ";" + environment("PATH"));
}

}
