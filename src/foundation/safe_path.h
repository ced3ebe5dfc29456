#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// For paths that are built from data: names typed by a user or read from a database.
namespace orvedo {

// One path component: every character but letters, digits, "-", "." and "_" becomes "_", points and
// underscores at both ends go; the fallback when nothing is left. A UUID stays as it is.
std::string safe_segment(std::string_view text, std::string_view fallback = "unknown");

// False also for what cannot be looked at.
bool is_file(const std::filesystem::path& path);
// True when the path, links resolved, is the folder or lies below it.
bool is_inside(const std::filesystem::path& path, const std::filesystem::path& folder);

// `folder / relative` when that lies below the folder; nothing for "..", absolute paths and links out of it.
std::optional<std::filesystem::path> resolve_inside(
    const std::filesystem::path& folder, std::string_view relative);

// A leading "~" as the home folder, made absolute with links resolved where that is possible.
std::filesystem::path expand_path(std::string_view text);

std::filesystem::path to_path(std::string_view utf8);
std::string from_path(const std::filesystem::path& path);

}
