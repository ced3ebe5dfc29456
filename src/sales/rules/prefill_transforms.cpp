/*
 * Derives a prefilled order confirmation from an offer, and an invoice from an order confirmation.
 * first_revision builds the common base with next_of_job, and each transform then adds the ids of
 * its sources under "reference".
 */
#include "sales/rules/prefill_transforms.h"

#include "foundation/json_access.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/rules/workflow_transforms.h"

namespace orvedo::sales {

namespace {

Json first_revision(const Json& source, const char* doc_type)
{
    auto snapshot = next_of_job(source, doc_type);
    snapshot["doc_type"] = doc_type;
    // Set after next_of_job, so that whatever it returns, the new document has no id yet and
    // starts at revision 1.
    snapshot["doc_id"] = "";
    snapshot["rev"] = 1;
    snapshot["created_at"] = snapshot["updated_at"] = local_now_iso();
    if (const auto& thread = get(source, "thread_id"); !is_unset(thread))
        snapshot["thread_id"] = thread;
    return snapshot;
}

}

Json transform_offer_to_oc_prefill(const Json& offer_snapshot)
{
    auto snapshot = first_revision(offer_snapshot, DocumentType::OC);
    auto& reference = ensure_object(snapshot, "reference");
    reference["source_offer_id"] = text_at(offer_snapshot, "doc_id");
    reference["source_offer_rev"] = as_int(get(offer_snapshot, "rev"), 1);
    return snapshot;
}

Json transform_oc_to_invoice_prefill(const Json& oc_snapshot)
{
    auto snapshot = first_revision(oc_snapshot, DocumentType::INVOICE);
    auto& reference = ensure_object(snapshot, "reference");
    reference["source_oc_id"] = text_at(oc_snapshot, "doc_id");
    // Passes the offer on from the order confirmation, so that the invoice names both; without one
    // the key is not written here.
    if (const auto offer_id = text_at(oc_snapshot, "reference.source_offer_id"); !offer_id.empty())
        reference["source_offer_id"] = offer_id;
    return snapshot;
}

}
