/*
 * Answers questions about the user, the machine and its processes from the password database,
 * /proc and this process's environment. The folder lookups build on each other: local_data_folder
 * extends home_folder, which asks HOME before the password entry and ends at the root folder.
 */
#include "platform/identity.h"

#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace orvedo::platform {

std::string user_name()
{
    if (const passwd* entry = ::getpwuid(::geteuid()))
        return entry->pw_name;
    return environment("USER");
}

std::string host_name()
{
    // One longer than the length passed on and zeroed, so a name of full length still ends in a
    // null.
    char name[HOST_NAME_MAX + 1] = {};
    return ::gethostname(name, HOST_NAME_MAX) == 0 ? name : "";
}

int process_id()
{
    return ::getpid();
}

std::optional<std::chrono::system_clock::time_point> process_start(int process_id)
{
    std::error_code error;
    // With the error_code a missing process gives nothing instead of an exception.
    const auto time = std::filesystem::last_write_time("/proc/" + std::to_string(process_id), error);
    if (error)
        return std::nullopt;
    return std::chrono::time_point_cast<std::chrono::system_clock::duration>(
        std::chrono::file_clock::to_sys(time));
}

bool process_alive(int process_id)
{
    // Signal 0 only tests whether the process can be reached; EPERM means that it exists but
    // belongs to somebody else. Ids of 0 and below would address process groups.
    return process_id > 0 && (::kill(process_id, 0) == 0 || errno == EPERM);
}

std::filesystem::path executable_path()
{
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

std::filesystem::path home_folder()
{
    if (const auto home = environment("HOME"); !home.empty())
        return home;
    const passwd* entry = ::getpwuid(::geteuid());
    return entry ? entry->pw_dir : "/";
}

std::filesystem::path local_data_folder()
{
    return home_folder() / ".local" / "share";
}

std::string environment(const char* name)
{
    const char* value = std::getenv(name);
    return value ? value : "";
}

void set_environment(const char* name, const std::string& value)
{
    ::setenv(name, value.c_str(), 1);
}

void unset_environment(const char* name)
{
    ::unsetenv(name);
}

void ignore_foreign_time_zone() { }

void prepend_search_path(const std::filesystem::path& folder)
{
    set_environment("PATH", folder.string() + ":" + environment("PATH"));
}

}
