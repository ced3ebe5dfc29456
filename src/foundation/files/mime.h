#pragma once

#include <string_view>

namespace orvedo {

// By the file name's extension; empty when it is unknown.
std::string_view mime_type(std::string_view file_name);

}
