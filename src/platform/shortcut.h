#pragma once

#include <filesystem>
#include <string>

namespace orvedo::platform {

// False where the system has no such thing.
bool knows_shortcuts();

struct Shortcut {
    std::filesystem::path program;
    std::filesystem::path icon; // the program's own when empty
    std::string description;
};

// Writes the shortcut into the file, or replaces it. Answers what went wrong; empty when all is well.
std::string write_shortcut(const std::filesystem::path& file, const Shortcut& shortcut);

}
