#include "parties/countries.h"

#include "foundation/text.h"

#include <algorithm>

namespace orvedo::parties {

namespace {

struct CountryName {
    std::string_view name;
    const char* code;
};
constexpr CountryName COUNTRY_NAMES[] = {
    {"deutschland", "DE"},
    {"germany", "DE"},
    {"oesterreich", "AT"},
    {"österreich", "AT"},
    {"austria", "AT"},
    {"schweiz", "CH"},
    {"switzerland", "CH"},
    {"frankreich", "FR"},
    {"france", "FR"},
    {"italien", "IT"},
    {"italy", "IT"},
    {"niederlande", "NL"},
    {"netherlands", "NL"},
    {"belgien", "BE"},
    {"belgium", "BE"},
    {"luxemburg", "LU"},
    {"luxembourg", "LU"},
};

}

std::optional<std::string> country_code_of(std::string_view text)
{
    const auto code = to_upper(trimmed(text));
    if (code.size() == 2
        && std::ranges::all_of(code, [](char letter) { return letter >= 'A' && letter <= 'Z'; }))
        return code;
    const auto name = to_lower(trimmed(text));
    const auto* found = std::ranges::find(COUNTRY_NAMES, name, &CountryName::name);
    if (found == std::end(COUNTRY_NAMES))
        return std::nullopt;
    return found->code;
}

std::string complete_vat_id(const std::string& text, const std::string& country_code)
{
    constexpr size_t GERMAN_DIGITS = 9;
    const auto typed = to_upper(trimmed(text));
    const auto id = replace_all(typed, " ", "");
    const auto country = to_upper(trimmed(country_code));
    if (id.size() == GERMAN_DIGITS && id.find_first_not_of("0123456789") == std::string::npos
        && (country.empty() || country == "DE"))
        return "DE" + id;
    return id == typed ? text : id;
}

}
