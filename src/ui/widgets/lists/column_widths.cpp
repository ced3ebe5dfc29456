#include "ui/widgets/lists/column_widths.h"

#include <algorithm>
#include <iterator>

namespace orvedo::ui {

namespace {

constexpr int KEPT = 104; // dates, marks and short texts are never narrowed

int total(const std::vector<int*>& widths)
{
    int sum = 0;
    for (const int* width : widths)
        sum += *width;
    return sum;
}

// The widest gives way first, so that as many texts as possible stay whole.
void narrow(const std::vector<int*>& widths, int missing)
{
    for (; missing > 0 && !widths.empty(); --missing) {
        int& widest = **std::ranges::max_element(widths, {}, [](const int* width) { return *width; });
        if (widest <= KEPT)
            return;
        --widest;
    }
}

// Columns that stretch share what is left over; without one, the widest do.
void widen(const std::vector<int*>& widths, const std::vector<int*>& stretching, int left_over)
{
    if (left_over <= 0 || widths.empty())
        return;
    std::vector<int*> taking = stretching;
    if (taking.empty()) {
        const int widest = **std::ranges::max_element(widths, {}, [](const int* width) { return *width; });
        std::ranges::copy_if(
            widths, std::back_inserter(taking), [&](int* width) { return *width == widest; });
    }
    for (int* width : taking)
        *width += left_over / static_cast<int>(taking.size());
}

}

ColumnWidths share_width(const std::vector<ColumnNeed>& columns, int width)
{
    ColumnWidths shares;
    for (const auto& column : columns)
        shares.widths.push_back(column.width);
    const auto pick = [&](auto belongs) {
        std::vector<int*> picked;
        for (size_t i = 0; i < columns.size(); ++i)
            if (belongs(columns[i]))
                picked.push_back(&shares.widths[i]);
        return picked;
    };
    const auto all = pick([](const ColumnNeed&) { return true; });
    const auto main = pick([](const ColumnNeed& column) { return column.is_main; });

    narrow(pick([](const ColumnNeed& column) { return !column.is_main; }), total(all) - width);
    // Up to the last main column.
    const auto last = std::ranges::find_if(
        all.rbegin(), all.rend(), [&](int* share) { return std::ranges::find(main, share) != main.end(); });
    if (total({all.begin(), last.base()}) <= width) {
        widen(all, pick([](const ColumnNeed& column) { return column.stretches; }), width - total(all));
        return shares;
    }
    shares.main_ones_first = true;
    const auto stretching = pick([](const ColumnNeed& column) { return column.is_main && column.stretches; });
    narrow(stretching, total(main) - width);
    narrow(main, total(main) - width);
    widen(main, stretching, width - total(main));
    return shares;
}

}
