#pragma once

#include "sales/facts/issuing_facts.h"
#include "sales/facts/same_job.h"

// Facts about the offer or order that a document was made from.
namespace orvedo::sales {

// A draft may be older than the end of its offer or order.
std::string fault_of_source(const Json& source);

// Whoever bills or confirms in parts starts each time with a copy of the whole source. What he forgets to
// delete there stands in two documents: positions, or a discount or surcharge in euros. Of the latter nothing
// is said to whoever has done it before.
Facts positions_asked_twice(const Json& source, const Json& document, const Documents& others);
Facts adjusted_twice(const Json& source, const Json& document, const Documents& others);

// Before an order confirmation leaves the house.
Facts confirmation_facts(const SalesRepository& repository, const Json& confirmation);

}
