#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::pdf {

// A copy of the snapshot that is ready for the templates: the type stands where templates look for it, lines
// carry prices and units in words, the due date stands in every block, and the logo is a file of the logo
// folder or none. `mapped_context` comes from the context mapper, or is null.
Json build_render_snapshot(const Json& snapshot, const Json& mapped_context, const std::string& doc_type);

// The same with the context mapped here, and the payment code for invoices.
Json prepare_for_rendering(const Json& snapshot, const std::string& doc_type);

}
