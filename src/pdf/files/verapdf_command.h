#pragma once

#include <string>
#include <vector>

namespace orvedo::pdf {

// How veraPDF is started on this computer, and everything that was looked at to find out.
struct VerapdfCommand {
    std::vector<std::string> tokens;
    std::string mode; // "embedded", "settings", "env_cmd", "path", "typical_install" or "not_found"
    std::vector<std::string> checked_locations;
};

VerapdfCommand resolve_verapdf_command();
bool command_exists(const std::vector<std::string>& tokens);

}
