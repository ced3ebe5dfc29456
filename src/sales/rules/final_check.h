#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::sales {

// What a document still lacks to become final, for the user to read: a final invoice can neither be changed
// nor deleted, so whatever its paper needs by law (§ 14 UStG) must be there before. Empty when all is well.
std::vector<std::string> missing_for_final(const Json& document);

// The positions, counted from 1, that charge no VAT without a word on why.
std::vector<size_t> positions_without_tax(const Json& document);

// Names the positions that charge VAT although the document says that the customer owes it; empty without
// any. Some invoices have both: it is for the user to judge.
std::string taxed_beside_reverse_charge(const Json& document);

// Says that no money reaches such an account; empty for a good one, and for none.
std::string fault_of_iban(const std::string& iban);
// The same for the one to which the customer has to transfer the money. There it may not be missing.
std::string fault_of_account(const Json& invoice);
// The same for the customer's, to which his money goes back or from which it is collected.
std::string fault_of_customer_account(const Json& invoice);

}
