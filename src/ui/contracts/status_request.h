#pragma once

#include "sales/steps/change_status.h"

class QWidget;

namespace orvedo::ui {

class AppContext;

// Whether the lifecycle allows the step; the user is told why not.
bool may_take_status(const sales::StatusChange& change, QWidget* window);

// Gives a document the status that it is about to be stored with, and asks before what cannot be undone or
// leaves a claim behind. False when the user says no: the document is as it was. Throws SalesError when its
// lifecycle or its contents do not allow the step; then nothing is asked.
bool enter_confirmed_status(
    const sales::SalesRepository& repository, Json& document, const std::string& to, QWidget* window);

// Has `sales::change_status` move a stored document to another status, after asking the user where needed.
// True when it has that status now; he is told either way.
bool request_status(AppContext& app, const sales::StatusChange& change, QWidget* window);

}
