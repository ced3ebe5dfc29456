#pragma once

#include <string_view>

namespace orvedo::sales {

// Which text of the catalogue says that the recipient owes the tax: his country decides by which law.
std::string_view reverse_charge_hint(std::string_view country_code);

}
