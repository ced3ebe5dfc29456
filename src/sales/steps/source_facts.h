#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

// What a document has from the one that it was made from. German sentences, empty where all is well.
namespace orvedo::sales {

class SalesRepository;

// A draft may be older than the end of its offer or order.
std::string fault_of_source(const Json& source);

// A discount in euros goes along into each document that is made from the same one. Who has shared it out
// between them gives it once.
std::string discount_given_twice(const Json& source, const Json& document, const Json& other);

// What should be known before an order confirmation leaves the house.
std::vector<std::string> confirmation_facts(const SalesRepository& repository, const Json& confirmation);

}
