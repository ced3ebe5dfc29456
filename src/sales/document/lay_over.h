#pragma once

#include "foundation/json.h"

namespace orvedo::sales {

// Joins what the user entered with what was computed from it: entered values stay, except amounts, rates,
// category codes and lists of allowances and charges, which are the computed ones.
Json lay_over(const Json& entered, const Json& computed);

}
