#pragma once

#include <string>

namespace orvedo::ui {

struct Theme;

// What a colour says. Buttons, chips and marks share it.
enum class Tone { normal, quiet, accent, info, success, warning, danger };
inline constexpr Tone ALL_TONES[]
    = {Tone::normal, Tone::quiet, Tone::accent, Tone::info, Tone::success, Tone::warning, Tone::danger};

const char* tone_name(Tone tone);
// The theme's colour of that tone, as it stands in the theme.
std::string tone_color(const Theme& theme, Tone tone);

// A chip is a soft ground with text that reads on it.
struct ChipColors {
    std::string face;
    std::string label;
};
ChipColors chip_colors(const Theme& theme, Tone tone);
// Text of that tone on a row or card.
std::string mark_color(const Theme& theme, Tone tone);

}
