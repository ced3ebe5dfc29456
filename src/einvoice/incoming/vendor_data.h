#pragma once

#include "einvoice/incoming/reader.h"
#include "parties/vendors.h"

namespace orvedo::einvoice {

// The other side as a new vendor, without a number. His name is the legal one, his id the VAT id alone, and
// his account none when somebody else is paid, such as a factoring bank.
parties::Vendor vendor_of(const ReceivedInvoice& received);

}
