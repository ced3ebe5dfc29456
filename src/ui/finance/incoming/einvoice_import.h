#pragma once

#include "ui/contracts/app_context.h"

namespace orvedo::ui {

// Lets the user choose XRechnungen and ZUGFeRD files, takes them in one after the other and checks each.
void import_einvoices(AppContext& app, QWidget* parent);
// The same for files that he has chosen already.
void import_einvoices(AppContext& app, const QStringList& paths, QWidget* parent);

}
