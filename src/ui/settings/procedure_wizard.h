#pragma once

#include "ui/contracts/settings_access.h"

namespace orvedo::ui {

class AppContext;

// Asks what only the user knows about his business and writes the procedure documentation. The answers are
// kept for the next time.
void open_procedure_wizard(AppContext& app, ProcedureFormat format, QWidget* parent);

}
