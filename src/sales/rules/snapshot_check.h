#pragma once

// Called by nothing yet: the program asks `sales/rules/final_check.h`.

#include "foundation/json.h"

#include <set>
#include <string>
#include <vector>

namespace orvedo::sales {

// German findings about missing data and amounts that contradict each other; empty when all is well.
// `eas_codes` are the known schemes of electronic addresses; without them a scheme only has to be present.
// Throws std::invalid_argument when an amount is no number.
std::vector<std::string> validate_snapshot(const Json& snapshot, const std::set<std::string>& eas_codes = {});

}
