/*
 * Does the colour arithmetic for the themes on texts like "#38A4B4". Texts are parsed to three
 * components, blended or measured, and written back as upper-case hex. The functions that find
 * readable colours blend in small steps and measure the contrast after each one.
 */
#include "ui/widgets/look/theme_color.h"

#include "foundation/text.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/theme.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <fmt/format.h>
#include <optional>

namespace orvedo::ui {

namespace {

using Rgb = std::array<int, 3>;

constexpr const char* DARK_LABEL = "#1F272C";

// Takes six hex digits with or without '#': "#38A4B4" gives 56, 164, 180. The check for negative
// values is needed because `from_chars` accepts a minus sign, as in "-12345".
std::optional<Rgb> to_rgb(std::string_view text)
{
    const std::string trimmed_text = trimmed(text);
    std::string_view digits = trimmed_text;
    if (digits.starts_with('#'))
        digits.remove_prefix(1);
    if (digits.size() != 6)
        return {};
    int value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + 6, value, 16);
    if (error != std::errc() || end != digits.data() + 6 || value < 0)
        return {};
    return Rgb{value >> 16, value >> 8 & 255, value & 255};
}

std::string to_hex_color(const Rgb& rgb)
{
    return fmt::format("#{:02X}{:02X}{:02X}", rgb[0], rgb[1], rgb[2]);
}

double luminance(const Rgb& rgb)
{
    const auto linear = [](int component) {
        const double share = component / 255.0;
        return share <= 0.04045 ? share / 12.92 : std::pow((share + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(rgb[0]) + 0.7152 * linear(rgb[1]) + 0.0722 * linear(rgb[2]);
}

// Blended towards `end` in steps too small to see, until `reads` accepts the colour.
template <class Reads>
std::string blend_until(const std::string& color, const char* end, Reads reads)
{
    // Each step starts from the original colour, so rounding does not add up. An unreadable colour
    // never passes a contrast check and ends as `end`.
    for (int percent = 0; percent < 100; ++percent) {
        const std::string candidate = mix(color, end, percent / 100.0);
        if (reads(candidate))
            return candidate;
    }
    return end;
}

}

QColor theme_color(std::string_view key, std::string_view fallback)
{
    return QColor(to_qt(get_theme_color(key, fallback)));
}

std::string mix(const std::string& a, const std::string& b, double share)
{
    const auto from = to_rgb(a);
    const auto to = to_rgb(b);
    // An unreadable colour on either side leaves `a` as it is, even if it is empty;
    // `add_derived_colors` relies on that.
    if (!from || !to)
        return a;
    share = std::clamp(share, 0.0, 1.0);
    Rgb blended;
    for (size_t i = 0; i < blended.size(); ++i)
        blended[i] = static_cast<int>(std::nearbyint((*from)[i] * (1 - share) + (*to)[i] * share));
    return to_hex_color(blended);
}

std::string towards_white(const std::string& color, double share)
{
    return mix(color, "#FFFFFF", share);
}

std::string towards_black(const std::string& color, double share)
{
    return mix(color, "#000000", share);
}

bool is_dark(const std::string& color)
{
    // Weighs the raw components, from 0 to 255: #38A4B4 gives about 142 and counts as dark. An
    // unreadable colour counts as light.
    const auto rgb = to_rgb(color);
    return rgb && 0.2126 * (*rgb)[0] + 0.7152 * (*rgb)[1] + 0.0722 * (*rgb)[2] < 145;
}

double contrast(const std::string& a, const std::string& b)
{
    const auto first = to_rgb(a);
    const auto second = to_rgb(b);
    // The lowest possible ratio, so unreadable colours fail the checks. Black on white gives the
    // highest, 1.05 / 0.05 = 21.
    if (!first || !second)
        return 1;
    const auto [darker, lighter] = std::minmax({luminance(*first), luminance(*second)});
    return (lighter + 0.05) / (darker + 0.05);
}

std::string readable_on(const std::string& color, const std::string& background, bool dark_theme)
{
    return blend_until(color, dark_theme ? "#FFFFFF" : "#000000",
        [&](const std::string& candidate) { return contrast(candidate, background) >= READABLE; });
}

FilledColors filled(const std::string& color)
{
    // A light fill stays as it is and takes a dark label: #70BFCB reaches only about 2.1 against
    // white. Other fills are darkened until a white label reads well.
    if (contrast(color, "#FFFFFF") < 2.5)
        return {color, DARK_LABEL};
    return {blend_until(color, "#000000",
                [](const std::string& candidate) { return contrast(candidate, "#FFFFFF") >= READABLE; }),
        "#FFFFFF"};
}

}
