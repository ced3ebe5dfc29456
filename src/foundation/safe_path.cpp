/*
 * Converts between UTF-8 text and paths and keeps paths made from data within a given folder. Text
 * can be reduced to one harmless component, or a relative path can be joined to a folder and then
 * checked there. The check compares resolved paths, so links are followed before the decision.
 */
#include "foundation/safe_path.h"

#include "foundation/text.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <algorithm>

namespace orvedo {

namespace {

using platform::canonical_path;

}

std::string safe_segment(std::string_view text, std::string_view fallback)
{
    std::u32string result = to_code_points(trimmed(text));
    for (char32_t& letter : result)
        if (!is_letter_or_digit(letter) && letter != U'-' && letter != U'.' && letter != U'_')
            letter = U'_';
    // Only the ends are stripped: "../a b." first becomes ".._a_b." and then "a_b". Text such as
    // ".." has nothing left and gives the fallback, which is returned unchanged.
    const auto begin = result.find_first_not_of(U"._");
    if (begin == std::u32string::npos)
        return std::string(fallback);
    const auto end = result.find_last_not_of(U"._");
    return from_code_points(std::u32string_view(result).substr(begin, end - begin + 1));
}

bool is_file(const std::filesystem::path& path)
{
    std::error_code ignored;
    return std::filesystem::is_regular_file(path, ignored);
}

bool is_inside(const std::filesystem::path& path, const std::filesystem::path& folder)
{
    const auto inner = canonical_path(path);
    const auto outer = canonical_path(folder);
    // Compares whole components, so "/data/ab" is not inside "/data/a", as a comparison of text
    // would claim. A folder written with a trailing slash ends in an empty component, which the
    // second condition accepts.
    const auto [rest, unused] = std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end());
    return rest == outer.end() || (std::next(rest) == outer.end() && rest->empty());
}

std::optional<std::filesystem::path> resolve_inside(
    const std::filesystem::path& folder, std::string_view relative)
{
    const auto part = to_path(relative);
    // On Windows "C:x" is not absolute, yet joining it could discard the folder; the root name
    // gives it away.
    if (part.empty() || platform::is_absolute_path(part) || part.has_root_name())
        return std::nullopt;
    // Any ".." is refused, even in "a/../b", which would stay inside.
    if (std::find(part.begin(), part.end(), std::filesystem::path("..")) != part.end())
        return std::nullopt;
    auto path = folder / part;
    return is_inside(path, folder) ? std::optional(std::move(path)) : std::nullopt;
}

std::filesystem::path expand_path(std::string_view text)
{
    if (text == "~")
        return platform::home_folder();
    // Only "~" followed by a separator means the home folder; "~name" is taken as an ordinary
    // path.
    if (text.starts_with("~/") || text.starts_with("~\\"))
        return canonical_path(platform::home_folder() / to_path(text.substr(2)));
    return canonical_path(to_path(text));
}

std::filesystem::path to_path(std::string_view utf8)
{
    // The char8_t string marks the bytes as UTF-8; from plain char, Windows would assume its own
    // code page.
    return std::filesystem::path(std::u8string(utf8.begin(), utf8.end()));
}

std::string from_path(const std::filesystem::path& path)
{
    const auto text = path.u8string();
    return {text.begin(), text.end()};
}

}
