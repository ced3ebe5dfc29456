#pragma once

#include <filesystem>

namespace orvedo::database {

// Moves the file into the place of the target. It is gone from its own place exactly when the target has been
// replaced, also after a kill. The log of the old database never meets the new one. No connection may be open
// on the target.
void put_in_place(const std::filesystem::path& file, const std::filesystem::path& target);

}
