#pragma once

#include "foundation/json.h"

namespace orvedo::ui {

class AppContext;

// Where the settings file keeps what was changed in the theme "Custom".
inline constexpr const char* CUSTOM_THEME_SETTING = "pdf.custom_theme";

// How letters look today, under the names of a document's `settings`. The language is the document's own.
Json letter_look(AppContext& app);

// A draft follows the look of the day, its company's logo included, up to the day on which it is issued. What
// has left the house is printed as it was.
void take_present_look(Json& document, AppContext& app);

}
