#include "foundation/numbers.h"

#include <array>
#include <charconv>
#include <cmath>

namespace orvedo {

namespace {

template <class Number> std::optional<Number> parse(std::string_view text)
{
    if (text.starts_with('+'))
        text.remove_prefix(1);
    Number number {};
    const auto end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    if (text.empty() || result.ec != std::errc() || result.ptr != end)
        return std::nullopt;
    return number;
}

}

std::optional<double> parse_number(std::string_view text)
{
    const auto number = parse<double>(text);
    return number && std::isfinite(*number) ? number : std::nullopt;
}

std::optional<long long> parse_integer(std::string_view text)
{
    return parse<long long>(text);
}

std::string shortest_text(double number)
{
    std::array<char, 64> buffer;
    const auto result = std::to_chars(buffer.data(), buffer.data() + buffer.size(), number);
    return {buffer.data(), result.ptr};
}

std::string fixed_text(double number, int decimals)
{
    std::array<char, 400> buffer;
    const auto result = std::to_chars(
        buffer.data(), buffer.data() + buffer.size(), number, std::chars_format::fixed, decimals);
    return {buffer.data(), result.ptr};
}

double round2_half_even(double number)
{
    if (!std::isfinite(number))
        return number;
    return *parse_number(fixed_text(number, 2)) + 0.0;
}

}
