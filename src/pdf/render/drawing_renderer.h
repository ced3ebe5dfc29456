#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <string>

namespace orvedo::pdf {

struct DrawingLook {
    std::string language = "de";
    std::string theme = "Corporate";
    std::string accent; // "#RRGGBB", for the theme "Custom"
};

// Draws simple letters without templates, for computers on which no HTML can be printed. The usual letters
// are written by `pdf/letter`: what a letter must say belongs into both. `data` is a context of the context
// mapper or an older flat record. Each answers false after a failure, which is logged; the output file is
// then untouched.
class SalesPDF {
public:
    // `company` serves as seller where the data names none.
    explicit SalesPDF(Json company = Json::object()) : company_(std::move(company)) { }

    // A stored document with the look that it names itself. Without a type its own counts.
    bool generate_pdf_from_snapshot(
        const Json& snapshot, const std::filesystem::path& output, const std::string& doc_type = {}) const;

    // Called by nothing yet: the program calls `generate_pdf_from_snapshot`.
    bool generate_offer_pdf(
        const Json& data, const std::filesystem::path& output, const DrawingLook& look = {}) const;
    bool generate_oc_pdf(
        const Json& data, const std::filesystem::path& output, const DrawingLook& look = {}) const;
    bool create_invoice_pdf(
        const Json& data, const std::filesystem::path& output, const DrawingLook& look = {}) const;

private:
    Json company_;
};

}
