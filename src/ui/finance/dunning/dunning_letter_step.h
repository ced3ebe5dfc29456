#pragma once

#include "finance/dunning/dunning_context.h"

class QWidget;

namespace orvedo::ui {

class AppContext;

// In which an invoice's reminder is written.
std::string reminder_language(AppContext& app, const std::string& invoice_id);

// Produces a dunning letter and records it. The invoice is read anew: nobody is reminded of what he has paid.
// False when there is no letter; the user knows why.
bool send_dunning_letter(
    AppContext& app, std::string invoice_id, const finance::LetterTerms& terms, QWidget* parent);

}
