#pragma once

namespace orvedo::finance {

// A cent may be missing or too much: 99.99 of 100.00 is paid.
inline constexpr long long NEGLIGIBLE_CENTS = 1;
constexpr bool is_negligible(long long cents)
{
    return cents <= NEGLIGIBLE_CENTS;
}

}
