#pragma once

#include "einvoice/model/einvoice.h"
#include "parties/vendors.h"

namespace orvedo::einvoice {

// The seller as a new vendor, without a number. His name is the legal one, his id the VAT id alone.
parties::Vendor vendor_of(const EInvoice& invoice);

}
