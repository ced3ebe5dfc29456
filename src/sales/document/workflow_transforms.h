#pragma once

#include "foundation/json.h"

// A follow-up document from the one before it. The source stays as it is; the new document is a draft of
// today and still carries the source's number: the caller renumbers it.
namespace orvedo::sales {

Json transform_offer_to_oc(const Json& offer_snapshot);
Json transform_oc_to_invoice(const Json& oc_snapshot);

}
