#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

namespace orvedo::platform {

std::string user_name();
std::string host_name();
int process_id();
// True while a process of that id runs on this machine.
bool process_alive(int process_id);
// Nothing when there is no such process. Ids are used again: an older file was not written by this one.
std::optional<std::chrono::system_clock::time_point> process_start(int process_id);

std::filesystem::path executable_path();
std::filesystem::path home_folder();
// Where programs keep a user's data on this system.
std::filesystem::path local_data_folder();

// The variable's value in UTF-8; empty when unset.
std::string environment(const char* name);
// For this process and the programs it starts; call these before there are threads.
void set_environment(const char* name, const std::string& value);
void unset_environment(const char* name);
// Windows keeps the time zone itself; a variable TZ of another program would shift every local time.
void ignore_foreign_time_zone();
// Programs and libraries are looked for in this folder first.
void prepend_search_path(const std::filesystem::path& folder);

}
