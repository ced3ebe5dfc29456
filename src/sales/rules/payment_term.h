#pragma once

#include <optional>
#include <string>

// In how many days an invoice is to be paid.
namespace orvedo::sales {

// As agreed, "30" or "30 Tage", else as usual. Other words say when to pay in their own way: nobody may put a
// number in their place.
std::optional<int> days_to_pay(const std::string& agreed, std::optional<int> usual);

// "Zahlbar innerhalb von 14 Tagen ohne Abzug.", the program's own sentence.
std::string net_terms(int days);
// The days that the terms name so, or as people write it: "innerhalb 14 Tagen ohne Abzug".
std::optional<int> net_days(const std::string& terms);
// Only in the user's words, which stay as they are. The program's own sentence follows the dates.
std::optional<int> typed_net_days(const std::string& terms);

}
