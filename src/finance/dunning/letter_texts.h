#pragma once

#include "foundation/json.h"

#include <string>
#include <string_view>

namespace orvedo::finance {

struct DunningTexts {
    std::string intro;
    std::string closing;
};

// What the reminder of that stage says around its table: the texts that the user has given in the settings,
// also an empty one, else those of the program in the letter's language.
DunningTexts dunning_texts(const Json& settings, int stage, std::string_view language);

}
