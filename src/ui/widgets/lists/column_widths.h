#pragma once

#include <vector>

namespace orvedo::ui {

// What a column asks of the width of its list.
struct ColumnNeed {
    int width = 0; // of its longest usual text
    bool is_main = false;
    bool is_second = false;
    bool stretches = false;
};

struct ColumnShares {
    std::vector<int> widths;
    std::vector<int> order; // from left to right
};

// The main columns are always in sight, and beside them as many others as there is room for, the second ones
// before the rest; long texts among them are cut. What is left is scrolled to.
ColumnShares share_width(const std::vector<ColumnNeed>& columns, int width);

}
