#pragma once

#include <filesystem>
#include <functional>

namespace orvedo::test {

// Runs the work in a process of its own, in which the folder is a disk of that size and still empty. Skips
// the test where the system allows no such disk.
void on_small_disk(const std::filesystem::path& folder, int megabytes, const std::function<void()>& work);

// Takes all space that is left; removing the file gives it back.
std::filesystem::path fill_disk(const std::filesystem::path& folder);

}
