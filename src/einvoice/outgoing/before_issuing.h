#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {
class SalesRepository;
}

namespace orvedo::einvoice {

// What would keep an invoice, or what is attached to it, from ever becoming an e-invoice once it is issued,
// in German; empty when there is nothing, or when the customer gets no e-invoices as far as the program can
// tell. May read the other invoices, so it belongs on a worker.
std::string einvoice_fact_before_issuing(const sales::SalesRepository& repository, const Json& invoice);

}
