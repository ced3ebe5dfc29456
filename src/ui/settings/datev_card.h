#pragma once

namespace orvedo::ui {

class Card;
class SettingsFields;

// "DATEV Export": the numbers, accounts and rules of the booking batch, and a check of what is typed.
Card* make_datev_card(SettingsFields& fields);

}
