#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

class SalesRepository;

// What a person should know before a document gets another status, as one German question that wants a yes;
// empty when there is nothing to say. `document` is what would be stored, still with its former status.
std::string question_before_status(
    const SalesRepository& repository, const Json& document, const std::string& to);

}
