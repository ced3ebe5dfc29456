/*
 * Turns typed countries into codes of two letters and completes German VAT ids. A country is first
 * tried as a code, then looked up in a table that is built once, from USUAL_NAMES and the
 * countries ICU knows.
 */
#include "parties/countries.h"

#include "foundation/text.h"

#include <algorithm>
#include <unicode/locid.h>
#include <unordered_map>

namespace orvedo::parties {

namespace {

struct CountryName {
    std::string_view name;
    const char* code;
};
// What people write beside the names that the system knows, and the letters on number plates.
constexpr CountryName USUAL_NAMES[] = {{"oesterreich", "AT"}, {"brd", "DE"}, {"holland", "NL"}, {"usa", "US"},
    {"england", "GB"}, {"großbritannien", "GB"}, {"grossbritannien", "GB"}, {"tschechische republik", "CZ"},
    {"czech republic", "CZ"}, {"d", "DE"}, {"a", "AT"}, {"f", "FR"}, {"i", "IT"}, {"b", "BE"}, {"l", "LU"}};

std::string utf8(const icu::UnicodeString& text)
{
    std::string result;
    return text.toUTF8String(result);
}

// By their lower-case names in German and English, and by their codes of three letters.
const std::unordered_map<std::string, std::string>& countries_by_name()
{
    static const auto countries = [] {
        std::unordered_map<std::string, std::string> countries;
        // These go in first because emplace keeps an existing entry: a usual name wins over the
        // same text from ICU. Keys must be in lower case, as the lookup is.
        for (const auto& [name, code] : USUAL_NAMES)
            countries.emplace(name, code);
        for (const auto* code = icu::Locale::getISOCountries(); *code; ++code) {
            const icu::Locale country("", *code);
            icu::UnicodeString name;
            for (const auto& language : {icu::Locale::getGerman(), icu::Locale::getEnglish()})
                countries.emplace(to_lower(utf8(country.getDisplayCountry(language, name))), *code);
            countries.emplace(to_lower(country.getISO3Country()), *code);
        }
        return countries;
    }();
    return countries;
}

}

std::optional<std::string> country_code_of(std::string_view text)
{
    const auto code = to_upper(trimmed(text));
    // Two letters are returned without a lookup, so "xx" gives XX. The range check keeps out a
    // lone "ö", which is also two bytes in UTF-8.
    if (code.size() == 2
        && std::ranges::all_of(code, [](char letter) { return letter >= 'A' && letter <= 'Z'; }))
        return code;
    const auto& countries = countries_by_name();
    const auto found = countries.find(to_lower(trimmed(text)));
    return found == countries.end() ? std::nullopt : std::optional(found->second);
}

std::string complete_vat_id(const std::string& text, const std::string& country_code)
{
    constexpr size_t GERMAN_DIGITS = 9;
    const auto typed = to_upper(trimmed(text));
    const auto id = replace_all(typed, " ", "");
    const auto country = to_upper(trimmed(country_code));
    // "123 456 789" becomes "DE123456789" when the country is empty or DE; with AT only the blanks
    // go.
    if (id.size() == GERMAN_DIGITS && id.find_first_not_of("0123456789") == std::string::npos
        && (country.empty() || country == "DE"))
        return "DE" + id;
    // Without inner blanks the text comes back as typed, even its case: "de123456789" stays, but
    // "de 123456789" becomes "DE123456789".
    return id == typed ? text : id;
}

}
