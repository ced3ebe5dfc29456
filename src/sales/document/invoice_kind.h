#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

// Which kind of invoice a document is and what its letter is called.
struct InvoiceKind {
    std::string variant; // "STANDARD", "DOWN_PAYMENT", …
    std::string title; // German, or the document's own
    std::string type_code; // UNTDID 1001
    bool is_credit_note = false;
    bool has_own_title = false; // the user has written the title
};

InvoiceKind resolve_invoice_kind(const Json& document);

}
