#pragma once

#include "database/store.h"

#include <string>

namespace orvedo::finance {

// The vendor who was made from a received document is entered there; a name that the document has stays.
// False when there is no such document.
bool enter_new_vendor(const database::SQLiteStore& store, const std::string& document_id,
    const std::string& vendor_number, const std::string& vendor_name);

}
