#pragma once

#include "foundation/json.h"

namespace orvedo::ui {

class AppContext;

// What a new document takes from the user's settings: language, look and folders of its PDF, DATEV accounts.
Json document_settings(AppContext& app);

// Whether new documents start with default texts, and with today's dates; the payment term then gives the due
// date.
struct DefaultChoices {
    bool intro = false;
    bool payment = false;
    int due_days = 14;

    bool any() const { return intro || payment; }
};
DefaultChoices default_choices(AppContext& app);

}
