/*
 * Writes a settings file for each case, resolves the theme for the start and checks that the
 * result is returned and also stored as both theme_id and scene.
 */
#include "ui/shell/start/startup_theme.h"

#include "foundation/json_access.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

using namespace orvedo;

TEST(StartupTheme, BringsOlderSettingsUpToDate)
{
    // An id that is no longer known becomes default. An empty id leaves the choice to the scene,
    // while dark wins over a scene of default.
    struct {
        const char* theme_id;
        const char* scene;
        const char* expected;
    } cases[] = {
        {"Corporate", "", "default"},
        {"dark", "dark", "dark"},
        {"", "dark", "dark"},
        {"dark", "default", "dark"},
    };
    for (const auto& each : cases) {
        const orvedo::test::TemporaryAppData data;
        const auto path = data.scratch() / "settings.json";
        orvedo::test::write_text(
            path, Json{{"ui", {{"theme_id", each.theme_id}, {"scene", each.scene}}}}.dump());
        SettingsStore settings(path);
        EXPECT_EQ(ui::resolve_startup_theme_id(settings), each.expected)
            << each.theme_id << "/" << each.scene;
        EXPECT_EQ(as_text(settings.get_setting("ui.theme_id")), each.expected);
        EXPECT_EQ(as_text(settings.get_setting("ui.scene")), each.expected);
    }
}
