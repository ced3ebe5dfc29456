/*
 * Checks how the dunning form turns typed texts into terms and a total, and how a stage fills the
 * form. read_form collects the names of wrong fields instead of stopping at the first one, and
 * form_for_stage goes the other way, from settings to texts.
 */
#include "ui/finance/dunning/dunning_form.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::ui {
namespace {

using finance::InterestMode;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr Date TODAY{std::chrono::year(2026), std::chrono::month(3), std::chrono::day(31)};

TEST(DunningForm, AddsUpWhatTheUserTypes)
{
    // In the first case 5 % on 1000 for the 30 days since 1 March is 1000 * 0.05 * 30 / 365 =
    // 4.11, and with the fee of 5 the total is 1009.11. Wrong entries add nothing, and interest
    // that is off is not even checked.
    struct {
        const char* fee;
        InterestMode mode;
        const char* interest;
        const char* total;
        std::vector<std::string> wrong;
    } const cases[] = {
        {"5,00", InterestMode::annual_rate, "5", "1009.11", {}},
        {"2.50", InterestMode::amount, "1,5", "1004.00", {}},
        {"", InterestMode::off, "abc", "1000.00", {}},
        {"abc", InterestMode::off, "", "1000.00", {"fee"}},
        {"-5", InterestMode::amount, "1,234", "1000.00", {"fee", "interest"}},
    };
    for (const auto& [fee, mode, interest, total, wrong] : cases) {
        const DunningForm form{
            .deadline = "7.4.2026", .fee = fee, .interest_mode = mode, .interest = interest};
        const auto read = read_form(form, Decimal(1000), "2026-03-01", TODAY);
        EXPECT_EQ(read.total.to_fixed(2), total) << fee;
        EXPECT_EQ(std::vector(read.wrong.begin(), read.wrong.end()), wrong) << fee;
    }
    EXPECT_THAT(read_form({.deadline = "bald"}, Decimal(1), "", TODAY).wrong, ElementsAre("deadline"));
}

TEST(DunningForm, AnEmptiedIntroductionIsTheStagesOwn)
{
    EXPECT_EQ(read_form({.intro_text = " \n"}, Decimal(1), "", TODAY).terms.intro_text, std::nullopt);
    EXPECT_EQ(read_form({.intro_text = " Bitte "}, Decimal(1), "", TODAY).terms.intro_text, "Bitte");
}

TEST(DunningForm, BeginsWithTheDefaultsOfItsStage)
{
    finance::DunningSettings settings;
    // Stage 4 takes its defaults from index 2, and 21 days after 31 March is 21 April.
    settings.stages[2] = {Decimal(15), 21, "Letzte Worte", {}};
    settings.interest_mode = InterestMode::amount;
    // The default mode is not allowed here, so the form falls back to no interest.
    settings.allow_interest_amount = false;
    const auto form = form_for_stage(settings, 4, "de", TODAY);
    EXPECT_EQ(form.stage, 4);
    EXPECT_EQ(form.deadline, "21.04.2026");
    EXPECT_EQ(form.fee, "15.00");
    EXPECT_EQ(form.intro_text, "Letzte Worte");
    EXPECT_EQ(form.interest_mode, InterestMode::off);
}

}
}
