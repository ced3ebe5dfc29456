#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

class SalesRepository;

// What has changed in the user's company since the draft was saved, for him to read; empty when the invoice
// says the same. Money would go to the former account.
std::string former_company_data(const SalesRepository& repository, const Json& invoice);

}
