/*
 * Translates between the stored record of a series and the texts its form edits. series_form()
 * fills the form from a record or proposes values for a new series. choose_interval() and
 * propose_start() keep unit, interval and start date in step while the user edits.
 * read_series_form() checks the entries and returns either a record or a sentence saying what is
 * wrong.
 */
#include "ui/workflow/series_form.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/related/series.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

// The interval that belongs to the choice "14-tägig": unit week, every 2. It is text because the
// form holds what stands in the field.
constexpr const char* FORTNIGHT = "2";

bool is_weekly(const std::string& unit)
{
    return unit == "week" || unit == "weekly";
}

std::optional<std::string> iso_date(const std::string& text)
{
    const auto date = parse_date(trimmed(text));
    return date ? std::optional(to_iso(*date)) : std::nullopt;
}

}

SeriesForm series_form(const std::optional<Json>& series, const Json& document)
{
    SeriesForm form;
    form.label = "Serie " + text_at(document, "number");
    if (!series) {
        // Only an issued invoice counts as already billed; its date then pushes the first proposed
        // start one interval on. For other documents billed is not set here.
        if (text_at(document, "doc_type") == sales::DocumentType::INVOICE
            && sales::is_issued(text_at(document, "status_raw")))
            form.billed = iso_date(text_at(document, "date")).value_or("");
        propose_start(form);
        return form;
    }
    constexpr std::string_view UNITS[] = {"month", "week", "weekly", "quarter", "year"};
    const auto unit = text_at(*series, "interval_unit");
    // A unit that is not in the list is treated as "month".
    form.unit = std::ranges::count(UNITS, unit) > 0 ? unit : "month";
    form.interval = text_or(text_at(*series, "interval_value"), "1");
    form.start_date = text_at(*series, "start_date");
    form.end_date = text_at(*series, "end_date");
    form.lead_days = text_or(text_at(*series, "lead_days"), "0");
    form.max_runs = text_at(*series, "max_runs");
    form.output = text_or(text_at(*series, "output_default"), "pdf");
    form.label = text_or(text_at(*series, "template_label"), form.label);
    form.active = flag_at(*series, "active");
    form.auto_open = flag_at(*series, "auto_open");
    return form;
}

void propose_start(SeriesForm& form)
{
    // While both are equal, the start is still our proposal and may move; once the user types
    // another date, it stays.
    if (form.start_date != form.proposed_start)
        return;
    auto start = to_iso(today());
    const auto interval = parse_integer(trimmed(form.interval)).value_or(1);
    // Both are ISO dates, so comparing text compares days. If the interval after the billed day
    // ends on 2024-04-10 and today is 2024-03-20, the start is 2024-04-10; on 2024-05-02 it would
    // be that day, so a start in the past is not proposed.
    if (!form.billed.empty())
        start = std::max(start, sales::advance_series_due_date(form.billed, form.unit, int(interval)));
    form.start_date = form.proposed_start = start;
}

void choose_interval(SeriesForm& form, const std::string& unit)
{
    // Going from month to "week" sets 2, and going back sets 1, since every 2 months was not asked
    // for. An interval of 3 survives the change from week to month.
    if (unit == "week")
        form.interval = FORTNIGHT;
    else if (is_weekly(form.unit) && form.interval == FORTNIGHT)
        form.interval = "1";
    form.unit = unit;
    propose_start(form);
}

SeriesInput read_series_form(const SeriesForm& form, const std::optional<Json>& stored)
{
    const auto start = iso_date(form.start_date);
    if (!start)
        return {{}, fmt::format("Das Startdatum „{}“ ist kein Tag.", form.start_date)};
    // Blank means no end and gives an empty string; nullopt is left for text that is no date.
    const auto end = trimmed(form.end_date).empty() ? std::optional(std::string()) : iso_date(form.end_date);
    if (!end)
        return {{}, fmt::format("Das Enddatum „{}“ ist kein Tag.", form.end_date)};
    // An end on the start day itself is accepted.
    if (!end->empty() && *end < *start)
        return {{}, "Das Enddatum liegt vor dem Startdatum. So entstünde nie eine Rechnung."};
    Json series = {{"interval_unit", form.unit}, {"start_date", *start}, {"next_due_date", *start},
        {"end_date", *end}, {"template_label", trimmed(form.label)}, {"output_default", form.output},
        {"active", form.active}, {"auto_open", form.auto_open}};
    // For each number field: its key, its name in messages, the smallest value allowed and what a
    // blank field stands for.
    struct {
        const char* key;
        const char* name;
        const std::string& text;
        long long least;
        Json blank;
    } numbers[] = {{"interval_value", "Alle X Intervalle", form.interval, 1, 1},
        {"lead_days", "Vorlauf (Tage)", form.lead_days, 0, 0},
        {"max_runs", "Max. Läufe", form.max_runs, 0, nullptr}};
    for (const auto& [key, name, text, least, blank] : numbers) {
        const auto number = parse_integer(trimmed(text));
        if (!trimmed(text).empty() && !number)
            return {{}, fmt::format("{}: „{}“ ist keine ganze Zahl.", name, text)};
        // Too small a number is raised, not refused: interval "0" becomes 1, lead days "-3" become
        // 0. A blank maximum of runs is stored as null.
        series[key] = number ? Json(std::max(*number, least)) : blank;
    }
    // With an unchanged start the series keeps its place. If it began on 2024-01-01 and is next
    // due on 2024-06-01, editing its label must not send it back to January. A new start date
    // makes the series begin again from there.
    if (stored && text_at(*stored, "start_date") == *start && !text_at(*stored, "next_due_date").empty())
        series["next_due_date"] = text_at(*stored, "next_due_date");
    return {std::move(series), {}};
}

}
