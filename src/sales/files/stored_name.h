#pragma once

#include <filesystem>
#include <string>

namespace orvedo::sales {

// What a person recognises of the file's name, safe for every file system. Windows allows 260 characters for
// the whole path, and a team checkout's folders take most of them.
std::string stored_stem(const std::filesystem::path& source);
// With its point, in lower case; empty when it only looks like one.
std::string stored_extension(const std::filesystem::path& source);

}
