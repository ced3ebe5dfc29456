/*
 * Turns wordings of a payment term into a number of days and back. days_to_pay reads a short
 * agreement, net_days searches longer terms for the net sentence, and typed_net_days drops what
 * net_terms itself would write.
 */
#include "sales/rules/payment_term.h"

#include "foundation/matching.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

std::optional<int> read_days(const std::string& digits)
{
    constexpr int MOST_DAYS = 3650;
    const auto days = parse_integer(digits);
    // The limit is tested before the cast, so the number fits an int.
    return days && *days <= MOST_DAYS ? std::optional(int(*days)) : std::nullopt;
}

}

std::optional<int> days_to_pay(const std::string& agreed, std::optional<int> usual)
{
    const auto text = trimmed(agreed);
    if (text.empty())
        return usual;
    const auto digits = std::min(text.find_first_not_of("0123456789"), text.size());
    const auto unit = to_lower(trimmed(text.substr(digits)));
    constexpr std::string_view DAYS[] = {"", "tag", "tage", "tagen", "days"};
    // "30 Tage" splits into 30 and "tage"; "sofort" has an unknown unit and gives nothing, not the
    // usual days.
    return std::ranges::count(DAYS, unit) > 0 ? read_days(text.substr(0, digits)) : std::nullopt;
}

std::string net_terms(int days)
{
    return fmt::format("Zahlbar innerhalb von {} Tagen ohne Abzug.", days);
}

std::optional<int> net_days(const std::string& terms)
{
    // Must keep matching the sentence of net_terms, on which typed_net_days relies.
    static const std::regex NET(R"(innerhalb (?:von )?(\d+) Tagen ohne Abzug)");
    std::smatch match;
    return finds(terms, match, NET) ? read_days(match.str(1)) : std::nullopt;
}

std::optional<int> typed_net_days(const std::string& terms)
{
    const auto days = net_days(terms);
    return days && terms.find(net_terms(*days)) == terms.npos ? days : std::nullopt;
}

}
