/*
 * Checks two readings of typed numbers: one for money, which returns nothing when the meaning is
 * doubtful, and one for other fields, which accepts more.
 */
#include "foundation/money_input.h"

#include <gtest/gtest.h>

TEST(MoneyInput, RefusesWhatIsNotSurelyMeant)
{
    // A dot before three digits groups thousands, so "2.000" is 2000, while "12.50" has a decimal
    // point. "0.125" fits neither and is refused. Invisible signs inside a number are skipped.
    struct {
        const char* text;
        std::optional<double> amount;
    } const cases[] = {{"1.234,56", 1234.56}, {"12,5", 12.5}, {"12.50", 12.5}, {"-3", -3.0}, {"- 3", -3.0},
        {"1 234,50", 1234.5}, {"12 50", std::nullopt}, {"2.000", 2000.0}, {" 2.000 € ", 2000.0},
        {"0.125", std::nullopt}, {"1.2345", std::nullopt}, {"0,005", std::nullopt}, {"0,2x4", std::nullopt},
        {"\u200E1.2\u00AD34,56", 1234.56}, {"95 EUR", std::nullopt}, {"95,-", std::nullopt},
        {"1,234.50", std::nullopt}, {"1,5.000", std::nullopt}, {"10 %", std::nullopt}, {"1e3", std::nullopt},
        {"", std::nullopt}};
    for (const auto& [text, amount] : cases)
        EXPECT_EQ(orvedo::parse_money(text), amount) << text;
}

TEST(TypedNumber, ReadsThousandsAsFormsWriteThem)
{
    // Here "0.125" is a fraction, because a lone 0 cannot be followed by a group of thousands,
    // whereas "1.250" is 1250.
    const std::pair<const char*, double> cases[]
        = {{"1.250", 1250}, {"-1.234.567", -1234567}, {"0.125", 0.125}, {"12.5", 12.5}, {"1.250,5", 1250.5}};
    for (const auto& [text, number] : cases)
        EXPECT_EQ(orvedo::parse_typed_number(text), number) << text;
}
