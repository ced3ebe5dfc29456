/*
 * Writes the settings, or just those of the generator, as text to a stream, reading them through
 * the store that is passed in.
 */
#include "foundation/settings/settings_printout.h"

#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo {

namespace {

std::string heading(std::string_view title)
{
    // Pads the empty argument 0 with "=" to 70 characters, once above and once below the title.
    return fmt::format("{0:=<70}\n{1}\n{0:=<70}\n", "", title);
}

}

void print_settings(SettingsStore& settings, std::ostream& out)
{
    out << heading("Orvedo Settings (MIT XRechnung)") << trimmed(to_pretty_json(settings.get_all_settings()))
        << fmt::format("\n{:=<70}\n", "");
}

void print_generator_config(SettingsStore& settings, std::ostream& out)
{
    // Everything becomes text first, flags as "true" or "false", so that one loop can print all
    // rows.
    const std::pair<const char*, std::string> lines[] = {
        {"Generator-Pfad:", text_or(settings.get_generator_path(), "(nicht gesetzt)")},
        {"Bundle-Quelle:", settings.get_bundle_source()},
        {"Auto-Add to Path:", fmt::to_string(settings.should_auto_add_generator_to_path())},
        {"Validate on Startup:", fmt::to_string(settings.should_validate_generator_on_startup())},
    };
    out << heading("Generator-Konfiguration");
    // Labels are padded to 21 characters: the longest has 20, which leaves one space before its
    // value.
    for (const auto& [label, value] : lines)
        out << fmt::format("{:<21}{}\n", label, value);
}

}
