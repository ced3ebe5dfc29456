#pragma once

#include "foundation/period.h"
#include "ui/contracts/app_context.h"

namespace orvedo::ui {

enum class ClosingTarget { month, quarter, tax };
enum class ClosingPeriod { this_month, last_month, this_quarter, last_quarter };

// The tax adviser gets the month that is over.
ClosingPeriod first_period(ClosingTarget target);
Period closing_period(ClosingPeriod period, Date today);

// Picks a period, shows what is in it and what is still to do, and starts the package for the tax adviser,
// which the tab "Export" makes. With the target `tax` there is nothing to choose but the period.
void open_closing_wizard(AppContext& app, ClosingTarget target, QWidget* parent);

}
