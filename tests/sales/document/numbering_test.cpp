/*
 * Checks how document numbers are built from templates and counters kept in a folder. Each
 * combination of type, year, customer and tool has its own counter, and the tests open new
 * numbering objects on the same folder to prove that counters and templates outlive the object.
 */
#include "sales/document/numbering.h"

#include "foundation/json_file.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

class NumberingTest : public ::testing::Test {
protected:
    test::TemporaryAppData data_;
    // Members are initialized in the order they are declared, so data_ must stay before folder_,
    // and folder_ before counters_.
    std::filesystem::path folder_ = data_.scratch();
    std::filesystem::path counters_ = folder_ / "sales_counters.json";
};

TEST_F(NumberingTest, CountsPerTypeYearCustomerAndTool)
{
    AdvancedSalesNumbering numbering(folder_);
    // A preview shows the next number without using it up: no file is written, and the first real
    // offer still gets 1.
    EXPECT_EQ(numbering.get_next_counter_preview({"offer", "KD 001", "t-12", "", "2025-03-07", "", {}}),
        "AN-2025-KD001-TT12-1");
    EXPECT_FALSE(std::filesystem::exists(counters_));
    EXPECT_EQ(numbering.generate_offer_number("KD 001", "t-12", "", "2025-03-07"), "AN-2025-KD001-TT12-1");
    EXPECT_EQ(numbering.generate_offer_number("KD 001", "t-12", "", "2025-12-31"), "AN-2025-KD001-TT12-2");
    EXPECT_EQ(numbering.generate_offer_number("KD 001", "t-12", "", "2026-01-01"), "AN-2026-KD001-TT12-1");
    EXPECT_EQ(numbering.generate_offer_number("", "", "", "2025-03-07"), "AN-2025--T-1");
    // The customer part keeps plain letters and digits in capitals and ends after ten characters;
    // umlauts, spaces and "&" drop out.
    EXPECT_EQ(numbering.generate_invoice_number("Müller & Söhne GmbH", "t-12", "", "01", "2025-03-07"),
        "RE-2025-MLLERSHNEG-TT12-01");
    EXPECT_EQ(AdvancedSalesNumbering(folder_).generate_offer_number("KD 001", "t-12", "", "2025-03-07"),
        "AN-2025-KD001-TT12-3");
    // Missing customer and tool leave gaps in the number but get fixed words in the counter's key.
    EXPECT_EQ(read_json_file(counters_).value["offer-2025-NOCUST-NOTOOL"], 1);
}

TEST_F(NumberingTest, OrderConfirmationTakesTheToolOfItsOffer)
{
    // Only the tool, TOOL123, comes from the offer's number. The offer's counter 7 does not, as
    // confirmations count for themselves from 1.
    AdvancedSalesNumbering numbering(folder_);
    EXPECT_EQ(numbering.generate_oc_number("KD001", "", "", "2025-03-07", "AN-2025-KD001-TTOOL123-7"),
        "CO-2025-KD001-TTOOL123-1");
    EXPECT_FALSE(extract_fields_from_number("RE-2025-01"));
}

TEST_F(NumberingTest, RefusesTemplatesWithUnknownPlaceholders)
{
    AdvancedSalesNumbering numbering(folder_);
    EXPECT_FALSE(numbering.set_template("offer", "X-{FOO}"));
    EXPECT_FALSE(numbering.set_template("offer", ""));
    // An import is taken as a whole or not at all: the valid offer template is dropped because the
    // one for "oc" is bad.
    EXPECT_FALSE(numbering.import_config(R"({"templates": {"offer": "A-{COUNTER}", "oc": "{FOO}"}})"));
    EXPECT_EQ(numbering.get_template("offer"), "AN-{YYYY}-{CUSTOMER}-T{TOOL}-{COUNTER}");
    // Braces around something that isn't shaped like a placeholder, here "{x y}", are ordinary
    // text and appear in the number.
    EXPECT_TRUE(numbering.set_template("offer", "{PREFIX}{YY}{MM}/{COUNTER}{x y}"));
    EXPECT_EQ(
        AdvancedSalesNumbering(folder_).generate_offer_number("", "", "", "2025-03-07"), "AN2503/1{x y}");
    EXPECT_TRUE(numbering.import_config("{}"));
    EXPECT_EQ(numbering.get_template("oc"), "CO-{YYYY}-{CUSTOMER}-T{TOOL}-{COUNTER}");
}

TEST_F(NumberingTest, KeepsDamagedCountersForTheUser)
{
    test::write_text(counters_, "{\"offer-2025");
    AdvancedSalesNumbering(folder_).generate_offer_number();
    // The damaged text must survive in exactly one file, while the counter file itself is readable
    // again.
    size_t files = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder_))
        files += test::read_text(entry.path()) == "{\"offer-2025" ? 1 : 0;
    EXPECT_EQ(files, 1);
    EXPECT_TRUE(read_json_file(counters_).ok());
}

}
