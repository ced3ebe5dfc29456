#pragma once

// Called by nothing yet: the program takes `foundation/settings/settings_store.h`.

#include "foundation/settings/settings_store.h"

// One reading or writing of a settings file, for which nobody keeps a store.
namespace orvedo {

inline Json load_settings_from_path(const std::filesystem::path& path)
{
    return SettingsStore(path).load_settings();
}

inline void save_settings_to_path(const std::filesystem::path& path, Json settings)
{
    SettingsStore(path).save_settings(std::move(settings));
}

}
