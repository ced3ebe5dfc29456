#include "ui/widgets/lists/column_widths.h"

#include <gtest/gtest.h>

using namespace orvedo::ui;

// Type, number, customer, date, amount and status of a list of documents.
TEST(ColumnWidths, NumberCustomerAmountAndStatusGetTheirShareFirst)
{
    const std::vector<ColumnNeed> columns
        = {{150}, {120, true}, {260, true, true}, {90}, {110, true}, {100, true}, {50}};
    const struct {
        int room;
        std::vector<int> widths;
        bool main_ones_first;
        const char* because;
    } cases[] = {
        {900, {150, 120, 280, 90, 110, 100, 50}, false, "what is left over goes to the customer"},
        {860, {130, 120, 260, 90, 110, 100, 50}, false, "the type gives way"},
        {790, {104, 120, 260, 90, 110, 100, 50}, false, "the last column is scrolled to"},
        {600, {104, 120, 270, 90, 110, 100, 50}, true, "the main ones have the width to themselves"},
        {500, {104, 120, 170, 90, 110, 100, 50}, true, "the longest text is cut, no other"},
    };
    for (const auto& [room, widths, main_ones_first, because] : cases) {
        const auto shares = share_width(columns, room);
        EXPECT_EQ(shares.widths, widths) << because;
        EXPECT_EQ(shares.main_ones_first, main_ones_first) << because;
    }
    EXPECT_TRUE(share_width({}, 500).widths.empty());
}
