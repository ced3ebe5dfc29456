#pragma once

#include "einvoice/bundles/schema_tree.h"
#include "einvoice/model/terms.h"

namespace orvedo::einvoice {

// The invoice as Cross Industry Invoice with the terms that the profile carries; XRechnung carries those of
// EN 16931. Throws std::runtime_error when a file to embed cannot be read.
std::string write_cii(const EInvoice& invoice, const SchemaOrder& order, Profile profile = Profile::en16931);

}
