/*
 * Checks a diagnostic log that writes JSON lines only when an environment variable asks for it,
 * and the summary of line allowances and charges meant for such entries. The log file is looked up
 * inside a temporary data folder.
 */
#include "application.h"

#include "foundation/paths.h"
#include "platform/identity.h"
#include "ui/widgets/look/window_log.h"

using namespace orvedo;
using namespace orvedo::ui;

TEST(WindowLog, WritesOnlyWhenAskedTo)
{
    const orvedo::test::TemporaryAppData data;
    const auto file = get_logs_root() / "fullscreen_diag.log";
    platform::set_environment("ORVEDO_DIAG_FULLSCREEN", "true");
    window_log::log_event("tab_changed");
    EXPECT_FALSE(std::filesystem::exists(file));

    // Only the value 1 switches the log on, with spaces around it ignored; "true" above did not.
    platform::set_environment("ORVEDO_DIAG_FULLSCREEN", " 1 ");
    window_log::log_event(" tab_changed ", {{"tab", "Export"}, {"numbers", std::vector<int>(100, 7)}});
    platform::unset_environment("ORVEDO_DIAG_FULLSCREEN");
    const auto line = parse_json(orvedo::test::read_text(file));
    ASSERT_TRUE(line);
    EXPECT_EQ((*line)["event"], "tab_changed");
    // An ISO date and time with milliseconds and no zone has 23 characters, as in
    // 2026-01-05T10:20:30.123.
    EXPECT_EQ((*line)["ts"].get<std::string>().size(), 23);
    // Long lists are cut, here from 100 entries to 60.
    EXPECT_EQ((*line)["numbers"].size(), 60);
}

TEST(WindowLog, CountsTheAdjustmentsOfAllLines)
{
    const Json item{{"reason", "Treue"}, {"tax_percent", 19}};
    Json lines
        = Json::array({Json::object(), {{"line_allowances", {item, item}}, {"line_charges", {item}}}, 5});
    // All three entries count as lines, even the bare number, but only the second has adjustments
    // and gets a marker. Its line number starts from 1.
    const auto summary = window_log::summarize_line_ac({{"lines", lines}});
    EXPECT_EQ(summary["line_count"], 3);
    EXPECT_EQ(summary["allowance_count"], 2);
    const Json marker{{"line", 2}, {"allowance_count", 2}, {"charge_count", 1}, {"has_reason", true},
        {"has_reason_code", false}, {"tax_category_code", ""}, {"tax_rate", 19}};
    EXPECT_EQ(summary["line_markers"], Json::array({marker}));
    EXPECT_EQ(window_log::short_id("0123456789abcdef"), "01234567");
}
