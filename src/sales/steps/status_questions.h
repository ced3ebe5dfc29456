#pragma once

#include "sales/facts/issuing_facts.h"

namespace orvedo::sales {

// Before a document gets another status. `document` is what would be stored, still with its former one. Reads
// all invoices, so it belongs on a worker.
Facts facts_before_status(const SalesRepository& repository, const Json& document, const std::string& to);

// These facts, and whether the step can be undone, as one German question that wants a yes; empty when there
// is nothing to say. It names the document as a person would look at it once more.
std::string question_before_status(
    const SalesRepository& repository, Facts facts, const Json& document, const std::string& to);

}
