#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::pdf {

// The XMP packet of a hybrid invoice: PDF/A-3 and what Factur-X and ZUGFeRD say about the embedded XML.
std::string hybrid_xmp_packet(const Json& profile_meta, const std::string& attachment_name);

}
