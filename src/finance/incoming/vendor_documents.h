#pragma once

#include "database/store.h"

#include <map>
#include <string>

namespace orvedo::finance {

// The received documents of a vendor.
struct VendorDocuments {
    int total = 0;
    int unlinked = 0; // not covered by payments
};

// By vendor number.
std::map<std::string, VendorDocuments> read_vendor_documents(const database::SQLiteStore& store);

}
