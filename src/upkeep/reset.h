#pragma once

#include <filesystem>
#include <string>

namespace orvedo::upkeep {

struct ResetResult {
    bool ok = false;
    std::string error; // for the user
    std::filesystem::path kept_in; // where all the data lies now
};

// Puts the program back to its first start: everything that it holds moves into one folder beside, except
// logs and caches, which go. When anything cannot be moved, all stays as it was. End the program afterwards.
ResetResult hard_reset();

}
