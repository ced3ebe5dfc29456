#pragma once

#include <vector>

namespace orvedo::ui {

// What a column asks of the width of its list.
struct ColumnNeed {
    int width = 0; // of its longest usual text
    bool is_main = false;
    bool stretches = false;
};

struct ColumnWidths {
    std::vector<int> widths;
    bool main_ones_first = false;
};

// Where the width does not hold all columns, the widest beside the main ones give way. Where the main ones
// are still not all in sight, they come first and have the width to themselves; the others are scrolled to.
ColumnWidths share_width(const std::vector<ColumnNeed>& columns, int width);

}
