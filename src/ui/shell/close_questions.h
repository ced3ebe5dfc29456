#pragma once

#include "ui/contracts/mode/multi_user_actions.h"
#include "ui/contracts/mode/operating_mode.h"

class QWidget;

namespace orvedo::ui {

// The right to write to a shared database that this workstation holds; others wait for it.
bool holds_shared_write_access(const RuntimeMode& mode);
QString write_release_question(const RuntimeMode& mode);

// Before the window closes: offers to give the right back. False when the window stays open.
bool confirm_write_release(const RuntimeMode& mode, MultiUserActions& actions, QWidget* window);

}
