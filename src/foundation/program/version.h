#pragma once

#include <string>

namespace orvedo {

inline constexpr const char* VERSION = "2.0.4";

// With the build date when the build has set one.
std::string get_full_version();

}
