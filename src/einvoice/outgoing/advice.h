#pragma once

#include "einvoice/model/finding.h"

// Whoever reads that an invoice can't leave as an e-invoice learns what to enter and where, and before it is
// issued what could not be mended afterwards.
namespace orvedo::einvoice {

// Makes the errors of our own checks whole sentences that end with the place of the field, or with what to
// do where the field is locked.
void add_advice(Findings& findings, const Json& document);

// Whether it can still be entered once the invoice is issued.
bool can_be_added(const Finding& finding, const Json& document);

}
