#pragma once

#include "foundation/json.h"

#include <optional>
#include <string>
#include <vector>

// The border where a stored document enters the program: behind it numbers are numbers and keys are today's.
namespace orvedo::sales {

// A document as this version would have stored it. A value that is no number stays as it was:
// `unreadable_numbers` names it.
Json normalized(Json document);

// The same for a stored text; nothing when it holds no document.
std::optional<Json> parse_document(const std::string& text);

// "Position 2, Einzelpreis: „nach Aufwand“ ist keine Zahl." for each such value, for the user to read. A
// document that has one cannot be added up, printed or made final.
std::vector<std::string> unreadable_numbers(const Json& document);

}
