/*
 * Works out the days behind a period preset, and tells whether both texts of a period are filled.
 */
#include "ui/exports/period_choice.h"

#include "foundation/text.h"

namespace orvedo::ui {

bool PeriodTexts::is_complete() const
{
    return !trimmed(first).empty() && !trimmed(last).empty();
}

PeriodTexts preset_to_range(std::string_view preset, Date today)
{
    constexpr unsigned QUARTER = 3;
    auto month = static_cast<unsigned>(today.month());
    // Integer division finds the quarter: May gives 1 + 3 * ((5 - 1) / 3) = 4, so April.
    if (equals_ignoring_case(preset, "Quartal"))
        month = 1 + QUARTER * ((month - 1) / QUARTER);
    else if (equals_ignoring_case(preset, "Jahr"))
        month = 1;
    else if (!equals_ignoring_case(preset, "Monat"))
        return {};
    const Date first = today.year() / std::chrono::month(month) / std::chrono::day(1);
    return {to_iso(first), to_iso(today)};
}

}
