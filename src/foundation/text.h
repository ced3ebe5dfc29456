#pragma once

#include <string>
#include <string_view>
#include <vector>

// Text is UTF-8 throughout.
namespace orvedo {

// Without white space at both ends, the no-break space among it.
std::string trimmed(std::string_view text);
// Every run of white space as one blank, none at the ends.
std::string collapse_blanks(std::string_view text);

// Letters of any script.
std::string to_lower(std::string_view text);
std::string to_upper(std::string_view text);
// For comparing without case: "STRASSE" and "Straße" fold to the same text.
std::string fold(std::string_view text);
bool equals_ignoring_case(std::string_view a, std::string_view b);

std::vector<std::string> split(std::string_view text, std::string_view separator);
std::string join(const std::vector<std::string>& parts, std::string_view separator);
// The fallback in place of an empty text.
std::string text_or(std::string text, std::string_view fallback);
std::string replace_all(std::string text, std::string_view from, std::string_view to);

std::u32string to_code_points(std::string_view text);
std::string from_code_points(std::u32string_view text);
bool is_letter_or_digit(char32_t code_point);
// The first `count` characters, never half of one.
std::string first_characters(std::string_view text, size_t count);

}
