#pragma once

#include "foundation/settings/settings_store.h"

#include <string>
#include <vector>

namespace orvedo::ui {

// Which company's data the program loads when it starts, as the settings remember it.
class StartProfile {
public:
    StartProfile();

    // "Standard" while nothing is stored; empty when the user wants none.
    std::string name();
    void set_name(const std::string& name);
    // The name when there is such a profile, else "Standard", else the first one.
    std::string choose(const std::vector<std::string>& profiles);

private:
    SettingsStore settings_;
};

}
