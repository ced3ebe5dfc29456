#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::sales {

class SalesRepository;

// What a person should know before a document gets another status: German questions, each of which wants a
// yes. `document` is what would be stored, still with its former status.
std::vector<std::string> questions_before_status(
    const SalesRepository& repository, const Json& document, const std::string& to);

}
