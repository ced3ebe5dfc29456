#pragma once

#include "finance/dunning/dunning_context.h"

#include <set>

// The dialog for one letter, as the user types it.
namespace orvedo::ui {

struct DunningForm {
    int stage = 1;
    std::string deadline; // 31.01.2026
    std::string fee;
    finance::InterestMode interest_mode = finance::InterestMode::off;
    std::string interest; // an amount or a rate, as the mode says
    std::string intro_text;
    std::string closing_text;
};

DunningForm form_for_stage(const finance::DunningSettings& settings, int stage, const std::string& language,
    Date today, const Decimal& paid = {});

struct DunningTerms {
    finance::LetterTerms terms;
    Decimal total;
    int interest_days = 0;
    std::set<std::string> wrong; // "deadline", "fee" and "interest" where they cannot be read
};
DunningTerms read_form(
    const DunningForm& form, const Decimal& open_amount, const std::string& due_date, Date today);

}
