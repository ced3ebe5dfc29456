#pragma once

#include "parties/customers.h"
#include "parties/vendors.h"

#include <optional>

namespace orvedo::parties {

// Whether it is still the contact who was opened. With another number and another name or address he was the
// pattern for the next one. Nothing where only the user knows: father and son, or two offices, may differ by
// their telephones alone.
std::optional<bool> is_same_contact(const Customer* before, const Customer& customer);
std::optional<bool> is_same_contact(const Vendor* before, const Vendor& vendor);

}
