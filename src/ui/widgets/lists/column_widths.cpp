#include "ui/widgets/lists/column_widths.h"

#include <algorithm>
#include <iterator>
#include <numeric>

namespace orvedo::ui {

namespace {

constexpr int KEPT = 112; // dates, marks and short texts are never narrowed
constexpr int READABLE = 240; // so much of a long text tells what it is about
constexpr int USUAL = 284; // the end of a longer one gives way to other columns

int total(const std::vector<int*>& widths)
{
    int sum = 0;
    for (const int* width : widths)
        sum += *width;
    return sum;
}

// The widest gives way first, so that as many texts as possible stay whole.
void narrow(const std::vector<int*>& widths, int missing, int least = KEPT)
{
    for (; missing > 0 && !widths.empty(); --missing) {
        int& widest = **std::ranges::max_element(widths, {}, [](const int* width) { return *width; });
        if (widest <= least)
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

// The main columns, and the others that still fit beside them.
std::vector<bool> choose_seen(const std::vector<ColumnNeed>& columns, int width)
{
    std::vector<bool> seen;
    int spare = 0; // what the longest texts can do without
    for (const auto& column : columns) {
        seen.push_back(column.is_main);
        width -= column.is_main ? column.width : 0;
        spare += column.is_main && column.stretches ? std::max(0, column.width - USUAL) : 0;
    }
    const auto add = [&](bool second, int room) {
        for (size_t i = 0; i < columns.size(); ++i) {
            const int least = std::min(columns[i].width, KEPT);
            if (columns[i].is_main || columns[i].is_second != second || least > width + room)
                continue;
            seen[i] = true;
            width -= least;
        }
    };
    add(true, spare);
    add(false, 0);
    return seen;
}

}

ColumnShares share_width(const std::vector<ColumnNeed>& columns, int width)
{
    const auto seen = choose_seen(columns, width);
    ColumnShares shares;
    for (const auto& column : columns)
        shares.widths.push_back(column.width);
    shares.order.resize(columns.size());
    std::iota(shares.order.begin(), shares.order.end(), 0);
    std::ranges::stable_partition(shares.order, [&](int column) { return seen[column]; });

    const auto pick = [&](auto belongs) {
        std::vector<int*> picked;
        for (size_t i = 0; i < columns.size(); ++i)
            if (seen[i] && belongs(columns[i]))
                picked.push_back(&shares.widths[i]);
        return picked;
    };
    const auto all = pick([](const ColumnNeed&) { return true; });
    const auto stretching = pick([](const ColumnNeed& column) { return column.stretches; });
    narrow(stretching, total(all) - width, USUAL);
    narrow(pick([](const ColumnNeed& column) { return !column.is_main; }), total(all) - width);
    narrow(stretching, total(all) - width, READABLE);
    narrow(stretching, total(all) - width); // numbers that are cut look alike
    narrow(all, total(all) - width);
    widen(all, stretching, width - total(all));
    return shares;
}

}
