#pragma once

#include "ui/widgets/look/tone.h"

#include "ui/widgets/look/theme.h"

#include <QPalette>
#include <QString>
#include <functional>

class QWidget;

namespace orvedo::ui {

// Puts the theme on the whole program: fonts, palette and one style sheet for every widget, also those made
// later. Without an id, the current theme.
Theme apply_theme(std::string_view theme_id);
Theme apply_theme();
// The theme file read again; a theme chosen in the settings comes with the next start.
Theme reload_theme();

// Runs `build` while the program has no style sheet. Qt matches the sheet anew for all that stands below a
// widget each time that one gets a parent: a window full of forms is built in a fifth of the time without it.
void build_unstyled(const std::function<void()>& build);

// The theme that is on the screen.
const Theme& applied_theme();

QString style_sheet(const Theme& theme);
QPalette palette(const Theme& theme);

// Text that says by its colour how things stand; a quiet one looks like any other.
void color_text(QWidget* label, Tone tone);

}
