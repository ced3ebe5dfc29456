#pragma once

#include <filesystem>

namespace orvedo::platform {

// False when the program already runs in this user's session. The guard is held until the process ends,
// however it ends; when the system cannot be asked, the start goes on without it. The file serves systems
// without named locks.
bool acquire_single_instance_guard(const std::filesystem::path& lock_file);

// Called by nothing yet.
void release_single_instance_guard();

}
