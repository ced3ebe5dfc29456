#pragma once

#include <regex>
#include <string>
#include <string_view>

// The standard's regular expressions recurse once for each letter: one field of 40,000 letters ends the
// program. What others have written is matched here.
namespace orvedo {

// No name, number or sentence that we look for is longer.
inline constexpr size_t MATCHED_LENGTH = 1000;
std::string matched_part(const std::string& text); // its beginning, never half a character

// Whether the whole text has the form; a longer one has none.
bool matches(const std::string& text, const std::regex& form);
bool matches(const std::string& text, std::smatch& parts, const std::regex& form);
bool matches(std::string&& text, std::smatch& parts, const std::regex& form) = delete; // parts point into it
// Looks for the form at the beginning of the text, as far as it is matched.
bool finds(const std::string& text, std::smatch& found, const std::regex& form);
bool finds(std::string&& text, std::smatch& found, const std::regex& form) = delete;

// "/a/b" for "/a[1]/b[2]": without what stands between the two signs, and without them.
std::string without_enclosed(std::string_view text, std::string_view open, std::string_view close);

}
