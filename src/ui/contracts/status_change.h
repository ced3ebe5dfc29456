#pragma once

#include "sales/steps/change_status.h"

class QWidget;

namespace orvedo::ui {

class AppContext;

// Whether the lifecycle allows the step; the user is told why not.
bool may_take_status(const sales::StatusChange& change, QWidget* window);

// Asks before what cannot be undone or leaves a claim behind. `document` is what would be stored, still with
// its former status.
bool confirms_status(const sales::SalesRepository& repository, const Json& document, const std::string& to,
    QWidget* window);

// Moves a stored document to another status, when its lifecycle, its contents and the user's rights allow it.
// True when it has that status now; the user is told either way.
bool change_status(AppContext& app, const sales::StatusChange& change, QWidget* window);

}
