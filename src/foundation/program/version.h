#pragma once

#include <string>

namespace orvedo {

inline constexpr const char* VERSION = "2.0.4"; // the build reads it here, too

// Called by nothing yet: the window shows `VERSION`.
// With the build date when the build has set one.
std::string get_full_version();

}
