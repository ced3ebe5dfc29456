#pragma once

// Called by nothing yet: the program takes `einvoice/outgoing/output_run.h`.

#include "einvoice/bundles/syntax.h"
#include "einvoice/model/finding.h"
#include "foundation/json.h"

#include <filesystem>
#include <string>
#include <vector>

// An XRechnung in one call, for programs without a window. The file is checked by our own rules and the
// schema. Nothing here throws.
namespace orvedo::einvoice {

struct XRechnungResult {
    bool success = false;
    std::string xml;
    std::filesystem::path xml_path;
    Json cdm_data; // the record that the XML was written from; null when it did not come to that
    std::vector<std::string> errors; // German
    std::vector<std::string> warnings;
    Json metadata = Json::object();

    // Without the XML and the record themselves.
    Json to_dict() const;
};

// Of a stored document, into that folder. To `validate` is to ask the official validator, too, which takes
// seconds; what it says is a warning, since the file is written by then.
XRechnungResult generate_xrechnung_xml(const Json& snapshot, const std::filesystem::path& output_dir,
    const std::string& output_filename = {}, bool validate = true);
// Of a file in the format of the e-invoice record. Without a target the XML is only returned.
XRechnungResult generate_xrechnung_xml_from_record(const std::filesystem::path& record_json,
    const std::filesystem::path& target = {}, Syntax syntax = Syntax::UBL);

}
