#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

struct InvoiceEvent {
    std::string action;
    Json details;
};

// What happened to an invoice between its stored and its new version, as the audit trail names it. The
// previous version is null for a new invoice.
InvoiceEvent classify_invoice_event(const Json& previous_snapshot, const Json& current_snapshot);

}
