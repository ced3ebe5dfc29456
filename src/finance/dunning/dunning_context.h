#pragma once

#include "finance/dunning/dunning_settings.h"
#include "foundation/json.h"

namespace orvedo::database {
class SQLiteStore;
}

namespace orvedo::finance {

// What the user decides about one letter.
struct LetterTerms {
    int stage = 1;
    Date deadline;
    Decimal fee;
    InterestMode interest_mode = InterestMode::off;
    Decimal interest_rate; // percent a year
    Decimal interest; // the amount, whatever the mode
    std::optional<std::string> intro_text; // unset: the stage's own
    std::string closing_text; // empty: that of the invoice
};

// Interest for that many days, in cents.
Decimal default_interest(const Decimal& open_amount, const Decimal& rate, int days);

struct DunnedInvoice {
    std::string id; // as the list of open items has it
    std::string number;
    Decimal open_amount;
    std::string letter_number;
    Decimal paid; // so far
    Decimal bank_fees; // of returned payments, within the open amount
    Decimal claim; // of the invoice itself, before credit notes and corrections
};

// The user's company may have another account since: the money is wanted there, unless the invoice named an
// account of its own or is another taxpayer's.
void take_present_account(Json& invoice, const database::SQLiteStore& store);

// The invoice's snapshot turned into the letter's context. `language` is "de" or "en".
Json build_dunning_context(const Json& snapshot, const DunnedInvoice& invoice, const LetterTerms& terms,
    const std::string& language, Date today = orvedo::today());

}
