/*
 * Checks how a theme id is reduced to a folder name, how a theme's missing colours are derived,
 * and how a theme is switched. The id and colour tests work on plain values without the fixture,
 * while the others write a theme.json into a temporary data folder and load it by id. The current
 * theme is shared state, so the order of the switches within a test matters.
 */
#include "application.h"

#include "ui/widgets/look/theme_color.h"
#include "ui/widgets/look/tone.h"

using namespace orvedo;
using namespace orvedo::ui;

namespace {

class ThemeTest : public orvedo::ui::test::WidgetTest {
protected:
    // The id becomes part of the path as it stands, so "../elsewhere" lands beside the themes
    // folder.
    void install(const char* id, const std::string& json)
    {
        orvedo::test::write_text(data_.root() / "themes" / id / "theme.json", json);
    }
};

}

TEST(ThemeId, ManyNamesMeanOneTheme)
{
    const std::pair<const char*, const char*> cases[] = {{"", "default"}, {"Corporate", "default"},
        {" Dark Theme ", "dark"}, {"dark", "dark"}, {"Ocean", "ocean"}};
    for (const auto& [given, id] : cases)
        EXPECT_EQ(normalize_theme_id(given), id) << given;
}

TEST(ThemeColors, FollowFromTheMergedOnes)
{
    // With no colours given, all of these are filled in. selected_bg, for one, equals the built-in
    // primary, #38A4B4.
    const Theme light = normalize_theme(Json{{"colors", Json::object()}}, "x");
    const std::pair<const char*, const char*> cases[] = {{"dropdown_button_hover", "#E7E8E9"},
        {"dropdown_border", "#D4D6D9"}, {"dashboard_icon_bg", "#F9FAFB"}, {"bg_surface_3", "#EFF0F1"},
        {"border_strong", "#CACDD0"}, {"disabled_bg", "#E7E8E9"}, {"selected_bg", "#38A4B4"}};
    for (const auto& [key, color] : cases)
        EXPECT_EQ(light.color(key), color) << key;

    // accent is taken over as primary_soft and surface as card, and asking for accent itself then
    // gives the fallback. The white selected_bg is replaced by a derived colour. No mode is given,
    // so "dark" comes from the name.
    const Json raw{{"colors", {{"accent", "#112233"}, {"surface", "#010203"}, {"selected_bg", "#FFFFFF"}}}};
    const Theme dark = normalize_theme(raw, "my dark one");
    EXPECT_EQ(dark.mode, "dark");
    EXPECT_EQ(dark.color("primary_soft"), "#112233");
    EXPECT_EQ(dark.color("card"), "#010203");
    EXPECT_EQ(dark.color("selected_bg"), "#1F6AA5");
    EXPECT_EQ(dark.color("accent", "none"), "none");
}

TEST(ThemeColors, TextReadsOnEveryTone)
{
    for (const char* id : {"default", "dark"}) {
        const Theme theme = load_theme(id);
        for (const Tone tone : ALL_TONES) {
            const ChipColors chip = chip_colors(theme, tone);
            EXPECT_GE(contrast(chip.label, chip.face), READABLE) << id << " " << tone_name(tone);
            const FilledColors button = filled(tone_color(theme, tone));
            EXPECT_GE(contrast(button.label, button.face), READABLE) << id << " " << tone_name(tone);
        }
    }
}

TEST_F(ThemeTest, AChosenThemeOutlivesTheProcess)
{
    // The file starts with a UTF-8 byte order mark, which the loader has to skip before it parses
    // the JSON.
    install("ocean", "\xEF\xBB\xBF{\"colors\": {\"primary\": \"#000001\"}}");
    EXPECT_TRUE(set_theme("Ocean"));
    EXPECT_EQ(get_theme_color("primary"), "#000001");
    // A failed switch leaves the current theme in place, as the next check shows.
    EXPECT_FALSE(set_theme("unknown"));
    EXPECT_EQ(get_theme_color("primary"), "#000001");
    EXPECT_TRUE(set_theme("default"));
    EXPECT_EQ(get_theme_color("primary"), "#38A4B4");
    EXPECT_EQ(get_theme_color("no such key", "mine"), "mine");
}

TEST_F(ThemeTest, AnIdNamesOneFolderOnly)
{
    install("current", "{}");
    install("../elsewhere", "{}");
    // The first two have a theme file in place, so it is the id that is refused and not a missing
    // file.
    for (const char* id : {"current", "../elsewhere", "..", "themes/../ocean"})
        EXPECT_FALSE(set_theme(id)) << id;
}

TEST_F(ThemeTest, ABrokenFileGivesTheBuiltInTheme)
{
    install("ocean", "{ no json");
    const Theme theme = load_theme("ocean");
    EXPECT_EQ(theme.name, "ocean");
    EXPECT_EQ(theme.color("content_bg"), "#F6F7F8");
    EXPECT_EQ(theme.color("bg_surface_2", "none"), "none");
}
