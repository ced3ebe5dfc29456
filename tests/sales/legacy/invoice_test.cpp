/*
 * Checks the rounding and the order of sums in the older invoice model, first for a document, then
 * for one line.
 */
#include "sales/legacy/invoice.h"

#include <gtest/gtest.h>

namespace orvedo::sales::legacy {
namespace {

TEST(LegacyInvoice, RoundsTaxForEachLineAndAllowance)
{
    Invoice invoice;
    invoice.items = {{.description = "A", .quantity = 1, .unit_price = 10},
        {.description = "B", .quantity = 1, .unit_price = 10}};
    // The allowance with only a percentage deducts nothing: 20 - 5 = 15. Tax is 1.90 + 1.90 - 0.95
    // = 2.85.
    invoice.document_allowances = {{.amount = 5}, {.percentage = 10}};
    invoice.recompute_totals();
    EXPECT_DOUBLE_EQ(invoice.subtotal, 15.00);
    EXPECT_DOUBLE_EQ(invoice.tax_amount, 2.85);
    EXPECT_DOUBLE_EQ(invoice.total, 17.85);
}

TEST(LegacyInvoice, TakesAllowancesAndChargesIntoTheLine)
{
    LineItem line{.description = "A",
        .quantity = 1,
        .unit_price = 100,
        .allowances = {{.amount = 10}},
        .charges = {{.amount = 2.5}}};
    line.compute();
    EXPECT_DOUBLE_EQ(line.total, 92.5);
    line = {.description = "B", .quantity = 3, .unit_price = 19.99};
    line.compute();
    EXPECT_DOUBLE_EQ(line.total, 59.97);
    // 59.97 at 19 % is 11.3943, rounded to 11.39.
    EXPECT_DOUBLE_EQ(line.vat_amount(), 11.39);
}

}
}
