#pragma once

#include "ui/contracts/mode/team_access.h"

#include <functional>

class QWidget;

// How a workstation comes to work in a team: alone, with an existing team database, or with a new one.
namespace orvedo::ui {

// Called once the new settings are stored: the program switches at once, however the window is closed.
using SetupDone = std::function<void()>;

void open_start_assistant(QWidget* parent, AssistantStart start, const SetupDone& done);
// Chooses an existing team database.
void open_team_join(QWidget* parent, const SetupDone& done);
// Makes a new one, empty or from the local documents.
void open_team_creation(QWidget* parent, const SetupDone& done);
// Prepares a database for later, without switching to it. Answers which one; empty when none.
QString open_team_preparation(QWidget* parent, const QString& path, const std::string& mode);

}
