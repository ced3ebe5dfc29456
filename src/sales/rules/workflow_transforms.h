#pragma once

#include "foundation/json.h"

// A follow-up document from the one before it. The source stays as it is; the new document is a draft of
// today without a number.
namespace orvedo::sales {

Json transform_offer_to_oc(const Json& offer_snapshot);
// Due by the user's own term unless another one was agreed. Without a day where that says no number of days.
Json transform_oc_to_invoice(const Json& oc_snapshot, int usual_days);

// The next document of the same job, still without due date and terms of payment.
Json next_of_job(const Json& source, const char* doc_type);

}
