#pragma once

#include <optional>
#include <string_view>

namespace orvedo {

// A number as people type it, "1.250" included: forms write thousands so. 0.125 and 12.5 keep their point.
std::optional<double> parse_typed_number(std::string_view text);

// Money as people type it. More than two decimals are refused: in "1.234" the point may group thousands, and
// guessing would lose money.
std::optional<double> parse_money(std::string_view text);

}
