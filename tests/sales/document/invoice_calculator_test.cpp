/*
 * Checks the arithmetic of invoices: totals with allowances, charges and tax groups, numbers read
 * from loosely typed JSON, and the rounding of single lines. Small helpers build the records, and
 * shown() turns a result into one line of text, so that one comparison covers the totals and the
 * tax groups together.
 */
#include "sales/document/invoice_calculator.h"
#include "sales/form/sales_logic.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace orvedo::sales {

namespace {

Json line(double net, double rate, const std::string& category = "S")
{
    return {{"net_amount", net}, {"tax_rate", rate}, {"tax_category_code", category}};
}

Json amount_of(double amount, double rate, const std::string& category = "S")
{
    return {{"amount", amount}, {"tax_rate", rate}, {"tax_category_code", category}};
}

// The amount is 0, so the calculator has to work it out from the percentage.
Json percent_of(double percent, double rate)
{
    return {{"amount", 0.0}, {"percent", percent}, {"tax_rate", rate}};
}

// Reads as net, allowances, charges, sum before tax, tax and payable, then taxable amount and tax
// of each group. The groups are written in the order in which they come, so that order is compared
// too.
std::string shown(const CalculatorTotals& totals)
{
    std::string text = fmt::format("{:.2f} -{:.2f} +{:.2f} = {:.2f}, {:.2f}, {:.2f} |", totals.line_net,
        totals.allowance_total, totals.charge_total, totals.tax_exclusive, totals.tax_amount, totals.payable);
    for (const auto& group : totals.tax_breakdown)
        text += fmt::format(
            " {} {:g}%: {:.2f}/{:.2f}", group.category, group.rate, group.taxable_amount, group.tax_amount);
    return text;
}

}

TEST(InvoiceTotals, MatchAmountsWorkedOutByHand)
{
    struct Case {
        const char* name;
        Json lines;
        Json allowances;
        Json charges;
        std::string totals;
    };
    // In the case with several rates the lines make 460. Ten percent of that whole sum, 46, is
    // taken from the 19% group alone: 300 - 46 = 254, with 48.26 tax. Adding 3.50 for the 7% group
    // gives 51.76. Tax is rounded for each group: 1.50 at 19% is 0.285 and becomes 0.29.
    const Case cases[] = {
        {"allowance at the rate of the lines", {line(100, 19)}, {amount_of(10, 19)}, Json::array(),
            "100.00 -10.00 +0.00 = 90.00, 17.10, 107.10 | S 19%: 90.00/17.10"},
        {"allowance at a rate that no line has", {line(100, 19)}, {amount_of(10, 7)}, Json::array(),
            "100.00 -10.00 +0.00 = 90.00, 18.30, 108.30 | S 19%: 100.00/19.00 S 7%: -10.00/-0.70"},
        {"charge without tax", {line(100, 19)}, Json::array(), {amount_of(5, 0, "Z")},
            "100.00 -0.00 +5.00 = 105.00, 19.00, 124.00 | S 19%: 100.00/19.00 Z 0%: 5.00/0.00"},
        {"percentage that leaves fractions of a cent", {line(100, 19)}, {percent_of(3.333, 19)},
            Json::array(), "100.00 -3.33 +0.00 = 96.67, 18.37, 115.04 | S 19%: 96.67/18.37"},
        {"half a cent rounds up", {line(1.5, 19)}, Json::array(), Json::array(),
            "1.50 -0.00 +0.00 = 1.50, 0.29, 1.79 | S 19%: 1.50/0.29"},
        {"half a cent rounds away from zero", {line(-7.5, 19)}, Json::array(), Json::array(),
            "-7.50 -0.00 +0.00 = -7.50, -1.43, -8.93 | S 19%: -7.50/-1.43"},
        {"several rates, exempt and reverse-charge lines",
            {line(200, 19), line(50, 7), line(80, 0, "E"), line(30, 0, "AE"), line(100, 19)},
            {percent_of(10, 19)}, Json::array(),
            "460.00 -46.00 +0.00 = 414.00, 51.76, 465.76 | S 19%: 254.00/48.26 S 7%: 50.00/3.50 E 0%: "
            "80.00/0.00 AE 0%: 30.00/0.00"},
        {"nothing", Json::array(), Json::array(), Json::array(), "0.00 -0.00 +0.00 = 0.00, 0.00, 0.00 |"},
    };
    for (const auto& test : cases)
        EXPECT_EQ(shown(InvoiceCalculator().calculate_totals(test.lines, test.allowances, test.charges)),
            test.totals)
            << test.name;
}

TEST(InvoiceTotals, ReadLinesOfEveryOrigin)
{
    // The rates 19, 19.0 and "19" fall into one group. "12,50" is read with a decimal comma, and a
    // null tax_rate gives way to vat_rate. A net_amount of 0 counts as a value, so the line_total
    // of 99 is not used in its place.
    const Json lines = {{{"net_amount", 10.0}, {"tax_rate", 19}}, {{"net_amount", 10.0}, {"tax_rate", 19.0}},
        {{"net_amount", 10.0}, {"tax_rate", "19"}},
        {{"net_amount", "12,50"}, {"tax_rate", nullptr}, {"vat_rate", 7}},
        {{"net_amount", 0}, {"line_total", 99}, {"tax_rate", 7}}};
    EXPECT_EQ(shown(InvoiceCalculator().calculate_totals(lines)),
        "42.50 -0.00 +0.00 = 42.50, 6.58, 49.08 | S 19%: 30.00/5.70 S 7%: 12.50/0.88");
    EXPECT_THROW(InvoiceCalculator().calculate_totals({"no record"}), std::invalid_argument);
}

TEST(InvoiceTotals, PercentageFollowsPositionsAndTypedAmountStays)
{
    // The stored amount is just 10 percent of its base of 100, so it follows the lines and becomes
    // 30 of 300. The 12 does not fit that percentage, counts as typed by hand and stays.
    const Json stored = {{"amount", 10.0}, {"percent", 10.0}, {"base_amount", 100.0}, {"tax_rate", 19.0}};
    auto typed = stored;
    typed["amount"] = 12.0;
    const auto lines = Json::array({line(300, 19)});
    const InvoiceCalculator calculator;
    EXPECT_EQ(calculator.calculate_totals(lines, Json::array({stored})).allowance_total, 30.0);
    EXPECT_EQ(calculator.calculate_totals(lines, Json::array({typed})).allowance_total, 12.0);
}

TEST(InvoiceTotals, TwoHundredLinesAddUpExactly)
{
    auto lines = Json::array();
    // 0.1 has no exact double, so plain adding would drift away from 20. Rounding the tax line by
    // line would fail as well: 0.019 becomes 0.02, and 200 times that is 4.00 instead of 3.80.
    for (int i = 0; i < 200; ++i)
        lines.push_back(line(0.1, 19));
    const auto amounts = SalesLogic().calculate_totals(lines);
    EXPECT_EQ(amounts["subtotal_net"], 20.0);
    EXPECT_EQ(amounts["tax_total"], 3.8);
    EXPECT_EQ(amounts["total_gross"], 23.8);
}

TEST(LineAmounts, AreRoundedFromTheExactDouble)
{
    // Three times 0.835 is 2.505 on paper, but the double lies just below and gives 2.50. The tie
    // 0.125 is exact and goes to 0.12, unlike the half cents of tax in the totals. In the last
    // case 100 - 10 + 5 = 95 net, and 19% on top makes 113.05, while line_total stays at quantity
    // times price.
    struct {
        Json line;
        double total;
        double net;
        double gross;
    } cases[] = {
        {{{"quantity", 3}, {"unit_price", 0.835}}, 2.5, 2.5, 2.5},
        {{{"quantity", 1}, {"unit_price", 0.125}}, 0.12, 0.12, 0.12},
        {{{"quantity", "2,5"}, {"unit_price", 4.0}}, 10.0, 10.0, 10.0},
        {{{"quantity", 2}, {"unit_price", 50.0}, {"tax_rate", "19 %"},
             {"line_allowances", {{{"percent", 10}}}}, {"line_charges", {{"amount", 5.0}}}},
            100.0, 95.0, 113.05},
    };
    for (const auto& test : cases) {
        const auto amounts = InvoiceCalculator::line_amounts(test.line);
        EXPECT_EQ(amounts.line_total, test.total) << test.line;
        EXPECT_EQ(amounts.net_amount, test.net) << test.line;
        EXPECT_EQ(amounts.gross_amount, test.gross) << test.line;
    }
}

}
