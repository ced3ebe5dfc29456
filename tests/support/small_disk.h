#pragma once

#include <filesystem>
#include <functional>

namespace orvedo::test {

// Whether the system lets a test have disks of its own.
bool has_small_disks();
// Runs the work in a process of its own, in which the folder is a disk of that size and still empty. Skips
// the test where there are none.
void on_small_disk(const std::filesystem::path& folder, int megabytes, const std::function<void()>& work);

// Takes all space that is left; removing the file gives it back.
std::filesystem::path fill_disk(const std::filesystem::path& folder);

}
