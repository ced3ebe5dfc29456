#pragma once

#include "einvoice/bundles/bundle_files.h"
#include "foundation/json.h"

#include <filesystem>
#include <optional>

// The official style sheets that turn an invoice into a page to read.
namespace orvedo::einvoice {

enum class StyleSheet {
    ubl_invoice, // these three write the invoice in one common form
    ubl_credit_note,
    cii_invoice,
    html, // these two show that form
    pdf,
};

inline constexpr const char* VISUALISATION_ENTRYPOINTS = "visualization_entrypoints.json";

// Describes the bundle's style sheets. Throws std::runtime_error when one of the five is missing.
Json describe_style_sheets(const BundleFiles& bundle);

// A style sheet as the artefacts describe it; nothing when it is not there.
std::optional<std::filesystem::path> find_style_sheet(
    const std::filesystem::path& artefacts, StyleSheet which);

}
