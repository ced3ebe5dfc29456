#pragma once

#include "foundation/json.h"

namespace orvedo::test {

// A complete invoice of a printer's shop: four positions at 7 and 19 %, 4,782.14 euros in all.
Json sample_invoice();

// The same document as a dunning letter for 4,820.78 euros.
Json sample_dunning_context();

// An invoice of many positions, each 10.00 euros net.
Json long_invoice(int positions);

}
