#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::pdf {

inline constexpr const char* MAPPING_FAILED = "mapping_failed";

// Turns a document snapshot into the flat record that templates and the drawing renderer read. Amounts come
// from the snapshot; only a line without a net amount gets one from quantity and price. A snapshot that
// cannot be mapped gives a context whose `doc_number` is "ERROR" and which sets MAPPING_FAILED. What was
// mapped last stands, without bank data, in the folder `debug` of the logs.
class PDFContextMapper {
public:
    Json snapshot_to_invoice_pdf_context(const Json& snapshot) const;
    // For offers and order confirmations, by the snapshot's `meta.doc_type`.
    Json snapshot_to_sales_pdf_context(const Json& snapshot) const;
};

// The context as a diagnostic file may show it: no account, no card, no image.
Json without_payment_data(const Json& context);

}
