#pragma once

#include "einvoice/bundles/schema_tree.h"
#include "einvoice/model/einvoice.h"

namespace orvedo::einvoice {

// The invoice in UBL 2.1. Throws std::runtime_error when a file to embed cannot be read.
std::string write_ubl(const EInvoice& invoice, const SchemaOrder& order);

}
