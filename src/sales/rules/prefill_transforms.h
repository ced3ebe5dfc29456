#pragma once

// Called by nothing yet: the program takes `sales/rules/workflow_transforms.h`.

#include "foundation/json.h"

// A follow-up document that names its source under `reference` and is to be completed in the editor: payment
// terms and due date stay open. The source stays as it is.
namespace orvedo::sales {

Json transform_offer_to_oc_prefill(const Json& offer_snapshot);
Json transform_oc_to_invoice_prefill(const Json& oc_snapshot);

}
