#pragma once

#include <optional>
#include <string>
#include <string_view>

// Numbers and text, whatever the system's language is.
namespace orvedo {

// A number with a point ("-12.5", "3"); nothing else may stand around it.
std::optional<double> parse_number(std::string_view text);
std::optional<long long> parse_integer(std::string_view text);

// A number as people type it in a form: "1.234,56", "12,5", "12.5", also with "€" or "%" behind it. Points
// are thousands separators only where a comma follows them.
std::optional<double> parse_amount(std::string_view text);
// "1.234,50", as forms and lists show money.
std::string format_money(double amount);

// The shortest text that reads back as the same number: 19 gives "19", 17.1 gives "17.1", and 100000 is no
// "1e+05".
std::string shortest_text(double number);
// With that many decimals, the double's exact value rounded, ties to even.
std::string fixed_text(double number, int decimals);

// Line amounts are defined on doubles: two decimals from the exact value, ties to even.
double round2_half_even(double number);

}
