#include "sales/form/form_rules.h"

#include "foundation/json_access.h"
#include "sales/document/invoice_calculator.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(FormRules, APercentageLowersTheTaxOfEachRate)
{
    std::vector<PositionRow> positions(2);
    positions[0].unit_price = positions[1].unit_price = 1000;
    positions[0].tax_rate = 7;
    positions[1].tax_rate = 19;
    Json items = {{{"percent", 10.0}, {"amount", 0.0}, {"reason", "Treue"}, {"tax_rate", 19.0}},
        {{"percent", 0.0}, {"amount", 5.0}, {"tax_rate", 19.0}}};
    spread_over_rates(items, positions);
    ASSERT_EQ(items.size(), 3);
    EXPECT_EQ(text_at(items[0], "reason"), "Treue 10 %");
    items.erase(2);
    const auto totals = InvoiceCalculator().calculate_totals(document_lines(positions), items);
    EXPECT_EQ(totals.allowance_total, 200.0);
    EXPECT_EQ(totals.tax_amount, 0.9 * (70 + 190));

    auto once = items;
    spread_over_rates(once, positions);
    EXPECT_EQ(once, items) << "a second time changes nothing";
}

}
