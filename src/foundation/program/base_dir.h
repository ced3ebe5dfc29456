#pragma once

// Called by nothing yet: the program asks `foundation/paths.h`.

#include <filesystem>

namespace orvedo {

// The program's folder, unless another was set.
std::filesystem::path get_base_dir();
// An empty path takes the setting back.
void set_base_dir(std::filesystem::path folder);

}
