#pragma once

#include "foundation/json.h"

#include <string>
#include <string_view>

// Dates and numbers as templates print them, by the document's language. A value that is no date or number
// comes back as it is.
namespace orvedo::pdf {

std::string format_date(const Json& value, std::string_view language);
std::string format_datetime(const Json& value, std::string_view language);
std::string format_currency(const Json& value, std::string_view currency, std::string_view language);
std::string format_number(const Json& value, int decimals, std::string_view language);
std::string format_percent(const Json& value, int decimals, std::string_view language);

// "€" for EUR; a code without a symbol stands for itself.
std::string_view currency_symbol(std::string_view currency);

// Digits in groups of three with the language's marks; `number` has a point and perhaps a minus.
std::string with_separators(std::string_view number, std::string_view language);

}
