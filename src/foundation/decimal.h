#pragma once

#include <boost/multiprecision/cpp_int.hpp>
#include <compare>
#include <optional>
#include <string>
#include <string_view>

namespace orvedo {

// An exact decimal number for money, quantities and rates. Sums and products are exact; only `rounded` and
// `divided_by` round, half away from zero.
class Decimal {
public:
    Decimal() = default;
    Decimal(long long whole) : digits_(whole) { }

    static std::optional<Decimal> parse(std::string_view text);
    // Takes the number as a person would write it: 0.1 is exactly one tenth.
    static Decimal from_double(double number);
    static Decimal from_cents(long long cents) { return {Digits(cents), 2}; }

    Decimal operator-() const { return {-digits_, scale_}; }
    Decimal& operator+=(const Decimal& other);
    Decimal& operator-=(const Decimal& other) { return *this += -other; }
    Decimal& operator*=(const Decimal& other);
    friend Decimal operator+(Decimal a, const Decimal& b) { return a += b; }
    friend Decimal operator-(Decimal a, const Decimal& b) { return a -= b; }
    friend Decimal operator*(Decimal a, const Decimal& b) { return a *= b; }

    // The quotient with that many decimals; the divisor must not be zero.
    Decimal divided_by(const Decimal& divisor, int decimals) const;
    // This part of a hundred, exactly: amount.percent(19) is the tax on it.
    Decimal percent(const Decimal& rate) const;
    Decimal rounded(int decimals = 2) const;

    bool is_zero() const { return digits_ == 0; }
    bool is_negative() const { return digits_ < 0; }

    std::strong_ordering operator<=>(const Decimal& other) const;
    bool operator==(const Decimal& other) const { return (*this <=> other) == 0; }

    double to_double() const;
    long long to_cents() const;
    // All decimals it holds: "12.50" stays "12.50".
    std::string to_string() const;
    // Rounded, with exactly that many decimals.
    std::string to_fixed(int decimals) const;

private:
    using Digits = boost::multiprecision::cpp_int;

    Decimal(Digits digits, int scale) : digits_(std::move(digits)), scale_(scale) { }

    Digits digits_ = 0;
    int scale_ = 0; // the value is digits_ / 10^scale_
};

}
