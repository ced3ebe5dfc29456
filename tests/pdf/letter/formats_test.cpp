/*
 * Runs the formatters for amounts, percentages, numbers and dates through one table of results and
 * expected texts. German and English have their own forms, while another language gets a plain
 * one, and a value that cannot be read is returned as it came.
 */
#include "pdf/letter/formats.h"

#include <gtest/gtest.h>

namespace orvedo::pdf {

TEST(Formats, FollowTheLanguage)
{
    // Null is zero for an amount but empty for a date. 30 February does not exist and stays
    // unchanged. 23:30 UTC keeps its day, although it is already 6 March in Germany, and seven
    // past midnight is 12:07 AM.
    struct {
        std::string actual;
        const char* expected;
    } cases[] = {
        {format_currency(1234.5, "EUR", "de"), "1.234,50 €"},
        {format_currency(-1234.5, "EUR", "en"), "€-1,234.50"},
        {format_currency(1234.5, "EUR", "fr"), "1234.50 EUR"},
        {format_currency(nullptr, "EUR", "de"), "0,00 €"},
        {format_currency("abc", "EUR", "de"), "abc"},
        {format_currency(10, "JPY", "de"), "10,00 JPY"},
        {format_percent(nullptr, 2, "de"), "0%"},
        {format_percent(19, 2, "de"), "19,00%"},
        {format_percent(19, 2, "en"), "19.00%"},
        {format_number(1234567.891, 3, "de"), "1.234.567,891"},
        {format_number(999, 0, "en"), "999"},
        {format_date("2024-03-05", "de"), "05.03.2024"},
        {format_date("2024-03-05", "en"), "5 March 2024"},
        {format_date("2024-03-05", "fr"), "2024-03-05"},
        {format_date("2024-03-05T23:30:00Z", "de"), "05.03.2024"},
        {format_date("05.03.2024", "en"), "05.03.2024"},
        {format_date("2024-02-30", "de"), "2024-02-30"},
        {format_date(nullptr, "de"), ""},
        {format_datetime("2024-03-05T14:07:00", "en"), "5 March 2024 02:07 PM"},
        {format_datetime("2024-03-05T00:07:00", "en"), "5 March 2024 12:07 AM"},
        {format_datetime("2024-03-05", "de"), "05.03.2024 00:00"},
    };
    for (const auto& [actual, expected] : cases)
        EXPECT_EQ(actual, expected);
}

}
