#pragma once

#include "foundation/json.h"

#include <optional>
#include <string>

namespace orvedo::ui {

// How a series comes again, as the dialog shows it.
struct SeriesForm {
    std::string unit = "month";
    std::string interval = "1";
    std::string start_date;
    std::string proposed_start; // it follows the interval until another one is typed
    std::string billed; // date of the issued invoice from which a new series is made
    std::string end_date;
    std::string lead_days = "0";
    std::string max_runs;
    std::string output = "pdf";
    std::string label;
    bool active = true;
    bool auto_open = true;
};

// Settings of the stored series, or those of a new one made from that row of the list. It starts today, or
// one interval after the invoice that was issued already: no period is billed twice.
SeriesForm series_form(const std::optional<Json>& series, const Json& document);
void propose_start(SeriesForm& form);
// A fortnight is two weeks; leaving it takes the 2 back that it had set.
void choose_interval(SeriesForm& form, const std::string& unit);

struct SeriesInput {
    Json series; // for the store, without its source
    std::string problem; // German; empty when all fields can be read
};
// A series whose start stays as it was keeps its place in the schedule.
SeriesInput read_series_form(const SeriesForm& form, const std::optional<Json>& stored);

}
