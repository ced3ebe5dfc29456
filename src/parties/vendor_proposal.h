#pragma once

#include "parties/vendors.h"

// For a vendor who is entered from his first invoice.
namespace orvedo::parties {

// "IN-" with the beginning of the document's id, and "-2", "-3" … while the number is taken.
std::string free_vendor_number(const Vendors& vendors, const std::string& document_id);

// True when his number is known, or an active vendor has the same name.
bool vendor_exists(const Vendors& vendors, const Vendor& vendor);

}
