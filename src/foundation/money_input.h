#pragma once

#include <optional>
#include <string_view>

// Numbers that a person types. Percentages and rates are read by `parse_amount`: there a point is a decimal
// one.
namespace orvedo {

// Prices and quantities, "€" behind them allowed. Points before groups of three digits part thousands, as
// forms write them: "2.000" is two thousand. 0.125 and 12.5 keep their point.
std::optional<double> parse_typed_number(std::string_view text);

// The same for an amount of money, which has no parts of a cent.
std::optional<double> parse_money(std::string_view text);

}
