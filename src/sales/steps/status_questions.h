#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::sales {

class SalesRepository;

// What a person should know before a document gets another status, in German sentences. `document` is what
// would be stored, still with its former status. Reads all invoices, so it belongs on a worker.
std::vector<std::string> facts_before_status(
    const SalesRepository& repository, const Json& document, const std::string& to);

// These facts, and whether the step can be undone, as one German question that wants a yes; empty when there
// is nothing to say. It names the document as a person would look at it once more.
std::string question_before_status(const SalesRepository& repository, std::vector<std::string> facts,
    const Json& document, const std::string& to);

}
