/*
 * Maps each tone to keys of the theme and fits the resulting text colours to the ground they stand
 * on.
 */
#include "ui/widgets/look/tone.h"

#include "ui/widgets/look/theme.h"
#include "ui/widgets/look/theme_color.h"

namespace orvedo::ui {

namespace {

struct ToneKeys {
    const char* name;
    const char* color;
    const char* ground; // of chips
};

// Indexed by the value of Tone, so the rows must keep the order of the enum: Tone::quiet is 1 and
// takes the second row. A new tone needs its row at the same place.
constexpr ToneKeys KEYS[] = {
    {"normal", "button", "toolbar_bg"},
    {"quiet", "text_muted", "border"},
    {"accent", "primary", "info_bg"},
    {"info", "info", "info_bg"},
    {"success", "success", "success_bg"},
    {"warning", "warning", "warning_bg"},
    {"danger", "error", "error_bg"},
};

const ToneKeys& keys(Tone tone)
{
    return KEYS[static_cast<size_t>(tone)];
}

}

const char* tone_name(Tone tone)
{
    return keys(tone).name;
}

std::string tone_color(const Theme& theme, Tone tone)
{
    return theme.color(keys(tone).color);
}

ChipColors chip_colors(const Theme& theme, Tone tone)
{
    const std::string ground = theme.color(keys(tone).ground);
    // The normal tone names the button colour, which is meant for faces, so its text takes the
    // theme's text colour.
    const std::string color = tone == Tone::normal ? theme.color("text") : tone_color(theme, tone);
    return {ground, readable_on(color, ground, theme.is_dark())};
}

std::string mark_color(const Theme& theme, Tone tone)
{
    if (tone == Tone::normal)
        return theme.color("text");
    // Rows are tinted: what reads on the darker ground reads on the card too.
    return readable_on(tone_color(theme, tone), theme.color("toolbar_bg"), theme.is_dark());
}

}
