#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::sales {

class SalesRepository;

// What is stored about the customer and about the user's company, and the invoice says otherwise or lacks, in
// German sentences: it may have changed since the draft was saved, and money would go to the former account.
std::vector<std::string> facts_of_outdated_parties(const SalesRepository& repository, const Json& invoice);

}
