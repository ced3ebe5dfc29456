#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace orvedo {

// "file:///C:/B%C3%BCro/a.png"; a network path begins with four slashes.
std::string to_file_uri(const std::filesystem::path& path);
// A text that is no file URI is a path already.
std::filesystem::path path_from_file_uri(std::string_view uri);

}
