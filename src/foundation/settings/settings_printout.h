#pragma once

// Called by nothing yet.

#include "foundation/settings/settings_store.h"

#include <iostream>

// The settings on the console, for finding faults.
namespace orvedo {

void print_settings(SettingsStore& settings, std::ostream& out = std::cout);
void print_generator_config(SettingsStore& settings, std::ostream& out = std::cout);

}
