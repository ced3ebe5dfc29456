#include "pdf/render/custom_theme.h"

#include <gtest/gtest.h>

namespace orvedo::pdf {
namespace {

TEST(CustomTheme, WritesOnlyWhatMakesSense)
{
    const struct {
        Json values;
        const char* css;
    } cases[] = {
        {Json::object(), ""},
        {{{"color_primary", "#1A2B3C"}}, "html{color:#1A2B3C}"},
        {{{"color_primary", "red;}body{display:none"}}, ""},
        {{{"font_size_base", 9}}, "html{font-size:9pt}"},
        {{{"font_size_footer", 24}}, "footer{font-size:9pt}"},
        {{{"font_size_base", "9pt"}}, ""},
        {{{"page_margin_left", 14}},
            "body>:not(header):not(footer){margin-left:-11mm}.positions,.claims{width:176mm}.totals{margin-"
            "left:111mm}"},
    };
    for (const auto& [values, css] : cases)
        EXPECT_EQ(custom_theme_css(values), css) << values;
}

}
}
