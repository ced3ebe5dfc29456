#pragma once

#include <filesystem>

namespace orvedo::platform {

// What the user sees as his desktop. Where it is synchronised it lies elsewhere than below the profile.
std::filesystem::path desktop_folder();

}
