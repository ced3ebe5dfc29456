/*
 * Checks the arithmetic of recurring due dates by itself and then the stored series that rests on
 * it. The database tests share one template for document R1, due 2024-11-30, which a test may
 * alter before handing it to upsert_series_template. Registering or skipping a run then moves the
 * due date on and takes the period, and the result is read back from the template, the list of
 * runs and the newest audit event. As an upsert also replaces the due date, the same template can
 * turn a series back to a period already taken.
 */
#include "sales/related/series.h"

#include "database/audit.h"
#include "database/meta_lock.h"
#include "foundation/settings/binding_context.h"
#include "support/store_fixture.h"

#include <fmt/format.h>

namespace orvedo::sales {
namespace {

using database::StoreError;
using database::texts;

TEST(SeriesDates, MoveOnByTheInterval)
{
    // A day the target month lacks falls back to its last day, and the earlier day is not
    // remembered: 31 January gives 29 February, which in turn gives 29 March. A quarter is three
    // months, so 30 November lands on 28 February. An interval of 0 counts as 1.
    struct {
        const char* due;
        const char* unit;
        int interval;
        const char* next;
    } cases[] = {{"2024-01-31", "month", 1, "2024-02-29"}, {"2024-02-29", "month", 1, "2024-03-29"},
        {"2024-02-29", "year", 1, "2025-02-28"}, {"2024-11-30", "quarter", 1, "2025-02-28"},
        {"2024-10-31", "month", 2, "2024-12-31"}, {"2024-12-31", "weekly", 1, "2025-01-07"},
        {"2024-11-30", "month", 0, "2024-12-30"}};
    for (const auto& [due, unit, interval, next] : cases)
        EXPECT_EQ(advance_series_due_date(due, unit, interval), next) << due << " " << unit;
    EXPECT_THROW(advance_series_due_date("31.01.2024", "month", 1), StoreError);
}

TEST(SeriesDates, FallIntoPeriods)
{
    // Weeks follow ISO 8601 and belong to the year of their Thursday. 2024-12-30 is a Monday whose
    // Thursday is 2 January, hence 2025-W01; Sunday 2021-01-03 still closes week 53 of 2020.
    struct {
        const char* due;
        const char* unit;
        const char* key;
    } cases[] = {{"2024-11-30", "quarter", "2024-Q4"}, {"2024-11-30", "week", "2024-W48"},
        {"2024-12-30", "week", "2025-W01"}, {"2021-01-03", "week", "2020-W53"},
        {"2024-11-30", "year", "2024"}, {"2024-03-30", "month", "2024-03"}};
    for (const auto& [due, unit, key] : cases)
        EXPECT_EQ(series_period_key(due, unit), key) << due << " " << unit;
}

class SeriesTest : public database::StoreTest {
protected:
    Series series_{store_};
    // Names no unit and no interval, so the runs below move on by the default of one month, from
    // 2024-11-30 to 2024-12-30.
    Json template_ = {{"source_doc_id", "R1"}, {"next_due_date", "2024-11-30"}, {"start_date", "2024-11-30"}};

    std::vector<std::string> due(const std::string& date) const
    {
        return texts(series_.list_due_series_templates(5, date), "source_doc_id");
    }
};

TEST_F(SeriesTest, KeepsOneSeriesForEachDocument)
{
    // Neither refusal may leave a series behind: had the one for R1 been stored, the next upsert
    // would be audited as series_updated instead of series_marked.
    EXPECT_THROW(series_.upsert_series_template({{"source_doc_id", " "}}), StoreError);
    EXPECT_THROW(
        series_.upsert_series_template({{"source_doc_id", "R1"}, {"lead_days", "viele"}}), StoreError);
    const auto id = series_.upsert_series_template(template_);
    EXPECT_EQ(text_at(newest_audit(), "action"), "series_marked");
    // An output the series does not know falls back to pdf without an error, whereas a number
    // written as text is accepted as long as it can be read.
    template_["output_default"] = "fax";
    template_["interval_value"] = "3";
    EXPECT_EQ(series_.upsert_series_template(template_), id);
    EXPECT_EQ(text_at(newest_audit(), "action"), "series_updated");

    // The lookup ignores spaces around the number. The template gave no document type, so being
    // found as an invoice shows the default.
    const auto stored = series_.get_series_template_by_source("invoice", " R1 ").value();
    EXPECT_EQ(stored, series_.get_series_template(id));
    EXPECT_EQ(text_at(stored, "output_default"), "pdf");
    EXPECT_EQ(text_at(stored, "interval_value"), "3");
    EXPECT_TRUE(flag_at(stored, "active"));
}

TEST_F(SeriesTest, IsDueWithinItsLimits)
{
    // Lead days pull the date forward: 5 before 30 November is the 25th. The end date is held
    // against the due date and not against the day of asking, which is why a series ending on 30
    // November is still due on 2 December. An unreadable due date can be stored but is not listed.
    struct {
        const char* key;
        Json value;
        const char* date;
        bool due;
    } cases[] = {{"lead_days", 0, "2024-11-29", false}, {"lead_days", 0, "2024-11-30", true},
        {"lead_days", 5, "2024-11-25", true},
        {"end_date", "2024-11-30", "2024-12-02", true}, // the program was closed for two days
        {"end_date", "2024-11-29", "2024-11-29", false}, {"active", false, "2024-11-30", false},
        {"max_runs", 0, "2024-11-30", false}, {"max_runs", 1, "2024-11-30", true},
        {"next_due_date", "bald", "2024-11-30", false}};
    for (const auto& [key, value, date, is_due] : cases) {
        // Each round writes to the same series of R1, so a key left out has to return to its
        // default. Otherwise the inactive case would keep the later one with max_runs 1 from being
        // due.
        auto series = template_;
        series[key] = value;
        series_.upsert_series_template(series);
        EXPECT_EQ(due(date).size(), size_t(is_due)) << key << " " << value << " " << date;
    }
}

TEST_F(SeriesTest, DraftsOneDocumentForEachPeriod)
{
    const auto id = series_.upsert_series_template(template_);
    // A failed run is recorded but neither moves the due date nor counts in runs_done, so the
    // period can be tried again. Its status is stored in lower case.
    series_.register_series_run(id, {.status = "Failed", .message = "x"});
    EXPECT_EQ(text_at(newest_audit(), "action"), "series_run_failed");
    EXPECT_EQ(text_at(*series_.get_series_template(id), "next_due_date"), "2024-11-30");

    series_.register_series_run(id, {.status = "created", .created_doc_id = "R2"});
    EXPECT_EQ(text_at(newest_audit()["details"], "created_doc_id"), "R2");
    EXPECT_EQ(text_at(*series_.get_series_template(id), "next_due_date"), "2024-12-30");
    // Skipping takes December just as a created document would: it moves on, is listed as a run
    // and brings runs_done to 2.
    series_.skip_series_template_due(id);
    EXPECT_EQ(text_at(*series_.get_series_last_run(id), "message"), "manuell übersprungen");
    EXPECT_EQ(text_at(*series_.get_series_template(id), "runs_done"), "2");
    EXPECT_EQ(texts(series_.list_series_runs(id), "status"),
        (std::vector<std::string>{"skipped", "created", "failed"}));

    // The runs survive the upsert. November was taken by R2, so moving the due date back makes the
    // next run collide with it.
    series_.upsert_series_template(template_); // back to November
    try {
        series_.register_series_run(id, {.status = "created"});
        FAIL() << "a second draft for one period";
    } catch (const DuplicateSeriesPeriod& error) {
        EXPECT_EQ(error.what(), fmt::format("series_duplicate_period:{}:2024-11", id));
    }
    // Still the three from before: the refused run leaves no row.
    EXPECT_EQ(series_.list_series_runs(id).size(), 3u);
}

TEST_F(SeriesTest, DoesNotKeepTheUserWaitingForASharedDatabase)
{
    BindingContext binding;
    binding.db_path = store_.db_path();
    binding.shared_mode = true;
    publish_active_context(binding);
    {
        // The lock is held only around the upsert, which has to return although it cannot get it.
        // Once the scope ends, the waiting audit event can be written, and the flush gives it five
        // seconds.
        const database::MetaLock busy(store_.db_path());
        series_.upsert_series_template(template_);
    }
    EXPECT_TRUE(database::flush_audit_events(std::chrono::seconds(5)));
    // The published context does not belong to the fixture, so shared mode is taken back here
    // before other tests run.
    publish_active_context({});
    EXPECT_EQ(text_at(newest_audit(), "action"), "series_marked");
    EXPECT_NE(text_at(newest_audit(), "os_user"), "");
}

TEST_F(SeriesTest, UndoesARunThatCannotMoveOn)
{
    // Storing this date succeeds, but no next date can be computed from it. The run must therefore
    // vanish with the failed step, or the period would be taken by a document that was never
    // drafted.
    template_["next_due_date"] = "bald";
    const auto id = series_.upsert_series_template(template_);
    EXPECT_THROW(series_.register_series_run(id, {.status = "created"}), StoreError);
    EXPECT_TRUE(series_.list_series_runs(id).empty());
}

}
}
