#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::sales {

// What a document still lacks to become final, for the user to read: a final invoice can neither be changed
// nor deleted, so whatever its paper needs by law (§ 14 UStG) must be there before. Empty when all is well.
std::vector<std::string> missing_for_final(const Json& document);

}
