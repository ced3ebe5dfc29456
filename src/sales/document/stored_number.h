#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"

#include <optional>

namespace orvedo::sales {

// A number as stored documents hold it, also as text: 12.5, "12,50", "1.234,50 €", "19 %". Nothing for any
// other value: whoever asks decides what that means, and nobody takes it for 0 by accident.
std::optional<Decimal> stored_number(const Json& value);

// A yes or no, also as a text: "ja", "yes", "true", "on" and "1" are the yes.
bool stored_flag(const Json& value);

}
