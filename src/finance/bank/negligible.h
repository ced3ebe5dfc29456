#pragma once

namespace orvedo::finance {

// A cent may be missing or too much: 99.99 of 100.00 is paid.
inline constexpr long long NEGLIGIBLE_CENTS = 1;
constexpr bool is_negligible(long long cents)
{
    return cents <= NEGLIGIBLE_CENTS;
}

// What is left when somebody rounds up: he neither deducts it later nor has he paid an invoice with it.
constexpr bool is_trifle(long long cents)
{
    return cents < 1'00;
}

}
