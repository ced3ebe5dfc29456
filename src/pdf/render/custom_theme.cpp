#include "pdf/render/custom_theme.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

// Of the shipped layout, in millimetres and points.
constexpr double LETTER_LEFT = 25;
constexpr double LETTER_RIGHT = 20;
constexpr double SHEET_WIDTH = 210;
constexpr double LETTER_SIZE = 10;
constexpr double SMALL_SIZE = 8;
constexpr double LINE = 0.45; // height of a line for each point of its type
constexpr double DESCRIPTION_LEAST = 40; // below it, a table is set in smaller type
constexpr double PARAGRAPH_WIDTH = 130;
constexpr double QR_WIDTH = 28.5;
constexpr double ACCOUNT_MOST = 11; // an account number stays on one line beside the code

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
    Rule{"font_size_h1", "h1{{font-size:{}pt;line-height:1.35}}", 6, 24},
    Rule{"font_size_h2", ".specification h2{{font-size:{}pt;line-height:1.35}}", 6, 24},
    Rule{"font_size_h3", ".schedule th{{font-size:{}pt;line-height:1.35}}", 6, 24},
    Rule{"font_size_footer", "footer{{font-size:{}pt}}", 6, 9}, // what its box on the first page holds
    Rule{"spacing_tiny", ".totals td{{padding-top:{0}pt;padding-bottom:{0}pt}}", 1, 50},
    Rule{
        "spacing_small", ".position td,.claims>tbody>tr>td{{padding-top:{0}pt;padding-bottom:{0}pt}}", 1, 50},
    Rule{"spacing_unit", "h1+.text,.delivery+.text{{margin-top:{}pt}}", 1, 50},
    Rule{"spacing_medium", ".text,.positions,.claims{{margin-top:{}pt}}", 1, 50},
    Rule{"spacing_large", ".payment,.terms,.closing,.schedule{{margin-top:{}pt}}", 1, 50},
    // Later pages carry the sender above, and all of them their number below.
    Rule{"page_margin_top", "@page{{margin-top:{}mm}}@page :first{{margin-top:45mm}}", 24, 50},
    Rule{"page_margin_bottom", "@page{{margin-bottom:{}mm}}@page :first{{margin-bottom:31.5mm}}", 17, 50},
};

// The columns beside the description, for letters with usual figures and with wide ones.
struct Column {
    const char* name;
    double width;
    double wide;
};
constexpr Column COLUMNS[]
    = {{".no", 8, 8}, {".quantity", 15, 20}, {".unit", 14.4, 14.4}, {".price", 20, 27}, {".amount", 23, 33}};
constexpr double COLUMNS_WIDTH = 82;
constexpr double COLUMNS_WIDTH_WIDE = 104;
constexpr double TOTALS_WIDTH = 65;
constexpr double TOTALS_LEFT = 125; // on the sheet

bool is_color(const std::string& text)
{
    return text.size() == 7 && text[0] == '#'
        && text.find_first_not_of("0123456789abcdefABCDEF", 1) == std::string::npos;
}

double size_at(const Json& values, const char* key, double otherwise, double least, double most)
{
    const auto& value = get(values, key);
    return value.is_number() ? std::clamp(as_number(value), least, most) : otherwise;
}

std::string rule(const std::string& selector, std::initializer_list<std::pair<const char*, double>> lengths)
{
    std::string css = selector + '{';
    for (const auto& [property, length] : lengths)
        css += fmt::format("{}:{};", property, shortest_text(std::round(length * 100) / 100) + "mm");
    css.back() = '}';
    return css;
}

std::string type_size(const std::string& selector, double size)
{
    return fmt::format("{}{{font-size:{}pt}}", selector, shortest_text(std::round(size * 10) / 10));
}

// Lines are as high as their type wants them. Address and information block have their place on the sheet.
std::string text_sizes(double size, double small)
{
    const std::string small_text = ".payment .facts th,.terms th,thead th,.detail,.totals .note td,.caption";
    return type_size("html", size) + rule("html", {{"line-height", size * LINE}})
        + type_size("header", std::min(size, LETTER_SIZE))
        + type_size(".payment .facts", std::min(size, ACCOUNT_MOST))
        + rule("header", {{"line-height", LETTER_SIZE * LINE}})
        + fmt::format("{}{{font-size:{}em}}", small_text, shortest_text(std::round(small / size * 100) / 100))
        + rule(small_text, {{"line-height", small * LINE}})
        + rule(".payment .facts th,.terms th,.adjustment .detail", {{"line-height", size * LINE}})
        + rule(".payment .facts th,.terms th", {{"width", 27 * std::max(1.0, small / SMALL_SIZE)}});
}

// Figures never break: their columns grow with the type, and the type shrinks where the sheet is too narrow.
double table_scale(double text_width, double size, double columns)
{
    return std::min(size / LETTER_SIZE, (text_width - DESCRIPTION_LEAST) / columns);
}

// What is carried over stands in the margin above the table: its word where the totals begin, its amount
// where they end. The word's box is centred on the page, so it goes half as far as its margin says.
std::string carried_sum(double right, double scale)
{
    const auto size = LETTER_SIZE * scale;
    return "@page{" + type_size("@top-center", size) + type_size("@top-right", size)
        + rule("@top-center", {{"margin-left", 2 * (right - TOTALS_WIDTH * scale - TOTALS_LEFT)}})
        + rule("@top-right", {{"width", 33 * scale}, {"margin-right", SHEET_WIDTH - LETTER_RIGHT - right}})
        + '}';
}

std::string table_columns(double text_width, double size)
{
    std::string css;
    for (const bool wide : {false, true}) {
        const auto scale = table_scale(text_width, size, wide ? COLUMNS_WIDTH_WIDE : COLUMNS_WIDTH);
        const std::string table = wide ? ".positions.wide" : ".positions";
        css += type_size(wide ? table : ".positions,.claims", LETTER_SIZE * scale);
        for (const auto& column : COLUMNS)
            css += rule(table + ' ' + column.name, {{"width", (wide ? column.wide : column.width) * scale}});
        css += rule(table + ".with-vat .price", {{"width", (wide ? 24 : 18) * scale}})
            + rule(table + ".with-vat .vat", {{"width", 12 * scale}});
        css += rule(wide ? ".wide .totals" : ".totals",
                   {{"width", TOTALS_WIDTH * scale}, {"margin-left", text_width - TOTALS_WIDTH * scale}})
            + rule(wide ? ".wide .notes" : ".notes", {{"width", text_width - (TOTALS_WIDTH + 12) * scale}});
    }
    return css + ".claims .claim,.claims .when,.claims .due{width:auto}";
}

// The text moves, the letter head does not.
std::string side_margins(double left, double text_width)
{
    auto css
        = rule("body>:not(header):not(footer)", {{"margin-left", left - LETTER_LEFT}, {"width", text_width}})
        + rule(".text", {{"width", std::min(text_width, PARAGRAPH_WIDTH)}});
    if (text_width < SHEET_WIDTH - LETTER_LEFT - LETTER_RIGHT)
        css += rule(".qr", {{"left", text_width - QR_WIDTH}})
            + rule(".caption", {{"left", text_width - QR_WIDTH}, {"top", QR_WIDTH}, {"width", QR_WIDTH}})
            + rule(".beside-code", {{"width", text_width - QR_WIDTH - 4.5}, {"min-height", 50}})
            + rule(".beside-code .text", {{"width", text_width - QR_WIDTH - 4.5}});
    return css;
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
    const auto size = size_at(values, "font_size_base", LETTER_SIZE, 6, 14);
    const auto small = size_at(values, "font_size_small", std::min(size, SMALL_SIZE), 6, size);
    const auto left = size_at(values, "page_margin_left", LETTER_LEFT, 5, 50);
    const auto text_width = SHEET_WIDTH - left - size_at(values, "page_margin_right", LETTER_RIGHT, 5, 50);
    const bool moves = left != LETTER_LEFT || text_width != SHEET_WIDTH - LETTER_LEFT - LETTER_RIGHT;
    const bool changes_size = size != LETTER_SIZE || small != SMALL_SIZE;
    if (changes_size)
        css += text_sizes(size, small);
    if (moves)
        css += side_margins(left, text_width);
    if (moves || changes_size)
        css += table_columns(text_width, size)
            + carried_sum(left + text_width, table_scale(text_width, size, COLUMNS_WIDTH));
    return css;
}

}
