#pragma once

#include "foundation/json.h"

namespace orvedo::sales {

inline constexpr const char* INTERNAL_NOTE = "invoice.note";

// Takes out of a copy what never leaves the house, before others get it on paper or in a package: the user's
// own note, and what older versions stored of a card's number.
void keep_for_the_house(Json& document);

}
