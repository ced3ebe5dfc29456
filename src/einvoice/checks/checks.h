#pragma once

#include "einvoice/model/finding.h"

namespace orvedo::einvoice {

struct EInvoice;

// Who receives the invoice: an authority is addressed by its Leitweg-ID.
enum class Recipient { business, authority };

// What the official rules would refuse, as errors, and what looks like a mistake, as warnings, in the order
// of the form. A field that has an error is not warned about as well.
Findings check_invoice(const EInvoice& invoice, Recipient recipient = Recipient::business);

}
