/*
 * Makes the next document of a job from the one before it. Both transforms go through next_of_job,
 * which copies the source, turns the copy into a draft of today and empties its number; after that
 * each adds what its own kind of document needs. The source is only read.
 */
#include "sales/rules/workflow_transforms.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/rules/draft.h"
#include "sales/rules/payment_term.h"

namespace orvedo::sales {

namespace {

void set_if_unset(Json& record, const char* key, const std::string& value)
{
    if (is_unset(get(record, key)))
        record[key] = value;
}

}

Json next_of_job(const Json& source, const char* doc_type)
{
    const auto date = to_iso(today());
    const auto thread = first_text(source, {"doc.thread_id", "thread_id"});
    auto snapshot = source;
    begin_draft(snapshot, doc_type);
    snapshot["lines"] = list_at(source, "lines"); // with their periods, which were agreed
    snapshot["meta"]["created_at"] = date;
    auto& doc = snapshot["doc"];
    doc["document_id"] = "";
    doc["document_date"] = doc["issue_date"] = date;
    if (!thread.empty())
        doc["thread_id"] = thread;
    // Replaces the whole object, so that no other date of the source, such as its due date, stays
    // behind in it.
    snapshot["dates"] = {{"issue", date}};
    ensure_object(snapshot, type_block_key(doc_type))["date"] = date;
    return snapshot;
}

Json transform_offer_to_oc(const Json& offer_snapshot)
{
    auto snapshot = next_of_job(offer_snapshot, DocumentType::OC);
    set_if_missing(ensure_object(snapshot, "reference"), "order_reference", "");
    // Who accepts late can't be promised a day that has passed.
    const auto promised = text_at(offer_snapshot, "delivery.date");
    // A date that cannot be read counts as today and is therefore kept as it was written. On 10
    // March, a promise for 9 March is not carried over, one for 10 March is.
    if (!promised.empty() && parse_date(promised).value_or(today()) >= today())
        snapshot["delivery"]["date"] = promised;
    return snapshot;
}

Json transform_oc_to_invoice(const Json& oc_snapshot, int usual_days)
{
    auto snapshot = next_of_job(oc_snapshot, DocumentType::INVOICE);
    // Money received on the order; an offer's instalments were a plan.
    snapshot["prepayments"] = list_at(oc_snapshot, "prepayments");
    const auto agreed = trimmed_at(snapshot, "terms.payment.days");
    const auto terms = first_text(snapshot, {"payment.terms_text", "payment.terms"});
    // A number of days in the text of the terms goes before the user's usual days.
    const auto days = days_to_pay(agreed, net_days(terms).value_or(usual_days));
    if (days)
        for (const auto* path :
            {"dates.due", "invoice.due_date", "payment.due_date", "doc.due_date", "due_date"})
            set_path(snapshot, path, to_iso(add_days(today(), *days)));
    auto& payment = ensure_object(snapshot, "payment");
    set_if_unset(payment, "terms", days ? net_terms(*days) : agreed);
    // Has to follow the line above, because it copies the terms that may just have been filled in.
    set_if_unset(payment, "terms_text", text_at(payment, "terms"));
    return snapshot;
}

}
