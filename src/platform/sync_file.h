#pragma once

#include <filesystem>

namespace orvedo::platform {

// Waits until the file's content is on the disk, so that it survives a power failure. Throws
// std::system_error.
void sync_file(const std::filesystem::path& path);

}
