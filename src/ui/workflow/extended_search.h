#pragma once

#include "ui/workflow/workflow_rows.h"

class QWidget;

namespace orvedo::ui {

// Asks for everything a document can be found by; nothing when the user cancels.
std::optional<WorkflowFilter> ask_extended_search(QWidget* parent);

}
