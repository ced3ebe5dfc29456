#pragma once

#include "foundation/json.h"

#include <compare>
#include <optional>
#include <string>

namespace orvedo::ui {

// A cell's value as lists show and compare it: numbers in their shortest form, "True" and "False", and
// nothing for null.
std::string list_text(const Json& value);

// Where a value stands in a sorted column: numbers first, then days and times, then texts, then empty cells.
// Texts that read as dates or amounts sort as such.
struct SortKey {
    enum class Rank { number, date_time, text, empty };

    Rank rank = Rank::empty;
    double number = 0; // of a date-time: seconds since 1970
    std::string text;

    std::strong_ordering operator<=>(const SortKey& other) const;
    bool operator==(const SortKey& other) const { return (*this <=> other) == 0; }
};

SortKey sort_key(const Json& value);

// Seconds since 1970 of "2026-01-31", "31.01.2026 10:15", "2026-01-31T10:15:00Z" and their relatives; without
// an offset it is local time.
std::optional<double> read_date_time(std::string_view text);
// "1.234,56 €", "1,234.56" and "100 EUR".
std::optional<double> read_amount(std::string_view text);

}
