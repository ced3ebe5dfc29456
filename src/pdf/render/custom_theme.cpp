#include "pdf/render/custom_theme.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

constexpr double LETTER_LEFT = 25; // of the shipped layout, in mm
constexpr double LETTER_RIGHT = 20;
constexpr double SHEET_WIDTH = 210;
constexpr double TOTALS_WIDTH = 65;
constexpr double FOOTER_MOST = 9; // what its box on the first page holds

struct Rule {
    const char* key;
    const char* css; // {} stands for the value
    double least = 0; // of a size; colours have none
    double most = 0;
};

const std::array RULES{
    Rule{"color_primary", "html{{color:{}}}"},
    Rule{"color_secondary",
        "@page{{color:{0}}}.facts th,thead th,.detail,.totals .note td,.caption,.schedule .unit,footer,"
        ".address .return{{color:{0}}}"},
    Rule{"color_border",
        ".line "
        "td{{border-top-color:{0}}}.claims>tbody>tr:not(.last):not(.sums)>td{{border-bottom-color:{0}}}"},
    Rule{"font_size_base", "html{{font-size:{}pt}}", 6, 24},
    Rule{"font_size_small",
        ".facts th,thead th,.detail,.totals .note td,.caption,.schedule .unit{{font-size:{}pt}}", 6, 24},
    Rule{"font_size_h1", "h1{{font-size:{}pt;line-height:1.35}}", 6, 24},
    Rule{"font_size_h2", ".specification h2{{font-size:{}pt;line-height:1.35}}", 6, 24},
    Rule{"font_size_h3", ".schedule th{{font-size:{}pt;line-height:1.35}}", 6, 24},
    Rule{"font_size_footer", "footer{{font-size:{}pt}}", 6, FOOTER_MOST},
    Rule{"spacing_tiny", ".totals td{{padding-top:{0}pt;padding-bottom:{0}pt}}", 1, 50},
    Rule{
        "spacing_small", ".position td,.claims>tbody>tr>td{{padding-top:{0}pt;padding-bottom:{0}pt}}", 1, 50},
    Rule{"spacing_unit", "h1+.text,.delivery+.text{{margin-top:{}pt}}", 1, 50},
    Rule{"spacing_medium", ".text,.positions,.claims{{margin-top:{}pt}}", 1, 50},
    Rule{"spacing_large", ".payment,.terms,.closing,.schedule{{margin-top:{}pt}}", 1, 50},
    Rule{"page_margin_top", "@page{{margin-top:{}mm}}@page :first{{margin-top:45mm}}", 5, 50},
    Rule{"page_margin_bottom", "@page{{margin-bottom:{}mm}}@page :first{{margin-bottom:31.5mm}}", 5, 50},
};

bool is_color(const std::string& text)
{
    return text.size() == 7 && text[0] == '#'
        && text.find_first_not_of("0123456789abcdefABCDEF", 1) == std::string::npos;
}

// The text moves, the letter head does not.
std::string side_margins(const Json& values)
{
    const auto side = [&](const char* key, double otherwise) {
        return std::clamp(number_at(values, key, otherwise), 5.0, 50.0);
    };
    const auto left = side("page_margin_left", LETTER_LEFT);
    const auto right = side("page_margin_right", LETTER_RIGHT);
    if (left == LETTER_LEFT && right == LETTER_RIGHT)
        return {};
    const auto width = SHEET_WIDTH - left - right;
    return fmt::format("body>:not(header):not(footer){{margin-left:{}mm}}.positions,.claims{{width:{}mm}}"
                       ".totals{{margin-left:{}mm}}",
        shortest_text(left - LETTER_LEFT), shortest_text(width), shortest_text(width - TOTALS_WIDTH));
}

}

std::string custom_theme_css(const Json& values)
{
    std::string css;
    for (const auto& rule : RULES) {
        const auto& value = get(values, rule.key);
        if (rule.most == 0 && is_color(as_text(value)))
            css += fmt::format(fmt::runtime(rule.css), as_text(value));
        else if (rule.most > 0 && value.is_number())
            css += fmt::format(
                fmt::runtime(rule.css), shortest_text(std::clamp(as_number(value), rule.least, rule.most)));
    }
    return values.empty() ? css : css + side_margins(values);
}

}
