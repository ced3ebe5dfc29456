#pragma once

#include "foundation/settings/settings_store.h"

namespace orvedo::ui {

// The theme of this start. An older spelling or the older settings key is brought up to date in the file.
std::string resolve_startup_theme_id(SettingsStore& settings);
// Makes it current and puts it on the screen; falls back to the built-in theme.
void apply_startup_theme(SettingsStore& settings);

}
