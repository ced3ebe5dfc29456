#include "foundation/money_input.h"

#include "foundation/numbers.h"

#include <algorithm>
#include <cmath>

namespace orvedo {

std::optional<double> parse_money(std::string_view text)
{
    const auto amount = parse_amount(text);
    if (!amount)
        return std::nullopt;
    const double cents = std::round(*amount * 100);
    return std::abs(*amount * 100 - cents) < 1e-6 * std::max(1.0, std::abs(cents))
        ? std::optional(cents / 100)
        : std::nullopt;
}

}
