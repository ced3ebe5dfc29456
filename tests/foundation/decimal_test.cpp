/*
 * Checks exact decimal arithmetic for money, its conversion from and to double, and the separate
 * rounding of plain doubles.
 */
#include "foundation/decimal.h"
#include "foundation/numbers.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

Decimal number(const char* text)
{
    return Decimal::parse(text).value();
}

// Halves move away from zero on both sides, and a result of zero still shows its two places.
TEST(Decimal, RoundsHalfAwayFromZero)
{
    struct {
        const char* value;
        const char* cents;
    } cases[]
        = {{"2.675", "2.68"}, {"-2.675", "-2.68"}, {"0.0049", "0.00"}, {"-0.005", "-0.01"}, {"7", "7.00"}};
    for (const auto& [value, cents] : cases)
        EXPECT_EQ(number(value).to_fixed(2), cents) << value;
}

TEST(Decimal, StaysExactThroughSumsAndTaxes)
{
    Decimal sum;
    for (int i = 0; i < 200; ++i)
        sum += Decimal::from_double(0.1);
    // As doubles, 200 additions of 0.1 would drift away from 20.
    EXPECT_EQ(sum, Decimal(20));
    EXPECT_EQ(number("1234.56").percent(19).to_string(), "234.5664");
    EXPECT_EQ(Decimal(10).divided_by(3, 2).to_string(), "3.33");
    EXPECT_EQ(number("-119.70").to_cents(), -11970);
    EXPECT_EQ(number("008.50").to_string(), "8.50");
}

// Conversion takes the shortest text that gives the same double back, so 0.1 doesn't bring its
// binary tail along.
TEST(Decimal, TakesNumbersAsAPersonWritesThem)
{
    struct {
        double value;
        const char* text;
    } cases[] = {{0.1, "0.1"}, {-12.35, "-12.35"}, {100000.0, "100000"}, {2.125, "2.125"},
        {0.1 + 0.2, "0.30000000000000004"}};
    for (const auto& [value, text] : cases) {
        EXPECT_EQ(Decimal::from_double(value).to_string(), text);
        EXPECT_EQ(number(text).to_double(), value) << text;
    }
    // The leftover is about 5.6e-17, which counts as nothing.
    EXPECT_TRUE(Decimal::from_double(0.1 + 0.2 - 0.3).is_zero()) << "nobody owes that";
}

TEST(Decimal, RefusesWhatIsNoNumber)
{
    for (const char* text : {"", "-", "1,5", "1.2.3", " 1", "1e5", "0x10"})
        EXPECT_FALSE(Decimal::parse(text)) << text;
}

// The double nearest to 2.675 lies slightly below it, hence 2.67 where Decimal gives 2.68. True
// halves such as 0.125 go to the even digit.
TEST(Round2HalfEven, FollowsTheExactBinaryValue)
{
    struct {
        double value, rounded;
    } cases[] = {{2.675, 2.67}, {0.125, 0.12}, {0.375, 0.38}, {1.005, 1.0}, {-0.001, 0.0}};
    for (const auto& [value, rounded] : cases)
        EXPECT_EQ(round2_half_even(value), rounded) << value;
}

}
}
