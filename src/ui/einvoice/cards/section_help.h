#pragma once

#include "ui/widgets/look/controls.h"

#include <string>
#include <vector>

namespace orvedo::ui {

// The "?" in the head of a section: what its fields mean.
QPushButton* make_section_help(const QString& title, const std::vector<std::string>& field_names);

}
