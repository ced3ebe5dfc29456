/*
 * Checks how amounts typed by people are read and how numbers are turned back into text.
 */
#include "foundation/numbers.h"

#include <gtest/gtest.h>

namespace orvedo {

// Stricter than parse_bank_amount: the comma is the decimal sign and dots must group by three, so
// "1,234.56" and "1.2,5" are refused instead of guessed.
TEST(Amounts, AreReadAsPeopleTypeThem)
{
    struct {
        const char* text;
        std::optional<double> number;
    } cases[] = {{"12,5", 12.5}, {" 12.5 ", 12.5}, {"1.234,56 €", 1234.56}, {"1.234.567,00", 1234567.0},
        {"10 %", 10.0}, {"-3,20", -3.2}, {"1 234,5", 1234.5}, {"", std::nullopt},
        {"12,50 oder so", std::nullopt}, {"1,234.56", std::nullopt}, {"1.2,5", std::nullopt},
        {"1,2,3", std::nullopt}};
    for (const auto& [text, number] : cases)
        EXPECT_EQ(parse_amount(text), number) << text;
}

// An amount that rounds to zero loses its minus sign, and 0.125, an exact half, goes to the even
// "0,12".
TEST(Amounts, AreShownWithCommaAndThousands)
{
    struct {
        double amount;
        const char* text;
    } cases[] = {{0, "0,00"}, {-0.001, "0,00"}, {-3.2, "-3,20"}, {0.999, "1,00"}, {0.125, "0,12"},
        {1234.5, "1.234,50"}, {-123456, "-123.456,00"}, {1234567, "1.234.567,00"}};
    for (const auto& [amount, text] : cases)
        EXPECT_EQ(format_money(amount), text);
}

TEST(Amounts, AreWrittenWithoutPowersOfTen)
{
    struct {
        double number;
        const char* text;
    } cases[] = {{100000, "100000"}, {-2e-4, "-0.0002"}, {17.1, "17.1"}};
    for (const auto& [number, text] : cases)
        EXPECT_EQ(shortest_text(number), text);
    // The largest, smallest normal and smallest subnormal doubles must survive the way to text and
    // back unchanged.
    for (const double longest : {-1.7976931348623157e308, -2.2250738585072014e-308, -5e-324})
        EXPECT_EQ(parse_number(shortest_text(longest)), longest);
}

}
