#pragma once

#include "exports/datev/preflight.h"

namespace orvedo::ui {

class Card;
class SettingsFields;

// "DATEV Export": the numbers, accounts and rules of the booking batch, and a check of what is typed.
Card* make_datev_card(SettingsFields& fields);

// The messages of the check, one line each, for people who have to mend the settings.
std::string format_datev_preflight_issues(
    const std::vector<exports::DatevIssue>& blockers, const std::vector<exports::DatevIssue>& warnings);

}
