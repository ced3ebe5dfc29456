#pragma once

#include "team_checkout/conflicts.h"

#include <optional>

class QWidget;

namespace orvedo::ui {

// Names what was changed in the firm and here, and takes one side for each; none is chosen beforehand.
// Nothing when the user leaves it open.
std::optional<std::vector<team_checkout::Side>> ask_sides(
    QWidget* parent, const std::vector<team_checkout::OpenConflict>& conflicts);

}
