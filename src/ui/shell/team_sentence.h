#pragma once

#include "ui/contracts/mode/operating_mode.h"

#include <string>

namespace orvedo::ui {

// What is going on with the team's database, and what to do now: one German sentence for menu, refusals and
// settings. Empty while this workstation works alone.
std::string team_sentence(const RuntimeMode& mode);
// The same for where one looks up how things stand: it also says whose work does not show here yet.
std::string team_overview(const RuntimeMode& mode);
// What keeps a checkout from coming home; empty when nothing does.
std::string recovery_sentence(const RuntimeMode& mode);
// The checkout is this user's own: his program was killed, or a colleague has given it back meanwhile.
bool may_resume_checkout(const RuntimeMode& mode);
// Told to whoever had the right to write until a colleague took it by force.
std::string write_lost_sentence(const RuntimeMode& mode);

}
