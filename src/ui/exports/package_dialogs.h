#pragma once

// Called by nothing yet: the tab takes both packages from `ui/exports/export_catalogue.h`.

#include "ui/exports/export_actions.h"
#include "ui/exports/period_choice.h"

namespace orvedo::ui {

// The two complete packages for a period of their own, where the buttons of the tab take the global one.
void open_steuerberater_komplettpaket_dialog(
    ExportRunner& runner, const PeriodTexts& global, QWidget* parent);
void open_pruefungs_komplettpaket_dialog(ExportRunner& runner, const PeriodTexts& global, QWidget* parent);

}
