#pragma once

#include "ui/exports/export_actions.h"
#include "ui/exports/period_choice.h"

namespace orvedo::ui {

// Asks for the period of an export and runs it. It stays open until something was written or the user closes
// it. Answers the days that were typed; those of a preset are none, since they belong to their day.
struct PeriodQuestion {
    PeriodTexts proposed;
    PeriodTexts global; // counts when a day is missing
    QString preset;
    std::string company_id = {};
};
PeriodTexts show_period_dialog(
    ExportRunner& runner, const ExportAction& action, const PeriodQuestion& question, QWidget* parent);

}
