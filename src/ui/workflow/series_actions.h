#pragma once

#include "sales/steps/series_draft.h"

class QWidget;

namespace orvedo::ui {

class AppContext;

// Drafts the next document of a series and opens it when the series wants that. Every outcome is told.
void draft_series(AppContext& app, long long series_id, sales::DueCheck due_check, QWidget* window);

// The same with the series that is due first. One that fails is named and does not hold up those behind it.
void draft_due_series(AppContext& app, QWidget* window);

}
