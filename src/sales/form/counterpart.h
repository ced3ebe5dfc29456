#pragma once

#include "foundation/json_access.h"
#include "sales/document/position_row.h"

#include <algorithm>

// Positions, discounts and charges that say the same in two forms.
namespace orvedo::sales {

inline std::string words_of(const PositionRow& position)
{
    return position.description;
}

inline std::string words_of(const Json& adjustment)
{
    return text_at(adjustment, "reason");
}

// The entry that says the same as the one at that place, best at the same place; null without one.
template <class Entries>
auto* counterpart(const Entries& from, const Entries& entries, size_t place)
{
    const auto says_the_same
        = [words = words_of(entries[place])](const auto& other) { return words_of(other) == words; };
    const auto found = place < from.size() && says_the_same(from[place])
        ? from.begin() + static_cast<std::ptrdiff_t>(place)
        : std::find_if(from.begin(), from.end(), says_the_same);
    return found == from.end() ? nullptr : &*found;
}

}
