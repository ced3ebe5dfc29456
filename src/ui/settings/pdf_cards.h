#pragma once

namespace orvedo::ui {

class AppContext;
class Card;
class SettingsFields;

// "PDF & Design". How PDFs look holds for the next export at once, stored or not.
Card* make_pdf_card(SettingsFields& fields, AppContext& app);
// The theme of the program is stored as soon as it is chosen, and holds from the next start.
Card* make_theme_card();

// The choices that are not stored yet, for whoever prints.
void publish_pdf_choices(SettingsFields& fields, AppContext& app);

}
