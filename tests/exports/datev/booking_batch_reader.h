/*
 * Reads a written booking batch back and checks it while adding up what it books. The constructor
 * does all the checking: the header comes first and supplies the account length and the period by
 * which each booking row is then judged. Violations are recorded as test failures, but a file with
 * fewer than two rows throws. Afterwards balances() and bookings() give the totals for comparison
 * with what a test expects.
 */
#pragma once

#include "exports/datev/layouts.h"
#include "foundation/files/csv.h"
#include "foundation/files/text_encoding.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "support/app_data.h"

#include <gtest/gtest.h>
#include <map>
#include <set>

namespace orvedo::exports {

// Reads a booking batch as the tax adviser's software does and tests every rule of the format.
class BookingBatchReader {
public:
    explicit BookingBatchReader(const std::filesystem::path& file) : text_(test::read_text(file))
    {
        EXPECT_TRUE(file.filename().string().starts_with("EXTF_")) << file;
        EXPECT_TRUE(text_.ends_with("\r\n"));
        // Text that cannot be decoded is treated as empty, which then ends in the exception below.
        const auto rows = read_csv(decode_text(text_).value_or(""), ';');
        if (rows.size() < 2)
            throw std::runtime_error("no booking batch");
        // Must precede the bookings, because it sets the values they are measured against. The
        // checks sit in functions of their own since the ASSERT macros need a function returning
        // void and cannot stand in a constructor.
        check_header(rows[0].fields);
        EXPECT_EQ(rows[1].fields.size(), 125U);
        for (size_t i = 2; i < rows.size(); ++i)
            check_booking(rows[i].fields);
    }

    // Debit less credit, in euros: "8400" gives what the revenue account has earned, below zero.
    std::map<std::string, std::string> balances() const
    {
        std::map<std::string, std::string> result;
        for (const auto& [account, cents] : cents_)
            result[account] = Decimal::from_cents(cents).to_fixed(2);
        return result;
    }
    size_t bookings() const { return bookings_; }

private:
    using Fields = std::vector<std::string>;

    void check_header(const Fields& header)
    {
        ASSERT_EQ(header.size(), 31U);
        EXPECT_EQ(header[0] + header[1] + header[2] + header[3] + header[4], "EXTF70021Buchungsstapel13");
        EXPECT_EQ(header[5].size(), 17U);
        // An unreadable length becomes 0, so the length checks of the bookings fail instead of
        // passing unnoticed.
        account_length_ = static_cast<size_t>(parse_integer(header[13]).value_or(0));
        first_ = header[14];
        last_ = header[15];
        // The business year has to begin on 1 January of the year in which the period starts, and
        // the period may not cross into another year.
        EXPECT_EQ(header[12], first_.substr(0, 4) + "0101");
        EXPECT_EQ(first_.substr(0, 4), last_.substr(0, 4));
        EXPECT_EQ(header[20], "0") << "would lock the bookings";
    }

    void check_booking(const Fields& row)
    {
        ASSERT_EQ(row.size(), 125U);
        ++bookings_;
        // Columns are counted from 1 as in the format, hence the minus one at each access.
        // Anything filled outside this set is reported.
        const std::set<size_t> allowed = {1, 2, 3, 7, 8, 9, 10, 11, 14, 48, 49, 114};
        for (size_t column = 1; column <= row.size(); ++column)
            EXPECT_TRUE(row[column - 1].empty() || allowed.contains(column)) << column;
        const auto amount = Decimal::parse(replace_all(row[0], ",", "."));
        ASSERT_TRUE(amount && *amount > Decimal()) << row[0];
        EXPECT_TRUE(row[1] == "S" || row[1] == "H");
        // The customer's account has one digit more than the ledger accounts, for example 10001
        // beside 8400.
        EXPECT_EQ(row[6].size(), account_length_ + 1) << row[6];
        EXPECT_TRUE(row[6][0] >= '1' && row[6][0] <= '6') << row[6];
        EXPECT_EQ(row[7].size(), account_length_) << row[7];
        EXPECT_TRUE(row[8].empty() || row[8].size() == 4U) << row[8];
        // The row holds day and month without a year. With a period in 2024, "1503" becomes
        // 20240315, which can be compared as text because the width is fixed.
        const auto day = first_.substr(0, 4) + row[9].substr(2) + row[9].substr(0, 2);
        EXPECT_TRUE(row[9].size() == 4 && day >= first_ && day <= last_) << row[9];
        EXPECT_TRUE(!row[10].empty() && row[10].size() <= 36) << row[10];
        EXPECT_LE(to_code_points(row[13]).size(), 60U) << row[13];
        EXPECT_EQ(row[113], "0");
        // S debits the first account and credits the second; H does the opposite. An S booking of
        // 119,00 from 10001 to 8400 adds 11900 cents to one and takes them from the other, so the
        // balances sum to zero.
        const auto sign = row[1] == "S" ? 1 : -1;
        cents_[row[6]] += sign * amount->to_cents();
        cents_[row[7]] -= sign * amount->to_cents();
    }

    std::string text_;
    std::string first_;
    std::string last_;
    size_t account_length_ = 0;
    size_t bookings_ = 0;
    std::map<std::string, long long> cents_;
};

}
