#pragma once

#include "einvoice/model/finding.h"
#include "foundation/json.h"

#include <filesystem>
#include <string>
#include <vector>

namespace orvedo::einvoice {

struct XRechnungResult {
    bool success = false;
    std::string xml;
    std::filesystem::path xml_path;
    std::vector<std::string> errors; // German
    std::vector<std::string> warnings;
    Json metadata = Json::object();
};

// A stored document as XRechnung file in that folder, in one call, for programs without a window. The file is
// checked by the schema, not by the official rules. Never throws.
XRechnungResult generate_xrechnung_xml(
    const Json& snapshot, const std::filesystem::path& output_dir, const std::string& output_filename = {});

}
