#pragma once

#include "exports/datev/booking_rows.h"
#include "exports/runs/booked_invoices.h"
#include "exports/runs/stored_files.h"

#include <string>
#include <vector>

namespace orvedo::exports {

inline constexpr const char* XRECHNUNG_PRESENT = "XRECHNUNG_PRESENT";
inline constexpr const char* XRECHNUNG_MISSING = "XRECHNUNG_MISSING";

// What the booking batch needs of a stored invoice. What blocks it stands in its amounts.
DatevInvoiceData read_datev_invoice(
    const std::string& id, const Json& snapshot, BookedInvoice booked, const StoredFiles& files);

// What the tax adviser should look at.
std::vector<DatevIssue> remarks_on(const DatevInvoiceData& invoice);

}
