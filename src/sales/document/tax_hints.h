#pragma once

#include <string_view>

namespace orvedo::sales {

// Another country of the union than Germany: its companies are known by their VAT id.
bool is_other_eu_country(std::string_view country_code);

// Which text of the catalogue says that the recipient owes the tax: his country decides by which law.
std::string_view reverse_charge_hint(std::string_view country_code);

}
