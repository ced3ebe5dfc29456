/*
 * Checks the editable row of a line item: reading it from a record or a document line,
 * recalculating it after a change, and writing it back. Allowances and charges are kept as
 * percentages or typed amounts, which decides whether they move with the quantity. The
 * PositionTable tests then work on several rows, for calculation, totals and validation.
 */
#include "sales/document/position_row.h"

#include <array>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::sales {

namespace {

PositionRow row_of(double quantity, double price, std::optional<double> rate = std::nullopt)
{
    PositionRow row;
    row.description = "Arbeit";
    row.quantity = quantity;
    row.unit_price = price;
    row.tax_rate = rate;
    return row;
}

}

TEST(PositionRow, KeepsTheUnitOfTheLineAndShowsAKnownOne)
{
    struct {
        Json record;
        const char* unit;
        const char* code;
    } cases[] = {
        {Json::object(), "Stk", "C62"},
        {{{"unit", "Std."}, {"x", 1}}, "Std.", "HUR"},
        {{{"unit", "hur"}, {"x", 1}}, "Std", "C62"},
        {{{"unit", "Karton"}, {"unit_code", "ct"}}, "Stk", "CT"},
        {{{"unit", "Monat"}, {"unit_code", "C62"}}, "Monat", "C62"},
        {{{"unit", "Karton"}, {"unit_code", "kgm"}}, "kg", "KGM"},
    };
    // The unit code is kept in capitals even when its unit isn't among those shown, as with "ct",
    // which appears as Stk. Writing the row to a record and reading it again must give an equal
    // row.
    for (const auto& [record, unit, code] : cases) {
        const auto row = position_from_record(record);
        EXPECT_EQ(row.unit, unit) << record;
        EXPECT_EQ(row.unit_code, code) << record;
        EXPECT_EQ(position_from_record(position_record(row)), row);
    }
}

TEST(PositionRow, APercentageFollowsTheRowAndATypedAmountStays)
{
    auto row = position_from_record({{"quantity", 2.0}, {"unit_price", 50.0}, {"tax_rate", 19.0},
        {"line_allowances", {{"percent", 10}}}});
    // 2 x 50 less 10 % is 90, and 19 % tax on that makes 107.10.
    const auto line = document_line(row, 3);
    EXPECT_EQ(line["line_extension_amount"], 90.0);
    EXPECT_EQ(line["discount_percent"], 10.0);
    EXPECT_EQ(line["gross_amount"], 107.1);
    EXPECT_EQ(line["line_no"], 3);
    EXPECT_EQ(allowance_summary(row), "−10.00€ (10.0%)");

    row = position_from_line(line); // opened again
    row.line_charges = Json::parse(R"([{"amount": 8}])");
    EXPECT_EQ(charge_summary(row), "+8.00€");
    // The 10 % follows the row while the typed 8 stays. Quantity 4 gives 200 - 20 + 8 = 188,
    // quantity -1 gives -50 + 5 + 8 = -37, and quantity 0 leaves the charge alone.
    for (const auto& [quantity, net] : {std::pair(4.0, 188.0), std::pair(-1.0, -37.0), std::pair(0.0, 8.0)}) {
        row.quantity = quantity;
        EXPECT_EQ(line_net(row), net) << quantity;
    }
}

TEST(PositionRow, APercentageOfAnOlderRecordHasItsBaseAgain)
{
    // An amount of 10 equals 10 % of 100, so it is treated as a percentage and grows to 20: 200 -
    // 20 = 180. An amount of 12 doesn't fit, so it counts as typed: 200 - 12 = 188.
    for (const auto& [amount, net] : {std::pair(10.0, 180.0), std::pair(12.0, 188.0)}) {
        auto row = position_from_record({{"quantity", 1.0}, {"unit_price", 100.0},
            {"line_allowances", {{{"percent", 10}, {"amount", amount}}}}});
        row.quantity = 2.0;
        EXPECT_EQ(line_net(row), net) << amount;
    }
}

TEST(PositionRow, ExemptCategoryTakesTheTaxAway)
{
    auto row = row_of(1, 10, 19.0);
    set_vat_category(row, "K");
    row.exempt_reason = "Innergemeinschaftlich";
    EXPECT_EQ(row.tax_rate, 0.0);
    // Going back to S clears the exemption reason but doesn't bring back the former 19 %; the rate
    // has to be entered again.
    set_vat_category(row, "S");
    EXPECT_EQ(row.exempt_reason, "");
    EXPECT_EQ(row.tax_rate, 0.0);
}

TEST(PositionRow, RefusesLinesWithoutReadableNumbers)
{
    EXPECT_EQ(position_from_line({{"name", "Plakat"}, {"description", "150 g/m²"}}).description,
        "Plakat\n150 g/m²");
    EXPECT_EQ(position_from_line({{"name", "A"}, {"line_extension_amount_per_unit", "1.234,50"}}).unit_price,
        1234.5);
    // A quantity that can't be read throws, so no row with an invented quantity is made.
    EXPECT_THROW(position_from_line({{"name", "A"}, {"invoiced_quantity", "drei"}}), std::invalid_argument);
}

TEST(PositionTable, GivesWhatAmountsAreWorkedOutFrom)
{
    PositionRow row;
    row.quantity = 2;
    row.unit_price = 50;
    row.line_allowances = {{{"amount", 10.0}}};
    const auto lines = get_lines_for_calculation(std::array{row});
    EXPECT_EQ(lines[0]["net_amount"], 90.0);
    EXPECT_EQ(lines[0]["tax_rate"], 0.0) << "none was entered";
    EXPECT_EQ(lines[0]["line_allowances"].size(), 1U);
}

TEST(PositionTable, TaxIsRoundedPerLine)
{
    const std::vector<PositionRow> rows(3, row_of(1, 0.03, 19.0));
    const auto totals = position_totals(rows);
    // 19 % of 0.03 is 0.0057, rounded to 0.01 per line and 0.03 for three. Rounding the tax on the
    // sum of 0.09 would give 0.02.
    EXPECT_EQ(totals.tax_total, 0.03);
    EXPECT_EQ(totals.total_gross, 0.12);
}

TEST(PositionTable, NamesWhatALineLacks)
{
    // Lines count from 1, and one line can lack several things at once. A description of blanks
    // counts as missing.
    auto empty = row_of(0, -1);
    empty.description = " ";
    EXPECT_THAT(validate_lines_for_snapshot(std::vector{row_of(1, 1), empty}).errors,
        ::testing::ElementsAre(
            "Zeile 2: Beschreibung fehlt", "Zeile 2: Ungültige Menge", "Zeile 2: Negativer Einzelpreis"));
}

}
