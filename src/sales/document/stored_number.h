#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"

#include <initializer_list>
#include <optional>

namespace orvedo::sales {

// A number as stored documents hold it, also as text: 12.5, "12,50", "1.234,50 €", "19 %". Nothing for any
// other value: whoever asks decides what that means, and nobody takes it for 0 by accident.
std::optional<Decimal> stored_number(const Json& value);

// The same for a value that a document may leave out: the fallback when it is missing, blank or a mere flag.
// Throws std::invalid_argument that names a value which is no number.
double number_or(const Json& value, double fallback = 0.0);
// The first of these members that has a value, else 0.
Decimal first_number(const Json& record, std::initializer_list<const char*> keys);

// A yes or no, also as a text: "ja", "yes", "true", "on" and "1" are the yes.
bool stored_flag(const Json& value);

}
