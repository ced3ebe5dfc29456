#pragma once

// Called by nothing yet: the program checks a record by `einvoice/checks/checks.h`.

#include "foundation/json.h"

#include <string>
#include <utility>
#include <vector>

namespace orvedo::einvoice {

// Whether a record's JSON keeps to a JSON Schema, with a line for each fault: "lines/0/Itemname: …". Names
// of formats and references to other files demand nothing. Relaxed, a position may have no unit yet.
std::pair<bool, std::vector<std::string>> validate_cdm_against_schema(
    const Json& cdm, const Json& schema, bool relax_known_type_issues = true);

}
