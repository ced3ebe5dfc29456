#pragma once

#include "einvoice/incoming/check.h"

#include <chrono>

namespace orvedo::einvoice {

// What becomes of a received PDF, in the log of engine runs: names and codes, never what an invoice says.
class PdfStep {
public:
    enum class Kind { extract, validate };

    PdfStep(Kind kind, const std::filesystem::path& file);
    // A step that was not ended has failed.
    ~PdfStep();
    PdfStep(const PdfStep&) = delete;
    PdfStep& operator=(const PdfStep&) = delete;

    struct Extraction {
        std::string document_id; // empty for a file that is not kept
        std::string attachment; // empty: there is no invoice in the PDF
        std::string guideline_id;
        std::string error_code;
    };
    void end(const Extraction& extraction);
    void end(const FileCheck& check);

private:
    void end(bool ok, Json facts);

    Kind kind_;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    bool has_ended_ = false;
};

struct KeptFile {
    std::filesystem::path path;
    std::string sha256;
};
// Both files of a hybrid invoice are in the archive.
void record_kept_pdf(const std::string& document_id, const KeptFile& pdf, const KeptFile& xml);

}
