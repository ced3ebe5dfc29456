#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::sales {

class SalesRepository;
struct InvoiceAmongOthers;

using Facts = std::vector<std::string>; // German sentences

// What would cost money once the invoice has left the house. Reads all invoices, so it belongs on a worker.
Facts facts_before_issuing(const SalesRepository& repository, const Json& invoice);

// Its parts, each in a file of its own. A sentence is empty where all is well.
Facts claim_facts(const InvoiceAmongOthers& all);
Facts company_facts(const InvoiceAmongOthers& all);
Facts order_facts(const InvoiceAmongOthers& all);
Facts former_job_facts(const InvoiceAmongOthers& all);
Facts down_payment_facts(const InvoiceAmongOthers& all);
Facts deducted_tax_facts(const InvoiceAmongOthers& all);
Facts tax_facts(const InvoiceAmongOthers& all);
Facts term_facts(const InvoiceAmongOthers& all);

}
