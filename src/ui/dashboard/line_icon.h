#pragma once

#include <QIcon>

namespace orvedo::ui {

// A drawn sign of the theme in the accent's colour: "customers", "quick_invoice".
QIcon line_icon(const char* name);

}
