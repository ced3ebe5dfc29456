#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace orvedo {

// Describes this start in `runtime_manifest.json` in the logs folder; nothing when it cannot be written.
std::optional<std::filesystem::path> write_runtime_manifest();

// Called by nothing yet.
// A listing of the locations for support.
std::string paths_info();

}
