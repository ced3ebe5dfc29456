#include "ui/workflow/series_form.h"

#include "foundation/json_access.h"

#include <gmock/gmock.h>

namespace orvedo::ui {

using testing::HasSubstr;

TEST(SeriesForm, AFortnightGivesItsTwoWeeksBack)
{
    auto form = series_form(std::nullopt, "RE-1");
    EXPECT_EQ(form.label, "Serie RE-1");
    choose_interval(form, "week");
    EXPECT_EQ(form.interval, "2");
    choose_interval(form, "month");
    EXPECT_EQ(form.interval, "1");
}

TEST(SeriesForm, KeepsItsPlaceInTheScheduleUntilTheStartChanges)
{
    const Json stored = {{"start_date", "2025-03-01"}, {"next_due_date", "2025-06-01"}, {"active", 1}};
    auto form = series_form(stored, "RE-1");
    EXPECT_EQ(text_at(read_series_form(form, stored).series, "next_due_date"), "2025-06-01");
    form.start_date = "15.3.2025";
    EXPECT_EQ(text_at(read_series_form(form, stored).series, "next_due_date"), "2025-03-15");
}

TEST(SeriesForm, NamesWhatCannotBeRead)
{
    auto form = series_form(std::nullopt, "RE-1");
    form.max_runs = "viele";
    EXPECT_THAT(read_series_form(form, std::nullopt).problem, HasSubstr("viele"));
    form.max_runs = "0";
    EXPECT_EQ(read_series_form(form, std::nullopt).series["max_runs"], 0);
    form.end_date = "31.2.2025";
    EXPECT_THAT(read_series_form(form, std::nullopt).problem, HasSubstr("Enddatum"));
}

}
