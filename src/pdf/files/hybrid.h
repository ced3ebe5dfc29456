#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <functional>
#include <stdexcept>
#include <string>

namespace orvedo::pdf {

// An invoice's XML and the PDF/A-3 file that is to carry it.
struct HybridPdfJob {
    std::filesystem::path base_pdf; // stays as it is
    std::filesystem::path attachment_xml;
    std::filesystem::path output_pdf;
    std::string attachment_name = "factur-x.xml";
    std::string mime_type = "application/xml";
    std::string af_relationship = "Alternative";
    std::string description = "ZUGFeRD invoice XML";
    Json profile_meta = Json::object(); // `profile`, `document_type` and others, for the metadata
    std::function<bool()> cancelled;
};

struct HybridPdfEmbedResult {
    bool ok = true;
    std::filesystem::path output_pdf_path;
    std::string attachment_name;
    std::string mime_type;
    std::string af_relationship;
    std::string backend;
    std::string backend_version;
    double duration_sec = 0.0;
};

// The message is a short code such as "base_pdf_missing", or the cause.
struct PdfPostprocessorError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Makes a hybrid invoice: a copy of the base with the XML as associated file and the metadata that ZUGFeRD
// and Factur-X ask for. Other attachments of the base stay. Throws PdfPostprocessorError, or
// std::system_error when the output cannot be written; an earlier one is then untouched.
HybridPdfEmbedResult embed_attachment(const HybridPdfJob& job);

}
