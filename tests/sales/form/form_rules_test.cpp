/*
 * Checks two rules for the editor form: how the buyer's reference moves when the buyer's data
 * changes, and how a percentage allowance is split among the tax rates of the positions. The first
 * runs each case down two paths, new data for the same buyer and another buyer in his place. The
 * second feeds the split result to the calculator.
 */
#include "sales/form/form_rules.h"

#include "foundation/json_access.h"
#include "sales/document/invoice_calculator.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(FormRules, TheBuyersReferenceFollowsHisDataUnlessItWasTyped)
{
    const BuyerForm before{.global_id = "04011-1", .endpoint_id = "a@b.de"};
    const BuyerForm now{.global_id = "04011-2", .endpoint_id = "c@d.de"};
    const struct {
        const char* reference;
        bool for_authority;
        const char* updated; // the same buyer, with other data
        const char* chosen; // another buyer in his place
    } cases[] = {{"04011-1", false, "04011-2", "c@d.de"}, {"a@b.de", false, "c@d.de", "c@d.de"},
        {"a@b.de", true, "c@d.de", "04011-2"}, {"Abteilung 7", true, "Abteilung 7", "Abteilung 7"}};
    for (const auto& [reference, for_authority, updated, chosen] : cases) {
        EditorForm form;
        form.for_authority = for_authority;
        form.buyer_ref = reference;
        // Copied before the update, so that both paths start from the same reference.
        auto other = form;
        update_buyer_reference(form, before, now);
        EXPECT_EQ(form.buyer_ref, updated) << reference;
        drop_buyer_reference(other, before);
        take_over_buyer_reference(other, now);
        EXPECT_EQ(other.buyer_ref, chosen) << reference;
    }
}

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
    // With the fixed amount erased, 10 % of 1000 remains per rate.
    EXPECT_EQ(totals.allowance_total, 200.0);
    EXPECT_EQ(totals.tax_amount, 0.9 * (70 + 190));

    auto once = items;
    spread_over_rates(once, positions);
    EXPECT_EQ(once, items) << "a second time changes nothing";
}

}
