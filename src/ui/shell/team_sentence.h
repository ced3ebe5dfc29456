#pragma once

#include "ui/contracts/mode/operating_mode.h"

#include <string>

namespace orvedo::ui {

// What is going on with the team's database, and what to do now: one German sentence for menu, refusals and
// settings. Empty while this workstation works alone.
std::string team_sentence(const RuntimeMode& mode);

}
