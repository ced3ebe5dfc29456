/*
 * Checks how the form for a recurring document is filled, how it reacts to a new interval and how
 * it is read back. series_form builds it from a stored series, or from none, together with the row
 * of the source document. The tests then edit its text fields as a user would and look at the form
 * itself, or at the series or problem that read_series_form returns.
 */
#include "ui/workflow/series_form.h"

#include "foundation/json_access.h"
#include "foundation/time.h"
#include "sales/related/series.h"

#include <gmock/gmock.h>

namespace orvedo::ui {

using testing::HasSubstr;

TEST(SeriesForm, AFortnightGivesItsTwoWeeksBack)
{
    auto form = series_form(std::nullopt, {{"number", "RE-1"}});
    EXPECT_EQ(form.label, "Serie RE-1");
    choose_interval(form, "week");
    EXPECT_EQ(form.interval, "2");
    choose_interval(form, "month");
    EXPECT_EQ(form.interval, "1");
}

TEST(SeriesForm, KeepsItsPlaceInTheScheduleUntilTheStartChanges)
{
    // The stored start and due dates differ, so the check can tell whether the due date was kept
    // or taken anew from the start.
    const Json stored = {{"start_date", "2025-03-01"}, {"next_due_date", "2025-06-01"}, {"active", 1}};
    auto form = series_form(stored, {{"number", "RE-1"}});
    EXPECT_EQ(text_at(read_series_form(form, stored).series, "next_due_date"), "2025-06-01");
    form.start_date = "15.3.2025";
    EXPECT_EQ(text_at(read_series_form(form, stored).series, "next_due_date"), "2025-03-15");
}

TEST(SeriesForm, BillsNoPeriodTwice)
{
    // A draft dated last week starts today. A final invoice of last week starts one month after
    // its own date, but one of January 2020 would start in the past and gets today instead.
    const auto now = today();
    const auto last_week = to_iso(add_days(now, -7));
    const auto proposed = [&](const char* status, const std::string& date) {
        return series_form(std::nullopt,
            {{"doc_type", "INVOICE"}, {"number", "RE-1"}, {"status_raw", status}, {"date", date}});
    };
    EXPECT_EQ(proposed("DRAFT", last_week).start_date, to_iso(now));
    EXPECT_EQ(proposed("FINAL", "2020-01-31").start_date, to_iso(now));
    auto form = proposed("FINAL", last_week);
    EXPECT_EQ(form.start_date, sales::advance_series_due_date(last_week, "month", 1));
    choose_interval(form, "week");
    EXPECT_EQ(form.start_date, to_iso(add_days(now, 7)));
    // This date is not the proposed one, so the next interval leaves it alone.
    form.start_date = "2031-01-01";
    choose_interval(form, "year");
    EXPECT_EQ(form.start_date, "2031-01-01") << "typed";
}

TEST(SeriesForm, NamesWhatCannotBeRead)
{
    auto form = series_form(std::nullopt, {{"number", "RE-1"}});
    form.max_runs = "viele";
    EXPECT_THAT(read_series_form(form, std::nullopt).problem, HasSubstr("viele"));
    form.max_runs = "0";
    EXPECT_EQ(read_series_form(form, std::nullopt).series["max_runs"], 0);
    form.end_date = "31.2.2025";
    EXPECT_THAT(read_series_form(form, std::nullopt).problem, HasSubstr("Enddatum"));
    form.start_date = "1.1.2025";
    form.end_date = "31.12.2024";
    EXPECT_THAT(read_series_form(form, std::nullopt).problem, HasSubstr("vor dem Startdatum"));
    form.end_date = "1.1.2025";
    EXPECT_EQ(read_series_form(form, std::nullopt).problem, "") << "once";
}

}
