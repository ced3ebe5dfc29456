#pragma once

#include "foundation/json.h"
#include "foundation/time.h"

#include <optional>

// A follow-up document from the one before it. The source stays as it is; the new document is a draft of
// today without a number.
namespace orvedo::sales {

Json transform_offer_to_oc(const Json& offer_snapshot);
Json transform_oc_to_invoice(const Json& oc_snapshot);

// The next document of the same job, still without due date and terms of payment.
Json next_of_job(const Json& source, const char* doc_type);

// Dates the payment by the document's own terms, else two weeks later, and answers the days. Nothing happens
// where the terms say something else than a number of days.
std::optional<int> set_due_by_terms(Json& invoice, Date issued);

}
