#pragma once

#include <optional>
#include <string_view>

namespace orvedo {

// Money as people type it. More than two decimals are refused: in "1.234" the point may group thousands, and
// guessing would lose money.
std::optional<double> parse_money(std::string_view text);

}
