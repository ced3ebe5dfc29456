#include "foundation/money_input.h"

#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <cmath>

namespace orvedo {

std::optional<double> parse_typed_number(std::string_view text)
{
    const auto typed = trimmed(text);
    const auto groups = split(typed, ".");
    const auto first = groups.front().substr(groups.front().starts_with('-') ? 1 : 0);
    const bool is_grouped = groups.size() > 1 && typed.find(',') == std::string::npos && !first.empty()
        && first.size() <= 3 && first[0] != '0'
        && std::all_of(groups.begin() + 1, groups.end(), [](const auto& group) {
               return group.size() == 3 && group.find_first_not_of("0123456789") == std::string::npos;
           });
    return parse_amount(is_grouped ? join(groups, "") : typed);
}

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
