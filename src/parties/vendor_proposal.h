#pragma once

#include "parties/vendors.h"

// For a vendor who is entered from his first invoice.
namespace orvedo::parties {

// "IN-" with the beginning of the document's id, and "-2", "-3" … while the number is taken.
std::string free_vendor_number(const Vendors& vendors, const std::string& document_id);

// The number of the stored vendor who has his number, or else of an active one with his VAT id, or his name
// where one of them has no such id; empty for none.
std::string find_vendor(const Vendors& vendors, const Vendor& vendor);
bool vendor_exists(const Vendors& vendors, const Vendor& vendor);

}
