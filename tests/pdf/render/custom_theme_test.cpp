/*
 * Checks the CSS written for the theme "Custom": senseless values are dropped or limited, and the
 * layout follows margins and font size.
 */
#include "pdf/render/custom_theme.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {
namespace {

using testing::HasSubstr;

TEST(CustomTheme, WritesOnlyWhatMakesSense)
{
    // Compared in full, so an empty text means that no rule is written. A number out of range is
    // limited, as with 24 to 9pt, while a size given as text is ignored.
    const struct {
        Json values;
        const char* css;
    } cases[] = {
        {Json::object(), ""},
        {{{"color_primary", "#1A2B3C"}}, "html{color:#1A2B3C}"},
        {{{"color_primary", "red;}body{display:none"}}, ""},
        {{{"font_size_footer", 24}}, "footer{font-size:9pt}"},
        {{{"font_size_base", "9pt"}}, ""},
    };
    for (const auto& [values, css] : cases)
        EXPECT_EQ(custom_theme_css(values), css) << values;
}

// Amounts are never cut off, and lines never overlap.
TEST(CustomTheme, ColumnsFollowTheWidthAndLinesTheSize)
{
    // A4 is 210 mm wide, so two margins of 50 leave 110 mm.
    const auto narrow = custom_theme_css({{"page_margin_left", 50}, {"page_margin_right", 50}});
    EXPECT_THAT(narrow, HasSubstr("body>:not(header):not(footer){margin-left:25mm;width:110mm}"));
    EXPECT_THAT(narrow, HasSubstr(".positions,.claims{font-size:8.5pt}"));
    EXPECT_THAT(narrow, HasSubstr(".positions .amount{width:19.63mm}"));
    EXPECT_THAT(narrow, HasSubstr("@top-center{margin-left:-40.98mm}")) << "the sum carried over follows";
    EXPECT_THAT(narrow, HasSubstr("@top-right{width:28.17mm;margin-right:30mm}"));
    // 6.3 mm is 0.45 mm per point; 14 pt are about 4.9 mm high.
    const auto large = custom_theme_css({{"font_size_base", 14}});
    EXPECT_THAT(large, HasSubstr("html{font-size:14pt}html{line-height:6.3mm}"));
    EXPECT_THAT(large, HasSubstr(".positions .amount{width:32.2mm}"));
}

}
}
