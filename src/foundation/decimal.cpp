/*
 * Calculates with decimals exactly, as a whole number of unlimited size over a power of ten. Sums
 * bring both sides to the larger scale, products add the scales, and each rounding ends in one
 * division that rounds half away from zero. Results are not shortened: 1.50 keeps its zero, yet
 * compares equal to 1.5, because comparing means subtracting.
 */
#include "foundation/decimal.h"

#include "foundation/numbers.h"

#include <algorithm>
#include <cmath>

namespace orvedo {

namespace {

using Digits = boost::multiprecision::cpp_int;

constexpr size_t MOST_DIGITS = 200;

// Up to 10^18 the power fits a long long and needs no big-number arithmetic; 10^19 would overflow
// it.
Digits power_of_ten(int exponent)
{
    constexpr int MOST_OF_A_WORD = 18;
    if (exponent <= MOST_OF_A_WORD) {
        long long power = 1;
        while (exponent-- > 0)
            power *= 10;
        return power;
    }
    return boost::multiprecision::pow(Digits(10), static_cast<unsigned>(exponent));
}

// Adds half a divisor before the truncating division: 5 / 2 becomes (10 + 2) / 4 = 3. It works on
// absolute values and sets the sign last, so -5 / 2 gives -3.
Digits divide_half_up(const Digits& number, const Digits& divisor)
{
    const Digits doubled = 2 * abs(number) + abs(divisor);
    const Digits quotient = doubled / (2 * abs(divisor));
    return (number < 0) != (divisor < 0) ? Digits(-quotient) : quotient;
}

}

// Takes a sign, digits and at most one point, so "5." and ".5" pass, while blanks, commas and
// exponents do not.
std::optional<Decimal> Decimal::parse(std::string_view text)
{
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+'))
        text.remove_prefix(1);
    std::string digits;
    std::optional<size_t> point;
    for (const char letter : text) {
        if (letter == '.' && !point)
            point = digits.size();
        else if (letter >= '0' && letter <= '9')
            digits += letter;
        else
            return std::nullopt;
    }
    // Leading zeros count towards the limit, too, since they are still in place here.
    if (digits.empty() || digits.size() > MOST_DIGITS)
        return std::nullopt;
    // Must be taken before the zeros go: "0.05" has the digits "005" with the point after the
    // first, which makes scale 2 and leaves "5".
    const int scale = point ? static_cast<int>(digits.size() - *point) : 0;
    // A leading zero would make the reader take the digits as octal.
    digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size() - 1));
    // Of "000" one zero is left, as the number needs at least one digit.
    Digits number(digits);
    return Decimal(negative ? Digits(-number) : number, scale);
}

// Tries whole cents first, then the shortest text of the number, then twelve decimals. NaN and the
// infinities become zero.
Decimal Decimal::from_double(double number)
{
    if (!std::isfinite(number))
        return {};
    // Money is whole cents: up to 15 digits, no other number is written as shortly.
    constexpr double MOST_CENTS = 1e15;
    if (const double cents = std::nearbyint(number * 100);
        std::abs(cents) < MOST_CENTS && cents / 100 == number) {
        auto digits = static_cast<long long>(cents);
        int scale = 2;
        // Drops the zeros that the cents brought in: 12.5 arrives as 1250 and leaves as 125 with
        // scale 1.
        for (; scale > 0 && digits % 10 == 0; --scale)
            digits /= 10;
        return {digits, scale};
    }
    // Nearer to zero lies what is left of a difference between doubles: twelve decimals end it.
    constexpr double LEAST = 1e-4;
    if (const auto parsed = parse(shortest_text(number)); parsed && std::abs(number) >= LEAST)
        return *parsed;
    return parse(fixed_text(number, 12)).value_or(Decimal());
}

// 1.5 + 0.25 turns 15 into 150 with scale 2, then adds 25 for 1.75.
Decimal& Decimal::operator+=(const Decimal& other)
{
    if (scale_ < other.scale_) {
        digits_ *= power_of_ten(other.scale_ - scale_);
        scale_ = other.scale_;
    }
    digits_ += scale_ == other.scale_ ? other.digits_
                                      : Digits(other.digits_ * power_of_ten(scale_ - other.scale_));
    return *this;
}

Decimal& Decimal::operator*=(const Decimal& other)
{
    digits_ *= other.digits_;
    scale_ += other.scale_;
    return *this;
}

// The shift gives the quotient its decimals before the only rounding: 1 / 3 with two decimals
// divides 100 by 3 and gives 0.33. A negative shift enlarges the divisor instead, so that no digit
// of the number is cut off early.
Decimal Decimal::divided_by(const Decimal& divisor, int decimals) const
{
    const int shift = decimals + divisor.scale_ - scale_;
    if (shift >= 0)
        return {divide_half_up(digits_ * power_of_ten(shift), divisor.digits_), decimals};
    return {divide_half_up(digits_, divisor.digits_ * power_of_ten(-shift)), decimals};
}

Decimal Decimal::percent(const Decimal& rate) const
{
    auto result = *this * rate;
    result.scale_ += 2;
    return result;
}

// A number with fewer decimals comes back unpadded; `to_cents` and `to_fixed` fill up the missing
// zeros themselves.
Decimal Decimal::rounded(int decimals) const
{
    if (scale_ <= decimals)
        return *this;
    return {divide_half_up(digits_, power_of_ten(scale_ - decimals)), decimals};
}

std::strong_ordering Decimal::operator<=>(const Decimal& other) const
{
    const int order = (*this - other).digits_.sign();
    return order <=> 0;
}

double Decimal::to_double() const
{
    // Exact up to here, so that the quotient is the nearest number, too.
    constexpr long long MOST_DIGITS_OF_DOUBLE = 1LL << 53;
    // A double holds 10^18 exactly, as it does whole numbers up to 2^53, so the division below
    // rounds just once. Larger values go through their text.
    constexpr int MOST_ZEROS = 18;
    if (scale_ <= MOST_ZEROS && digits_ <= MOST_DIGITS_OF_DOUBLE && digits_ >= -MOST_DIGITS_OF_DOUBLE)
        return static_cast<double>(static_cast<long long>(digits_))
            / static_cast<double>(static_cast<long long>(power_of_ten(scale_)));
    return parse_number(to_string()).value_or(0.0);
}

long long Decimal::to_cents() const
{
    const auto cents = rounded(2);
    return static_cast<long long>(cents.digits_ * power_of_ten(2 - cents.scale_));
}

std::string Decimal::to_string() const
{
    std::string digits = Digits(abs(digits_)).str();
    if (scale_ > 0) {
        const auto scale = static_cast<size_t>(scale_);
        // Puts at least one digit before the point: 5 with scale 2 becomes "005", then "0.05".
        if (digits.size() <= scale)
            digits.insert(0, scale + 1 - digits.size(), '0');
        digits.insert(digits.size() - scale, ".");
    }
    return (is_negative() ? "-" : "") + digits;
}

std::string Decimal::to_fixed(int decimals) const
{
    auto number = rounded(decimals);
    number.digits_ *= power_of_ten(decimals - number.scale_);
    number.scale_ = decimals;
    return number.to_string();
}

}
