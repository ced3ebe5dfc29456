#pragma once

// Called by nothing yet: the program hands over what `exports/runs/booked_invoices.h` reads.

#include "exports/datev/booking_rows.h"
#include "foundation/period.h"
#include "sales/legacy/legacy_invoices.h"

#include <string>
#include <vector>

// Invoices of the first program generation, which have a table of their own. Today's databases hold none.
namespace orvedo::exports {

// The numbers of those that lie in the period, newest first.
std::vector<std::string> list_older_invoices(
    const sales::legacy::LegacyInvoices& invoices, const Period& period);

// What the booking batch needs of one of them. What blocks it stands in its amounts.
DatevInvoiceData read_older_invoice(const sales::legacy::LegacyInvoices& invoices, const std::string& number);

}
