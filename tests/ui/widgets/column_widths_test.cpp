/*
 * Checks how share_width divides a given room among the columns of a list: how wide each becomes
 * and in which order they stand. The same seven columns are tried in ever less room, so the cases
 * show step by step what is given up first. The order lists column indices from left to right,
 * with what has to be scrolled to at its end.
 */
#include "ui/widgets/lists/column_widths.h"

#include <gtest/gtest.h>

using namespace orvedo::ui;

// Type, number, customer, date, amount, status and a mark of a list of documents.
TEST(ColumnWidths, NumberCustomerAmountAndStatusAreAlwaysInSight)
{
    const std::vector<ColumnNeed> columns = {{.width = 150}, {.width = 120, .is_main = true},
        {.width = 260, .is_main = true, .stretches = true}, {.width = 90, .is_second = true},
        {.width = 110, .is_main = true}, {.width = 100, .is_main = true}, {.width = 50}};
    // At 745, columns 1 to 6 take 120 + 275 + 90 + 110 + 100 + 50 = 745, so column 0 goes behind
    // them at its full 150.
    const struct {
        int room;
        std::vector<int> widths;
        std::vector<int> order;
        const char* because;
    } cases[] = {
        {900, {150, 120, 280, 90, 110, 100, 50}, {0, 1, 2, 3, 4, 5, 6}, "the customer takes what is left"},
        {860, {130, 120, 260, 90, 110, 100, 50}, {0, 1, 2, 3, 4, 5, 6}, "the type gives way"},
        {800, {120, 120, 260, 90, 110, 100, 50}, {0, 1, 2, 3, 4, 5, 6}, "the mark is scrolled to"},
        {745, {150, 120, 275, 90, 110, 100, 50}, {1, 2, 3, 4, 5, 6, 0}, "the type is, too"},
        {600, {150, 120, 270, 90, 110, 100, 50}, {1, 2, 4, 5, 0, 3, 6}, "the main ones are alone"},
        {500, {150, 120, 170, 90, 110, 100, 50}, {1, 2, 4, 5, 0, 3, 6}, "the longest text is cut"},
        {445, {150, 120, 115, 90, 110, 100, 50}, {1, 2, 4, 5, 0, 3, 6}, "the number stays whole"},
    };
    for (const auto& [room, widths, order, because] : cases) {
        const auto shares = share_width(columns, room);
        EXPECT_EQ(shares.widths, widths) << because;
        EXPECT_EQ(shares.order, order) << because;
    }
    EXPECT_TRUE(share_width({}, 500).widths.empty());
}
