#pragma once

#include "sales/steps/issuing_facts.h"

// Facts about the offer or order that a document was made from.
namespace orvedo::sales {

// A draft may be older than the end of its offer or order.
std::string fault_of_source(const Json& source);

// A discount in euros goes along into each document that is made from the same one. Who has shared it out
// between them gives it once.
std::string discount_given_twice(const Json& source, const Json& document, const Json& other);

// Before an order confirmation leaves the house.
Facts confirmation_facts(const SalesRepository& repository, const Json& confirmation);

}
