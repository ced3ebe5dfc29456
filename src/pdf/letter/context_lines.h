#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::pdf {

// The positions as templates and the drawing renderer show them: every amount filled, units in words.
// Throws sales::MalformedSnapshot for a line that is no record or has a quantity that is no number.
Json map_lines(const Json& lines);

// What a customer reads for a unit: "Std." for HUR. `unit` is a word or a code.
std::string unit_label(const std::string& unit, const std::string& unit_code);

}
