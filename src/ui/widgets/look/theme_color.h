#pragma once

#include <QColor>
#include <string>
#include <string_view>

// Arithmetic on "#RRGGBB" and the rules that keep text readable.
namespace orvedo::ui {

// One colour of the current theme.
QColor theme_color(std::string_view key, std::string_view fallback = "#000000");

// `a` moved towards `b` by a share of 0 to 1; `a` as it is when one of them is no "#RRGGBB".
std::string mix(const std::string& a, const std::string& b, double share);
std::string towards_white(const std::string& color, double share);
std::string towards_black(const std::string& color, double share);
bool is_dark(const std::string& color);

// The contrast of two colours, 1 to 21.
double contrast(const std::string& a, const std::string& b);
inline constexpr double READABLE = 4.5;
// The colour moved away from the background, as little as possible, until text in it reads.
std::string readable_on(const std::string& color, const std::string& background, bool dark_theme);

// Face and label of a filled button or badge: white reads on it, or the face is so light that the label is
// dark.
struct FilledColors {
    std::string face;
    std::string label;
};
FilledColors filled(const std::string& color);

}
