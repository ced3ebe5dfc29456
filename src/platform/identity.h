#pragma once

#include <filesystem>
#include <string>

namespace orvedo::platform {

std::string user_name();
std::string host_name();
int process_id();
// True while a process of that id runs on this machine.
bool process_alive(int process_id);

std::filesystem::path executable_path();
std::filesystem::path home_folder();

// The variable's value in UTF-8; empty when unset.
std::string environment(const char* name);

}
