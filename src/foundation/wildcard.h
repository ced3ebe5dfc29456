#pragma once

#include <string_view>

namespace orvedo {

// In the pattern "*" stands for any characters.
bool matches_wildcard(std::string_view name, std::string_view pattern);

}
