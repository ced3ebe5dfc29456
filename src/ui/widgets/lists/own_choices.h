#pragma once

#include "ui/widgets/lists/list_columns.h"

namespace orvedo::ui {

// What the user has chosen for a list: search, filters, bank account. It waits here while a jump shows him
// something else there.
class OwnChoices {
public:
    // A jump has put `shown` in the place of `now`. Members are named alike in both; null means that nothing
    // is typed there.
    void set_aside(const FilterState& now, FilterState shown);
    bool are_aside() const { return !shown_.empty(); }
    // For who comes by himself: his own again, save what he has chosen anew since the jump.
    FilterState take_back(FilterState now);

private:
    FilterState own_;
    FilterState shown_;
};

}
