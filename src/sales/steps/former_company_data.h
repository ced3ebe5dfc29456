#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

class SalesRepository;

// What is stored about the user's company and the invoice says otherwise, for him to read: it may have
// changed since the draft was saved, and money would go to the former account. Empty when both say the same.
std::string former_company_data(const SalesRepository& repository, const Json& invoice);

}
