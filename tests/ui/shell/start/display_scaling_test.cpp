/*
 * Feeds screen densities, divided by 96, to the limit of the display scale and expects 1.0 to
 * 1.25: 72 / 96 = 0.75 is raised to 1.0, 144 / 96 = 1.5 is cut to 1.25.
 */
#include "ui/shell/start/display_scaling.h"

#include <gtest/gtest.h>

using namespace orvedo;

TEST(DisplayScaling, StaysBetweenFullAndAQuarterMore)
{
    struct {
        int dots_per_inch;
        double factor;
    } cases[] = {{0, 1.0}, {72, 1.0}, {96, 1.0}, {120, 1.25}, {144, 1.25}, {192, 1.25}};
    for (const auto& [dots_per_inch, factor] : cases)
        EXPECT_EQ(ui::limit_display_scale(dots_per_inch / 96.0), factor) << dots_per_inch;
}
