#include "sales/document/tax_hints.h"

#include "foundation/text.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

constexpr std::string_view EU_COUNTRIES[] = {"AT", "BE", "BG", "CY", "CZ", "DE", "DK", "EE", "ES", "FI", "FR",
    "GR", "HR", "HU", "IE", "IT", "LT", "LU", "LV", "MT", "NL", "PL", "PT", "RO", "SE", "SI", "SK"};

}

bool is_other_eu_country(std::string_view country_code)
{
    const auto country = to_upper(trimmed(country_code));
    return country != "DE" && std::ranges::count(EU_COUNTRIES, country) > 0;
}

std::string_view reverse_charge_hint(std::string_view country_code)
{
    const auto country = to_upper(trimmed(country_code));
    if (country.empty() || country == "DE")
        return "HINT_REVERSE_CHARGE_DEFAULT";
    return is_other_eu_country(country) ? "HINT_REVERSE_CHARGE_EU" : "HINT_REVERSE_CHARGE_ABROAD";
}

}
