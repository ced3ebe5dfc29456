#pragma once

namespace orvedo::ui {

class Card;
class SettingsFields;

// The first two cards of "Allgemein".
Card* make_general_card(SettingsFields& fields);
Card* make_dunning_card(SettingsFields& fields);

}
