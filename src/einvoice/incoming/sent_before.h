#pragma once

#include "database/store.h"
#include "parties/vendors.h"

#include <string>

namespace orvedo::einvoice {

// Who has sent a received document, as far as its invoice and its record say.
parties::Vendor sender_of(const Json& document);

// "Rechnung 17 von Holz GmbH vom 05.01.2026" when another document has that number of that vendor, as a rule
// because he has sent both XML and PDF. Else empty. Some vendors begin with 1 each year: the date tells.
std::string find_sent_before(const database::SQLiteStore& store, const std::string& document_id) noexcept;
// What the user reads before it.
inline constexpr const char* SENT_BEFORE = "Nummer schon vorhanden, bitte nicht doppelt zahlen:";

}
