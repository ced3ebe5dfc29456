#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace orvedo::parties {

// The code of a country that was typed or read: "Österreich", "Austria", "AUT", "A" and "at" are AT. Two
// letters count as a code; nothing for any other text that names no country.
std::optional<std::string> country_code_of(std::string_view text);

// Puts the missing country in front of a German VAT id.
std::string complete_vat_id(const std::string& text, const std::string& country_code = "DE");

}
