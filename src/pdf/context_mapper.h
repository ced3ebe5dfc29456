#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::pdf {

// Turns a document snapshot into the flat record that templates and the drawing renderer read. Amounts come
// from the snapshot; only a line without a net amount gets one from quantity and price. A snapshot that
// cannot be mapped gives a context whose `doc_number` is "ERROR".
class PDFContextMapper {
public:
    Json snapshot_to_invoice_pdf_context(const Json& snapshot) const;
    // For offers and order confirmations, by the snapshot's `meta.doc_type`.
    Json snapshot_to_sales_pdf_context(const Json& snapshot) const;
};

// The company logo as a file URI; empty when no candidate lies in an `assets/logos/` folder.
std::string resolve_logo_uri(const Json& snapshot);

// What a customer reads for a unit: "Std." for HUR. `unit` is a word or a code.
std::string unit_label(const std::string& unit, const std::string& unit_code);

}
