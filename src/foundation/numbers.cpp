/*
 * Converts between doubles and text by std::from_chars and std::to_chars, which ignore the
 * system's locale. The parsers answer nothing unless the whole text is one number. Money is
 * formatted and rounded from `fixed_text`, which works on the exact value of the double.
 */
#include "foundation/numbers.h"

#include "foundation/text.h"

#include <array>
#include <charconv>
#include <cmath>

namespace orvedo {

namespace {

template <class Number>
std::optional<Number> parse(std::string_view text)
{
    // std::from_chars takes a minus sign but no plus.
    if (text.starts_with('+'))
        text.remove_prefix(1);
    Number number{};
    const auto end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    // Refuses leftovers as in "12x" and numbers too large for the type.
    if (text.empty() || result.ec != std::errc() || result.ptr != end)
        return std::nullopt;
    return number;
}

}

std::optional<double> parse_number(std::string_view text)
{
    const auto number = parse<double>(text);
    // std::from_chars also reads "inf" and "nan".
    return number && std::isfinite(*number) ? number : std::nullopt;
}

std::optional<long long> parse_integer(std::string_view text)
{
    return parse<long long>(text);
}

std::optional<double> parse_amount(std::string_view text)
{
    std::string number;
    for (const auto& part :
        split(collapse_blanks(replace_all(replace_all(std::string(text), "%", " "), "€", " ")), " "))
        number += part;
    const auto comma = number.find(',');
    if (comma == std::string::npos)
        return parse_number(number);
    // "1.234,56" gives the groups "1" and "234" and becomes "1234.56"; "1.23,5" is refused. A
    // second comma stays in the text and makes `parse_number` fail.
    const auto groups = split(number.substr(0, comma), ".");
    for (size_t i = 1; i < groups.size(); ++i)
        if (groups[i].size() != 3)
            return std::nullopt;
    return parse_number(join(groups, "") + '.' + number.substr(comma + 1));
}

std::string format_money(double amount)
{
    auto text = fixed_text(amount, 2);
    if (text == "-0.00")
        text.erase(0, 1);
    auto end = text.size() - 3;
    text[end] = ',';
    const size_t first_digit = text.starts_with('-') ? 1 : 0;
    // Goes from the comma to the left: "1234567,50" gets points at 4 and 1. Counting from the
    // first digit keeps "-123,00" from becoming "-.123,00".
    while (end > first_digit + 3)
        text.insert(end -= 3, 1, '.');
    return text;
}

std::string shortest_text(double number)
{
    std::array<char, 400> buffer;
    const auto result
        = std::to_chars(buffer.data(), buffer.data() + buffer.size(), number, std::chars_format::fixed);
    return {buffer.data(), result.ptr};
}

std::string fixed_text(double number, int decimals)
{
    // The largest double has 309 digits before the point, so with sign and point there is room for
    // 89 decimals.
    std::array<char, 400> buffer;
    const auto result = std::to_chars(
        buffer.data(), buffer.data() + buffer.size(), number, std::chars_format::fixed, decimals);
    return {buffer.data(), result.ptr};
}

double round2_half_even(double number)
{
    if (!std::isfinite(number))
        return number;
    // Lists round every row. Only what lies halfway between two cents needs its exact digits.
    constexpr double MOST_CENTS = 1e12;
    // Below `MOST_CENTS` the product is off by less than 0.0001, so the 0.001 left here cannot
    // hide a tie. 2.675 times 100 gives 267.5 and takes the slow way, where the exact value, just
    // below 2.675, gives 2.67.
    constexpr double CLEARLY_NEARER = 0.499;
    const double cents = std::nearbyint(number * 100);
    // Adding 0.0 turns a negative zero into a plain one, as for -0.001.
    if (std::abs(cents) < MOST_CENTS && std::abs(number * 100 - cents) < CLEARLY_NEARER)
        return cents / 100 + 0.0;
    return *parse_number(fixed_text(number, 2)) + 0.0;
}

}
