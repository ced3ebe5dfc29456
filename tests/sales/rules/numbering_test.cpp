/*
 * Checks how document numbers are built from templates and counted in a file. A Numbering works on
 * a folder, here a temporary one, so a second instance on the same folder shows what was really
 * saved. A preview leaves the counters alone, generate_number stores them, and frame tells which
 * text stands around the running number. The remaining tests damage or block the files and expect
 * that the user's data is neither lost nor overwritten.
 */
#include "sales/rules/numbering.h"

#include "foundation/json_file.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

namespace {

// The context is filled by position: type, customer, tool and date, with three fields left empty.
NumberingContext offer(const std::string& customer, const std::string& tool, const std::string& date)
{
    return {"offer", customer, tool, "", date, "", {}};
}

}

class NumberingTest : public ::testing::Test {
protected:
    test::TemporaryAppData data_;
    std::filesystem::path folder_ = data_.scratch();
    std::filesystem::path counters_ = folder_ / "sales_counters.json";
};

TEST_F(NumberingTest, CountsPerTypeYearCustomerAndTool)
{
    Numbering numbering(folder_);
    // Spaces and hyphens drop out of the parts and letters become capitals. The double T is right:
    // one comes from the template, the other from the tool t-12.
    EXPECT_EQ(numbering.get_next_counter_preview({"offer", "KD 001", "t-12", "", "2025-03-07", "", {}}),
        "AN-2025-KD001-TT12-1");
    EXPECT_FALSE(std::filesystem::exists(counters_));
    EXPECT_EQ(numbering.generate_number(offer("KD 001", "t-12", "2025-03-07")), "AN-2025-KD001-TT12-1");
    EXPECT_EQ(numbering.generate_number(offer("KD 001", "t-12", "2025-12-31")), "AN-2025-KD001-TT12-2");
    EXPECT_EQ(numbering.generate_number(offer("KD 001", "t-12", "2026-01-01")), "AN-2026-KD001-TT12-1");
    // An empty customer or tool takes its hyphen and the T of the template along. It is still
    // counted under a key of its own, the NOCUST and NOTOOL read at the end.
    EXPECT_EQ(numbering.generate_number(offer("", "", "2025-03-07")), "AN-2025-1")
        << "what is empty leaves no gap";
    // Letters beyond ASCII are dropped and the name is cut to ten characters. An invoice ends with
    // the stage it is given, here 01, not with a running count.
    EXPECT_EQ(
        numbering.generate_number({"invoice", "Müller & Söhne GmbH", "t-12", "", "2025-03-07", "01", {}}),
        "RE-2025-MLLERSHNEG-TT12-01");
    // A new instance goes on at 3, after the two offers of 2025; the one of 2026 had its own
    // counter.
    EXPECT_EQ(
        Numbering(folder_).generate_number(offer("KD 001", "t-12", "2025-03-07")), "AN-2025-KD001-TT12-3");
    EXPECT_EQ(read_json_file(counters_).value["offer-2025-NOCUST-NOTOOL"], 1);
}

TEST_F(NumberingTest, OrderConfirmationTakesTheToolOfItsOffer)
{
    Numbering numbering(folder_);
    NumberingContext context{"oc", "KD001", "", "", "2025-03-07", "", {}};
    // The context names no tool, so it is read out of the offer's number. The counter is the
    // confirmation's own and starts at 1 despite the 7.
    context.source_offer = "AN-2025-KD001-TTOOL123-7";
    EXPECT_EQ(numbering.generate_number(context), "CO-2025-KD001-TTOOL123-1");
    EXPECT_FALSE(extract_fields_from_number("RE-2025-01"));
}

TEST_F(NumberingTest, RefusesTemplatesWithUnknownPlaceholders)
{
    Numbering numbering(folder_);
    EXPECT_FALSE(numbering.set_template("offer", "X-{FOO}"));
    EXPECT_FALSE(numbering.set_template("offer", "X-{Zähler}"));
    EXPECT_FALSE(numbering.set_template("offer", ""));
    // An import is taken whole or not at all: the valid offer template is refused along with the
    // bad one for oc.
    EXPECT_FALSE(numbering.import_config(R"({"templates": {"offer": "A-{COUNTER}", "oc": "{FOO}"}})"));
    EXPECT_EQ(numbering.get_template("offer"), "AN-{YYYY}-{CUSTOMER}-T{TOOL}-{COUNTER}");
    // Braces around something that cannot be a placeholder, such as {x y}, stay as plain text,
    // while {Zähler} above is refused as an unknown one.
    EXPECT_TRUE(numbering.set_template("offer", "{PREFIX}{YY}{MM}/{COUNTER}{x y}"));
    EXPECT_EQ(Numbering(folder_).generate_number(offer("", "", "2025-03-07")), "AN2503/1{x y}");
    EXPECT_TRUE(numbering.import_config("{}"));
    EXPECT_EQ(numbering.get_template("oc"), "CO-{YYYY}-{CUSTOMER}-T{TOOL}-{COUNTER}");
}

TEST_F(NumberingTest, KeepsDamagedCountersForTheUser)
{
    test::write_text(counters_, "{\"offer-2025");
    Numbering(folder_).generate_number({"offer"});
    size_t files = 0;
    // Exactly one file must still hold the damaged text. As the counter file itself is readable
    // again, that text was set aside under another name.
    for (const auto& entry : std::filesystem::directory_iterator(folder_))
        files += test::read_text(entry.path()) == "{\"offer-2025" ? 1 : 0;
    EXPECT_EQ(files, 1);
    EXPECT_TRUE(read_json_file(counters_).ok());
}

TEST_F(NumberingTest, LeavesSettingsInPlaceThatCannotBeReadNow)
{
    const auto config = folder_ / "numbering_config.json";
    // A folder that is not empty takes the place of the settings file, so it can be neither read
    // nor simply replaced. The defaults apply, and even setting a template must leave it there.
    std::filesystem::create_directories(config / "in the way");
    Numbering numbering(folder_);
    EXPECT_TRUE(numbering.defaults_apply());
    EXPECT_FALSE(numbering.is_writable());
    numbering.set_template("offer", "A-{COUNTER}");
    EXPECT_TRUE(std::filesystem::exists(config / "in the way"));
}

TEST_F(NumberingTest, KnowsWhatStandsAroundTheRunningNumber)
{
    Numbering numbering(folder_);
    const auto counted = numbering.frame(offer("K7", "", "2025-03-07"));
    EXPECT_EQ(counted.before, "AN-2025-K7-");
    EXPECT_TRUE(counted.is_counted && !counted.counts_stages);
    EXPECT_TRUE(numbering.frame({"invoice"}).counts_stages);
    ASSERT_TRUE(numbering.set_template("offer", "A{COUNTER}/{YY}"));
    EXPECT_EQ(numbering.frame(offer("", "", "2025-03-07")).after, "/25");
    // Without {COUNTER} there is no running number for a search to look for, which is_counted has
    // to tell.
    ASSERT_TRUE(numbering.set_template("offer", "{YYYY}"));
    EXPECT_FALSE(numbering.frame(offer("", "", "2025-03-07")).is_counted);
}

}
