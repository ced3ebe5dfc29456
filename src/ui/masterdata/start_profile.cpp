/*
 * Remembers the name of a company profile in the settings and picks the one to load from the
 * profiles there are.
 */
#include "ui/masterdata/start_profile.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr const char* KEY = "masterdata.firm.default_profile_name";
constexpr const char* STANDARD = "Standard";

}

StartProfile::StartProfile() : settings_(get_config_path()) { }

std::string StartProfile::name()
{
    const auto stored = settings_.get_setting(KEY);
    return stored.is_null() ? STANDARD : trimmed(as_text(stored));
}

void StartProfile::set_name(const std::string& name)
{
    settings_.set_setting(KEY, trimmed(name));
}

std::string StartProfile::choose(const std::vector<std::string>& profiles)
{
    // With "Nord" stored, the profiles {"Ost", "Standard"} give "Standard" and {"Ost", "West"}
    // give "Ost"; without profiles the answer is empty.
    for (const auto& wanted : {name(), std::string(STANDARD)})
        if (std::ranges::count(profiles, wanted))
            return wanted;
    return profiles.empty() ? std::string() : profiles.front();
}

}
