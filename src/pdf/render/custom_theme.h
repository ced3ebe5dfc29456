#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::pdf {

// Style rules for what a user has changed in the theme "Custom": colours as "#1A2B3C", sizes and spacings in
// points, page margins in millimetres. The address field and the footer stay where envelopes and standards
// want them. A value that makes no sense is left out.
std::string custom_theme_css(const Json& values);

}
