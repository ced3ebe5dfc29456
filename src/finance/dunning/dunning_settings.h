#pragma once

#include "finance/dunning/dunning_rules.h"
#include "foundation/decimal.h"
#include "foundation/json.h"

namespace orvedo::finance {

enum class InterestMode { off, amount, annual_rate };

// What a letter of one stage says and asks for unless the user changes it.
struct StageDefaults {
    Decimal fee;
    int deadline_days = 7;
    std::string intro_text; // the user's own; empty: the letter's language gives one
    std::string closing_text;
};

// The user's dunning settings. Read them anew for every showing and every letter.
struct DunningSettings {
    std::array<StageDefaults, OWN_STAGES> stages;
    InterestMode interest_mode = InterestMode::off;
    Decimal interest_rate; // percent a year
    bool allow_interest_amount = true;

    const StageDefaults& of(int stage) const;
    DunningDays days() const;
};
DunningSettings read_dunning_settings();
// The same from the whole settings file.
DunningSettings read_dunning_settings(const Json& file);

// The text with which a letter of that stage begins or ends when the user has none of his own. `paid` is what
// has come so far.
std::string default_dunning_intro(int stage, const std::string& language, const Decimal& paid = {});
// True for any of those with which a letter of that stage may begin.
bool is_default_dunning_intro(int stage, const std::string& text);
std::string default_dunning_closing(const std::string& language);

// What gives way to a value in these texts: "{deadline}" or "{{deadline}}".
inline constexpr std::array DUNNING_PLACEHOLDERS
    = {"invoice_number", "deadline", "open_amount", "total_due", "payment_reference"};
using PlaceholderValues = std::array<std::string, DUNNING_PLACEHOLDERS.size()>;
std::string fill_dunning_text(std::string text, const PlaceholderValues& values);
// The first thing in braces that has no value, such as "{Frist}": the customer would read it.
std::string unknown_dunning_placeholder(const std::string& text);

}
