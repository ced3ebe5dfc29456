#pragma once

#include "foundation/time.h"

#include <array>
#include <string>
#include <string_view>

namespace orvedo::ui {

inline constexpr std::array PERIOD_PRESETS{"Monat", "Quartal", "Jahr", "Custom"};

// A period as it stands in two fields, typed as 2026-04-01 or 01.04.2026.
struct PeriodTexts {
    std::string first;
    std::string last;

    bool is_complete() const;
    bool operator==(const PeriodTexts&) const = default;
};

// From the beginning of the current month, quarter or year until today; empty for "Custom".
PeriodTexts preset_to_range(std::string_view preset, Date today = orvedo::today());

}
