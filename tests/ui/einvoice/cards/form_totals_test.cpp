/*
 * Adds up a one-line invoice through total_up, which reads the positions, the down payments and
 * the company's tax status from the record. The record is changed between calls, and each call
 * counts anew.
 */
#include "ui/einvoice/cards/form_totals.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

FormRecord invoice_over(double price)
{
    sales::EditorForm form;
    form.positions = {{.description = "Wände streichen", .unit_price = price, .tax_rate = 19.0}};
    return make_record(form, {});
}

}

TEST(FormTotals, DownPaymentsAreSettled)
{
    auto record = invoice_over(100);
    // 100 net and 19 % tax make 119.
    EXPECT_EQ(total_up(record).settlement.amount_due(), Decimal(119));
    EXPECT_TRUE(total_up(record).settlement.prepayments.empty());

    record.form.prepay_rows = {{.description = "Abschlag", .tax_rate = "19", .amount_gross = "150"}};
    const auto totals = total_up(record);
    EXPECT_DOUBLE_EQ(totals.sums.tax_inclusive, 119);
    ASSERT_EQ(totals.settlement.prepayments.size(), 1);
    // 119 less 150 gross is -31: an overpayment stays negative and is not cut to zero.
    EXPECT_EQ(totals.settlement.amount_due(), Decimal(-31));
}

TEST(FormTotals, ASmallBusinessChargesNoTax)
{
    auto record = invoice_over(100);
    // The position keeps its rate of 19; the company's flag alone takes the tax away.
    record.parties.company.small_business = true;
    EXPECT_DOUBLE_EQ(total_up(record).sums.tax_inclusive, 100);
}
