#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::sales {

class SalesRepository;

// What would cost money once the invoice has left the house, in German sentences. Reads all invoices, so it
// belongs on a worker.
std::vector<std::string> facts_before_issuing(const SalesRepository& repository, const Json& invoice);
}
