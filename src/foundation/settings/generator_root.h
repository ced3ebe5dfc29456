#pragma once

// Called by nothing yet.

#include <filesystem>
#include <optional>
#include <vector>

// Where the sources of the XRechnung generator lie, for those who work on it.
namespace orvedo {

// The folder `xml_generator`: from the environment variable GENERATOR_ROOT, beside the program or from the
// settings.
std::optional<std::filesystem::path> get_generator_root();

// Puts the folder that holds it first among those in which modules are looked for, unless it is there
// already; false when there is no generator.
bool ensure_generator_in_path(std::vector<std::filesystem::path>& module_folders);

}
