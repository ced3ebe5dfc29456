#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace orvedo::pdf {

// How veraPDF is started on this computer, and everything that was looked at to find out.
struct VerapdfCommand {
    std::vector<std::string> tokens;
    std::string mode; // "embedded", "settings", "env_cmd", "path", "typical_install" or "not_found"
    std::vector<std::string> checked_locations;
};

VerapdfCommand resolve_verapdf_command();
// A command line as the settings keep it: a program whose path has blanks in quotes, a JAR behind "java
// -jar".
std::string normalized_verapdf_command(std::string_view typed);
bool command_exists(const std::vector<std::string>& tokens);

}
