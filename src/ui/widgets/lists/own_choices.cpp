/*
 * Keeps the user's filter values while a jump shows others, and merges them back member by member.
 */
#include "ui/widgets/lists/own_choices.h"

#include <utility>

namespace orvedo::ui {

void OwnChoices::set_aside(const FilterState& now, FilterState shown)
{
    // Undoing a former jump first keeps its values from being stored as the user's own.
    own_ = take_back(now);
    shown_ = std::move(shown);
}

FilterState OwnChoices::take_back(FilterState now)
{
    for (const auto& [name, shown] : std::exchange(shown_, {}))
        if (auto& value = now[name]; value.is_null() || value == shown)
            value = own_[name];
    return now;
}

}
