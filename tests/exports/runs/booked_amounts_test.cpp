/*
 * Checks how an invoice becomes gross amounts per VAT rate with a total, or codes of what blocks
 * it. The tests hand the sample invoice, a changed copy of it or a small document of their own to
 * read_booked_amounts. The helper told flattens rates and blockers into one list, so one
 * comparison also shows that no unexpected blocker came along.
 */
#include "exports/runs/booked_amounts.h"
#include "foundation/json_access.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::exports {

using testing::ElementsAre;

namespace {

// "19.0 119.00" for each rate, or the codes of what blocks.
std::vector<std::string> told(const BookedAmounts& amounts)
{
    std::vector<std::string> result;
    for (const auto& each : amounts.rates)
        result.push_back(each.vat_rate + " " + each.gross.to_fixed(2));
    for (const auto& issue : amounts.blockers)
        result.push_back(issue.code);
    return result;
}

}

TEST(BookedAmounts, FollowTheTotalsOfTheInvoice)
{
    const auto amounts = read_booked_amounts(test::sample_invoice(), "RE");
    // The rates must add up to the total checked below: 1732.64 + 3049.50 = 4782.14.
    EXPECT_THAT(told(amounts), ElementsAre("19.0 1732.64", "7.0 3049.50"));
    EXPECT_EQ(amounts.total.to_fixed(2), "4782.14");
}

TEST(BookedAmounts, AreNegativeWhereMoneyGoesBack)
{
    struct {
        const char* key;
        const char* value;
        bool negative;
    } cases[] = {{"invoice_type_code", "381", true}, {"invoice_variant", "CANCELLATION_INVOICE", true},
        {"invoice_variant", "CORRECTION_INVOICE", false}, {"invoice_variant", "FINAL_INVOICE", false}};
    // A small business gets one rate where the sample otherwise has two, and the sign must come
    // out the same on both ways.
    for (const bool small_business : {false, true})
        for (const auto& each : cases) {
            auto invoice = test::sample_invoice();
            invoice["seller"]["small_business"] = small_business ? "ja" : "nein";
            invoice["invoice"][each.key] = each.value;
            // Set in all cases, so the variants that stay positive show that this field alone does
            // not turn the sign.
            invoice["invoice"]["storno_mode"] = "CORRECTION";
            const auto amounts = read_booked_amounts(invoice, "RE");
            ASSERT_EQ(amounts.rates.size(), small_business ? 1U : 2U);
            EXPECT_EQ(amounts.rates[0].gross.is_negative(), each.negative) << each.value;
            EXPECT_EQ(amounts.total.is_negative(), each.negative) << each.value;
        }
}

TEST(BookedAmounts, ComeFromTheLinesOfOlderInvoices)
{
    // 3 times 9.999 is 29.997 net, and with 19 % on top 35.696, told as 35.70. The second line
    // shows that a total of 0 is a valid amount and keeps its rate.
    const Json line = {{"tax_rate", 19}, {"quantity", 3}, {"unit_price", 9.999}};
    EXPECT_THAT(told(read_booked_amounts({{"lines", {line, {{"tax_rate", 7}, {"total", 0}}}}}, "RE")),
        ElementsAre("19.0 35.70", "7.0 0.00"));
    EXPECT_THAT(told(read_booked_amounts({{"lines", {{{"total", 10}}}}}, "RE")),
        ElementsAre("DATEV_LINE_TAX_RATE_MISSING"));
    EXPECT_THAT(told(read_booked_amounts({{"lines", {{{"total", "zehn"}, {"tax_rate", 7}}}}}, "RE")),
        ElementsAre("DATEV_LINE_AMOUNT_INVALID"));
    EXPECT_THAT(told(read_booked_amounts(Json::object(), "RE")), ElementsAre("DATEV_INVOICE_LINES_MISSING"));
}

TEST(BookedAmounts, MustAddUpWithinTwoCents)
{
    auto invoice = test::sample_invoice();
    // The rates sum to 4782.14: a total of 4782.16 is two cents off and passes, while 4782.17 and
    // 4782.11 are three cents off, one in each direction, and block.
    for (const auto& [total, blocks] : {std::pair(4782.16, false), {4782.17, true}, {4782.11, true}}) {
        invoice["amounts"]["total_gross"] = total;
        EXPECT_EQ(!read_booked_amounts(invoice, "RE").blockers.empty(), blocks) << total;
    }
}

}
