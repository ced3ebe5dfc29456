#pragma once

// Called by nothing yet: new documents begin with `new_form` of `sales/form/form_presets.h`.

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

// A copy of the collected form in which every block is there and the document is a draft of today, where the
// form says nothing else.
Json apply_defaults(const Json& ui_data, const std::string& doc_type);

}
