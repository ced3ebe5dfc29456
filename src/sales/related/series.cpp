/*
 * Keeps recurring series: one template for each source document and one run for each period
 * drafted, skipped or failed. Entering a run records it under the period of the current due date
 * and moves that date on; deleting a draft takes both back. The period key ties the two tables
 * together and tells which periods are done. Functions that are handed a database work on the
 * caller's connection, so their steps can share his transaction, while the writing methods of
 * Series open one themselves and write the audit entry after it.
 */
#include "sales/related/series.h"

#include "database/audit.h"
#include "database/store_sql.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

using namespace database;

namespace {

using namespace std::chrono;

std::optional<Date> iso_date(std::string_view text)
{
    // Only text that comes out unchanged is accepted, so "2025-1-5" is refused even if it can be
    // parsed. Due dates are compared and sorted as text, which works in this form only.
    const auto date = parse_date(text);
    return date && to_iso(*date) == text ? date : std::nullopt;
}

bool is_weekly(std::string_view unit)
{
    return unit == "week" || unit == "weekly";
}

// The week belongs to the year in which its Thursday lies.
std::string iso_week(Date date)
{
    const sys_days day = date;
    // For Friday 2027-01-01 the way back to Monday is 4 days, and 3 more days lead to Thursday
    // 2026-12-31. That is 364 days after 2026-01-01, so 364 / 7 + 1 gives "2026-W53".
    const sys_days thursday = day - (weekday(day) - Monday) + days(3);
    const auto week_year = Date(thursday).year();
    const auto week = (thursday - sys_days(week_year / January / 1)).count() / 7 + 1;
    return fmt::format("{}-W{:02}", int(week_year), week);
}

std::optional<long long> integer_at(const Json& payload, const char* key)
{
    const auto& value = get(payload, key);
    // Empty means "not given", and the caller puts in his default. Text that is no whole number
    // throws instead of quietly becoming that default.
    if (is_empty(value))
        return std::nullopt;
    const auto number = value.is_number() ? static_cast<long long>(as_number(value))
                                          : parse_integer(trimmed(as_text(value)));
    if (!number)
        throw StoreError(fmt::format("{} ist keine ganze Zahl", key));
    return number;
}

// Builds the row for insert and update alike, with defaults for what the payload lacks. An update
// writes these defaults too: without `next_due_date` the series goes back to its start date. The
// number of runs done is not part of the row and survives an update.
Json template_row(const Json& payload)
{
    const auto start = text_or(trimmed_at(payload, "start_date"), to_iso(today()));
    const auto interval = integer_at(payload, "interval_value").value_or(1);
    const auto output = to_lower(trimmed_at(payload, "output_default"));
    const bool known_output
        = output == "all" || output == "pdf" || output == "zugferd" || output == "xrechnung";
    // Null stands for a series without a limit, as list_due_series_templates reads it.
    const auto max_runs = integer_at(payload, "max_runs");
    return {{"source_snapshot_id", text_or_null(trimmed_at(payload, "source_snapshot_id"))},
        {"source_doc_number", text_or_null(trimmed_at(payload, "source_doc_number"))},
        {"template_label", text_or_null(trimmed_at(payload, "template_label"))},
        {"interval_unit", text_or(to_lower(trimmed_at(payload, "interval_unit")), "month")},
        {"interval_value", interval == 0 ? 1 : interval}, {"start_date", start},
        {"next_due_date", text_or(trimmed_at(payload, "next_due_date"), start)},
        {"end_date", text_or_null(trimmed_at(payload, "end_date"))},
        {"lead_days", integer_at(payload, "lead_days").value_or(0)},
        {"max_runs", max_runs ? Json(*max_runs) : Json()},
        {"active", int(is_missing(payload, "active") || flag_at(payload, "active"))},
        {"auto_open", int(flag_at(payload, "auto_open"))}, {"output_default", known_output ? output : "pdf"},
        {"target_doc_type",
            text_or(to_upper(trimmed_at(payload, "target_doc_type")), DocumentType::INVOICE)}};
}

void audit_series(
    const SQLiteStore& store, const std::string& action, long long series_id, const Json& details)
{
    emit_business_audit(store.db_path(), action, "series_template", std::to_string(series_id), details);
}

void refuse_second_draft(SQLite::Database& db, long long series_id, const std::string& period_key)
{
    // Only drafted periods block. One that failed or was skipped may still be drafted.
    const auto drafted = query_value(db,
        "SELECT 1 FROM series_runs WHERE series_id = ? AND status = 'created' AND period_key = ?",
        {series_id, period_key});
    if (!drafted.is_null())
        throw DuplicateSeriesPeriod(fmt::format("series_duplicate_period:{}:{}", series_id, period_key));
}

std::string period_of(const Json& series, std::string_view due_date)
{
    return series_period_key(due_date, text_at(series, "interval_unit", "month"));
}

std::string due_after(const Json& series, std::string_view due_date)
{
    return advance_series_due_date(
        due_date, text_at(series, "interval_unit", "month"), as_int(get(series, "interval_value"), 1));
}

// A failed run leaves its period open, so only created and skipped ones count.
bool is_done(SQLite::Database& db, const Json& series, std::string_view due_date)
{
    return !query_value(db,
        "SELECT 1 FROM series_runs WHERE series_id = ? AND status IN ('created', 'skipped')"
        " AND period_key = ?",
        {get(series, "id"), period_of(series, due_date)})
                .is_null();
}

// With the due date for which it has drafted the document, counted from the start as it was then.
Json find_series_of_draft(SQLite::Database& db, const std::string& doc_type, const std::string& doc_id)
{
    // The condition on `start_date` lets through only proper ISO dates; due_after would throw on
    // others.
    auto series = query_row(db,
        "SELECT t.*, r.id AS run_id, r.period_key FROM series_runs r JOIN series_templates t"
        " ON t.id = r.series_id WHERE r.status = 'created' AND r.created_doc_type = ?"
        " AND r.created_doc_id = ? AND t.start_date = date(t.start_date)",
        {doc_type, doc_id});
    if (series.is_null())
        return series;
    const auto drafted = text_at(series, "period_key");
    auto due_date = text_at(series, "start_date");
    // Keys of one unit sort as text in the order of time, as months and weeks have two digits.
    // Steps are repeated from the start because month ends shift: monthly from 2025-01-31 comes to
    // 2025-02-28 and then 2025-03-28, which is the due date for "2025-03".
    while (period_of(series, due_date) < drafted)
        due_date = due_after(series, due_date);
    series["next_due_date"] = due_date;
    // Stepping past the period means that start or interval no longer fit the run. Every two
    // months from January meets "2025-01" and "2025-03", never "2025-02"; such a draft is treated
    // as belonging to no series.
    return period_of(series, due_date) == drafted ? series : Json();
}

// Whoever changes the number of a draft has it twice, until he deletes the former one. The index of the lists
// leaves out what nobody has touched since; the "+" lets SQLite take it.
std::string find_other_number(SQLite::Database& db, const std::string& doc_type, const std::string& doc_id)
{
    // Both documents share a thread id, and the other one must not have been created before this
    // one. An empty thread id becomes NULL and so matches nothing. JSON is checked before it is
    // read, since SQLite raises an error on malformed text.
    return as_text(query_value(db,
        "SELECT other.doc_id FROM snapshots own JOIN snapshots other ON other.doc_type = own.doc_type"
        " AND coalesce(other.updated_at, other.created_at) >= +own.created_at"
        " AND other.doc_id <> own.doc_id AND CASE WHEN other.created_at >= own.created_at"
        " AND json_valid(other.payload_json) THEN other.payload_json ->> '$.doc.thread_id' END"
        " = nullif(own.payload_json ->> '$.doc.thread_id', '')"
        " WHERE own.doc_type = ? AND own.doc_id = ? AND json_valid(own.payload_json)",
        {doc_type, doc_id}));
}

}

std::string advance_series_due_date(std::string_view due_date, std::string_view unit, int interval)
{
    const auto date = iso_date(due_date);
    if (!date)
        throw StoreError(fmt::format("Kein gültiges Fälligkeitsdatum: {}", due_date));
    // At least one step, whatever is stored: the loops that walk from due date to due date would
    // not end if a date stayed where it is.
    const int step = std::max(1, interval);
    if (is_weekly(unit))
        return to_iso(add_days(*date, 7 * step));
    // Adding months keeps the day, which may not exist in the target month. One quarter after
    // 2025-11-30 gives 2026-02-30, and the last day, 2026-02-28, is taken instead. Any unit not
    // named here counts as months.
    const auto target = *date + months(unit == "quarter" ? 3 * step : unit == "year" ? 12 * step : step);
    return to_iso(target.ok() ? target : Date(target.year() / target.month() / last));
}

std::string series_period_key(std::string_view due_date, std::string_view unit)
{
    // Unlike the advance, an unreadable date does not throw here: the period of today is used.
    const auto date = iso_date(due_date).value_or(today());
    const int year = int(date.year());
    const auto month = unsigned(date.month());
    // Integer division groups the months: March gives 5 / 3 = 1, April 6 / 3 = 2, December 14 / 3
    // = 4.
    if (unit == "quarter")
        return fmt::format("{}-Q{}", year, (month + 2) / 3);
    if (is_weekly(unit))
        return iso_week(date);
    return unit == "year" ? fmt::format("{}", year) : fmt::format("{}-{:02}", year, month);
}

long long Series::upsert_series_template(const Json& series)
{
    const auto doc_type = text_or(to_upper(trimmed_at(series, "source_doc_type")), DocumentType::INVOICE);
    const auto doc_id = trimmed_at(series, "source_doc_id");
    if (doc_id.empty())
        throw StoreError("source_doc_id fehlt");
    // Built before the transaction, so a wrong number in the payload throws before anything is
    // touched.
    auto row = template_row(series);

    bool is_new = false;
    // Search and write share a transaction, as the outcome of the search decides between update
    // and insert. The source of a template is written on insert only, because it is what the
    // template is found by.
    const auto id = in_transaction(store_, [&](SQLite::Database& db) {
        const auto stored = query_value(db,
            "SELECT id FROM series_templates WHERE source_doc_type = ? AND source_doc_id = ?",
            {doc_type, doc_id});
        if (!stored.is_null()) {
            update_row(db, "series_templates", row, "id", stored);
            return stored.get<long long>();
        }
        is_new = true;
        row["source_doc_type"] = doc_type;
        row["source_doc_id"] = doc_id;
        return insert_row(db, "series_templates", row, Stamps::created_and_updated);
    });
    // Comes after the transaction, so a write that threw leaves no audit entry.
    audit_series(store_, is_new ? "series_marked" : "series_updated", id, {{"source_doc_id", doc_id}});
    return id;
}

std::optional<Json> Series::get_series_template(long long series_id) const
{
    auto db = store_.conn();
    return if_found(query_row(db, "SELECT * FROM series_templates WHERE id = ?", {series_id}));
}

std::optional<Json> Series::get_series_template_by_source(
    const std::string& source_doc_type, const std::string& source_doc_id) const
{
    auto db = store_.conn();
    return if_found(
        query_row(db, "SELECT * FROM series_templates WHERE source_doc_type = ? AND source_doc_id = ?",
            {to_upper(trimmed(source_doc_type)), trimmed(source_doc_id)}));
}

std::optional<Json> Series::get_series_last_run(long long series_id) const
{
    auto runs = list_series_runs(series_id, 1);
    return runs.empty() ? std::nullopt : std::optional(std::move(runs.front()));
}

Records Series::list_series_runs(long long series_id, int limit) const
{
    auto db = store_.conn();
    // The id settles the order of runs entered at the same moment; get_series_last_run relies on
    // the newest coming first.
    return query(db,
        "SELECT * FROM series_runs WHERE series_id = ? ORDER BY datetime(created_at) DESC, id DESC LIMIT ?",
        {series_id, limit});
}

Records Series::list_due_series_templates(int limit, const std::string& as_of_date) const
{
    auto db = store_.conn();
    // A series shows up `lead_days` ahead: due on 2025-03-10 with 5 days, it is listed from
    // 2025-03-05. The end date is held against the due date, not against today, and a due date on
    // the last day still counts.
    return query(db,
        "SELECT * FROM series_templates WHERE active = 1"
        " AND date(next_due_date, '-' || COALESCE(lead_days, 0) || ' days') <= ?1"
        " AND (COALESCE(end_date, '') = '' OR end_date >= next_due_date)"
        " AND (max_runs IS NULL OR max_runs > COALESCE(runs_done, 0))"
        " ORDER BY next_due_date, id LIMIT ?2",
        {text_or(as_of_date, to_iso(today())), limit});
}

// Runs on the caller's connection and opens no transaction of its own. The caller must provide
// one, or a failure halfway could leave a run without the due date moved on.
long long enter_series_run(SQLite::Database& db, long long series_id, const SeriesRun& run)
{
    const auto run_date = text_or(run.run_date, to_iso(today()));
    const auto status = to_lower(trimmed(run.status));
    const auto series = query_row(db, "SELECT * FROM series_templates WHERE id = ?", {series_id});
    // The period follows the due date, not the day of the run: drafted on 2025-03-28 for
    // 2025-04-01, a monthly run belongs to "2025-04".
    const auto due_date = text_or(text_at(series, "next_due_date"), run_date);
    const auto unit = text_at(series, "interval_unit", "month");
    const auto period_key = series_period_key(due_date, unit);
    // Has to come before the insert, or the new run would be found as its own duplicate.
    if (status == "created")
        refuse_second_draft(db, series_id, period_key);
    const auto id = insert_row(db, "series_runs",
        {{"series_id", series_id}, {"run_date", run_date}, {"period_key", period_key}, {"status", status},
            {"created_doc_type", text_or_null(run.created_doc_type)},
            {"created_doc_id", text_or_null(run.created_doc_id)},
            {"snapshot_id", text_or_null(run.snapshot_id)}, {"message", text_or_null(run.message)}});
    // A failed run is only recorded. The due date stays, so the series can be tried again.
    if (!series.is_null() && (status == "created" || status == "skipped")) {
        auto next = due_after(series, due_date);
        // Say January and February are drafted and January is deleted: the due date goes back to
        // January. Once that is drafted anew, February is already done and the date moves on to
        // March.
        while (is_done(db, series, next)) // since this one was deleted and is drafted anew
            next = due_after(series, next);
        // Skipped periods raise `runs_done` too and so use up `max_runs`.
        update_row(db, "series_templates",
            {{"runs_done", as_int(series["runs_done"]) + 1}, {"next_due_date", next}}, "id", series_id);
    }
    return id;
}

// Tells, without changing anything, to which due date delete_draft would take the series back.
// There is none when the series is inactive or when the draft lives on under another number.
std::optional<Date> due_again_without(
    const SalesRepository& repository, const std::string& doc_type, const std::string& doc_id)
{
    if (!repository.use_db())
        return std::nullopt;
    auto db = open_connection(repository.db_path(), Access::read);
    const auto series = find_series_of_draft(db, doc_type, doc_id);
    return flag_at(series, "active") && find_other_number(db, doc_type, doc_id).empty()
        ? parse_date(text_at(series, "next_due_date"))
        : std::nullopt;
}

std::vector<DraftedInvoice> find_drafted_invoices(SQLite::Database& db, const std::string& invoice_id)
{
    std::vector<DraftedInvoice> found;
    // The invoice may be the source of a series or one of its drafts; either way all drafts of
    // that series are returned, the given one included.
    for (const Json& run : query(db,
             "SELECT r.created_doc_id, t.source_doc_id, t.interval_unit, r.period_key FROM series_runs r"
             " JOIN series_templates t ON t.id = r.series_id WHERE r.status = 'created'"
             " AND r.created_doc_type = 'INVOICE' AND t.source_doc_type = 'INVOICE'"
             " AND (t.source_doc_id = ?1 OR t.id IN (SELECT series_id FROM series_runs"
             " WHERE status = 'created' AND created_doc_type = 'INVOICE' AND created_doc_id = ?1))",
             {invoice_id}))
        found.push_back({text_at(run, "created_doc_id"), text_at(run, "source_doc_id"),
            text_at(run, "interval_unit"), text_at(run, "period_key")});
    return found;
}

bool delete_draft(SalesRepository& repository, const std::string& doc_type, const std::string& doc_id)
{
    // The callback looks for the draft's own row in `snapshots` to find its other number, so it
    // depends on that row still being readable when it is called.
    return repository.delete_document(doc_type, doc_id, [&](SQLite::Database& db) {
        const auto series = find_series_of_draft(db, doc_type, doc_id);
        if (series.is_null())
            return;
        // The draft goes on under its other number. The run is handed over to that one, and the
        // period stays done.
        if (const auto other = find_other_number(db, doc_type, doc_id); !other.empty()) {
            execute(db, "UPDATE series_runs SET created_doc_id = ? WHERE id = ?", {other, series["run_id"]});
            return;
        }
        // Removing the run frees its period, and the lower count makes room under `max_runs`.
        // min() keeps an earlier due date that is still open: with 2025-05-01 stored, deleting the
        // draft of 2025-03-01 sets the latter, but never the reverse.
        execute(db, "DELETE FROM series_runs WHERE id = ?", {series["run_id"]});
        execute(db,
            "UPDATE series_templates SET next_due_date = min(next_due_date, ?), runs_done = runs_done - 1"
            " WHERE id = ?",
            {series["next_due_date"], series["id"]});
    });
}

long long Series::register_series_run(long long series_id, const SeriesRun& run)
{
    const auto run_id
        = in_transaction(store_, [&](SQLite::Database& db) { return enter_series_run(db, series_id, run); });
    audit_series_run(series_id, run_id, run);
    return run_id;
}

// Reads the status in the same way as enter_series_run. A status other than these three leaves no
// audit entry.
void Series::audit_series_run(long long series_id, long long run_id, const SeriesRun& run) const
{
    const auto status = to_lower(trimmed(run.status));
    if (status == "created")
        audit_series(store_, "series_run_created", series_id,
            {{"run_id", run_id}, {"created_doc_id", run.created_doc_id}});
    else if (status == "skipped")
        audit_series(store_, "series_run_skipped", series_id, {{"run_id", run_id}});
    else if (status == "failed")
        audit_series(store_, "series_run_failed", series_id, {{"run_id", run_id}, {"message", run.message}});
}

// Goes the same way as a drafted run, which is what moves the due date on.
long long Series::skip_series_template_due(long long series_id, const std::string& reason)
{
    SeriesRun run;
    run.status = "skipped";
    run.message = reason;
    return register_series_run(series_id, run);
}

std::optional<SeriesNumber> read_series_number(std::string number)
{
    constexpr auto MARK = SalesRepository::CHECKOUT_MARK;
    // The mark is cut off first, because the count is expected at the very end.
    if (number.ends_with(MARK))
        number.resize(number.size() - MARK.size());
    // The last dash divides: "R-2025-3" gives "R-2025" and 3. Without a dash, or with something
    // other than a whole number behind it, there is no series number.
    const auto dash = number.rfind('-');
    const auto count = dash == number.npos ? std::nullopt : parse_integer(number.substr(dash + 1));
    return count ? std::optional(SeriesNumber{number.substr(0, dash), *count}) : std::nullopt;
}

void Series::count_as_run(const std::string& doc_type, const std::string& doc_id)
{
    const auto number = read_series_number(doc_id);
    if (!number)
        return;
    auto db = store_.conn();
    // "R-2025-3" belongs to the series whose source has the number "R-2025", or that id if no
    // number is stored. A document that already has a run in the series is not counted again, so
    // repeated calls do no harm.
    const auto series = query_value(db,
        "SELECT id FROM series_templates t WHERE source_doc_type = ?1"
        " AND coalesce(nullif(source_doc_number, ''), source_doc_id) = ?2"
        " AND NOT EXISTS (SELECT 1 FROM series_runs WHERE series_id = t.id AND created_doc_id = ?3)",
        {doc_type, number->marked, doc_id});
    if (!series.is_null())
        register_series_run(series.get<long long>(),
            {.status = "created", .created_doc_type = doc_type, .created_doc_id = doc_id});
}

}
