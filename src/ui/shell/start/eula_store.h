#pragma once

#include <string>

namespace orvedo::ui {

// Whether this user has accepted the licence agreement. Whatever cannot be read counts as not accepted.
bool needs_acceptance();
// Throws when it cannot be written: he is then asked again at the next start.
void mark_accepted();
// Empty when no text is installed.
std::string get_eula_text();

}
