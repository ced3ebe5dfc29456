/*
 * Limits the display scale through environment variables that Qt reads when the application object
 * is created, so a DisplayScaling must exist before that. Its end removes them again.
 */
#include "ui/shell/start/display_scaling.h"

#include "platform/display_scale.h"
#include "platform/identity.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

constexpr const char* FOLLOW_DISPLAY = "QT_ENABLE_HIGHDPI_SCALING";
constexpr const char* FACTOR = "QT_SCALE_FACTOR";
constexpr const char* FONT_DPI = "QT_FONT_DPI"; // fonts would grow with the display a second time

bool is_set_by_user()
{
    return std::ranges::any_of(std::initializer_list<const char*>{FOLLOW_DISPLAY, FACTOR, FONT_DPI},
        [](const char* name) { return !platform::environment(name).empty(); });
}

}

double limit_display_scale(double scale, double min_scale, double max_scale)
{
    // A scale of zero or less counts as 1.0 before the limits apply.
    return std::clamp(scale > 0 ? scale : 1.0, min_scale, max_scale);
}

DisplayScaling::DisplayScaling()
{
    const auto scale = platform::display_scale();
    const auto limited = limit_display_scale(scale);
    // A single variable set by the user leaves all three alone, so the destructor removes only
    // values set here.
    if (limited == scale || is_set_by_user())
        return;
    platform::set_environment(FOLLOW_DISPLAY, "0");
    platform::set_environment(FACTOR, fmt::to_string(limited));
    platform::set_environment(FONT_DPI, "96");
    limited_ = true;
}

DisplayScaling::~DisplayScaling()
{
    if (limited_)
        for (const char* name : {FOLLOW_DISPLAY, FACTOR, FONT_DPI})
            platform::unset_environment(name);
}

}
