#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace orvedo::ui {

// Copies the picture to the other logos, under the company's name and never over another picture. Answers its
// path as profiles keep it: "assets/logos/Müller_Söhne.png". Throws when the copy fails.
std::string store_logo(const std::filesystem::path& picture, const std::string& company);

// The file of a profile's logo. Nothing when it is gone, or when the path leads out of the logo folder:
// profiles travel between people.
std::optional<std::filesystem::path> find_logo_file(const std::string& logo_path);

}
