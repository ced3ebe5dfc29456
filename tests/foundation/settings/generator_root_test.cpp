/*
 * Checks that the generator folder is found through the settings and entered in a list of search
 * folders, and that settings and generator configuration are printed in a fixed layout. The
 * printouts go to a string stream and are compared as text.
 */
#include "foundation/settings/generator_root.h"

#include "foundation/paths.h"
#include "foundation/settings/settings_printout.h"
#include "support/app_data.h"

#include <gtest/gtest.h>
#include <sstream>

namespace orvedo {

TEST(GeneratorRoot, IsFoundThroughTheSettings)
{
    const test::TemporaryAppData app_data;
    std::vector<std::filesystem::path> folders = {"/modules"};
    EXPECT_FALSE(ensure_generator_in_path(folders));

    SettingsStore settings(get_config_path());
    // The setting names the folder that contains "xml_generator", not that folder itself.
    settings.set_generator_path(app_data.scratch().string());
    for (const char* file : {"spec/a", "ui/a", "xsd_driven/generator.cpp"})
        test::write_text(app_data.scratch() / "xml_generator" / file, "x");
    EXPECT_EQ(get_generator_root(), app_data.scratch() / "xml_generator");
    EXPECT_TRUE(ensure_generator_in_path(folders));
    EXPECT_TRUE(ensure_generator_in_path(folders));
    // The parent folder goes to the front, before "/modules", and the second call succeeds without
    // entering it again.
    EXPECT_EQ(folders, (std::vector<std::filesystem::path>{app_data.scratch(), "/modules"}));
}

TEST(SettingsPrintout, ShowsSettingsAndGenerator)
{
    const test::TemporaryAppData app_data;
    SettingsStore settings(get_config_path());
    std::ostringstream out;
    print_settings(settings, out);
    const auto rule = std::string(70, '=') + "\n";
    EXPECT_TRUE(out.str().starts_with(rule + "Orvedo Settings (MIT XRechnung)\n" + rule + "{\n  \"paths\""));
    EXPECT_TRUE(out.str().ends_with("}\n" + rule));

    // Empties the stream, so the exact comparison below sees only the second printout.
    out.str({});
    print_generator_config(settings, out);
    EXPECT_EQ(out.str(),
        rule + "Generator-Konfiguration\n" + rule
            + "Generator-Pfad:      (nicht gesetzt)\n"
              "Bundle-Quelle:       auto\n"
              "Auto-Add to Path:    true\n"
              "Validate on Startup: true\n");
}

}
