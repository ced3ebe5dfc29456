/*
 * Checks that an allowance or charge on a position without a reason is reported with its place.
 */
#include "ui/einvoice/form_checks.h"

#include <gtest/gtest.h>

using namespace orvedo;

TEST(FormChecks, ADiscountOfAPositionNeedsItsReason)
{
    std::vector<sales::PositionRow> positions(3);
    positions[0].line_allowances = Json::array({{{"amount", "5.00"}, {"reason_text", "Treue"}}});
    positions[1].line_charges = Json::array({{{"amount", "5.00"}}});
    const auto findings = ui::check_reasons(positions);
    ASSERT_EQ(findings.size(), 1u);
    // The place counts from 0 and the message from 1, so lines[1] is "Position 2". The third
    // position has neither and stays silent.
    EXPECT_EQ(findings[0].place, "lines[1]");
    EXPECT_EQ(findings[0].message, "Position 2: Grund oder Grund-Code bei Rabatten/Zuschlägen erforderlich");
}
