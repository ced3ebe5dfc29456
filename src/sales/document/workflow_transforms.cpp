/*
 * Turns an offer into an order confirmation and that into an invoice. Both start with
 * draft_of_today, which copies the source, resets type, status and dates and makes sure that
 * `meta`, `doc` and `dates` are records; the steps after it rely on that.
 */
#include "sales/document/workflow_transforms.h"

#include "foundation/json_access.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"

namespace orvedo::sales {

namespace {

// The text below names the same 14 days, so the two have to be changed together.
constexpr int PAYMENT_DAYS = 14;
constexpr const char* PAYMENT_TERMS = "Zahlbar innerhalb von 14 Tagen ohne Abzug.";

Json draft_of_today(const Json& source, const char* doc_type)
{
    const auto date = to_iso(today());
    auto snapshot = source;
    auto& meta = ensure_object(snapshot, "meta");
    meta["doc_type"] = doc_type;
    meta["status"] = DocumentStatus::DRAFT;
    meta["created_at"] = date;
    auto& doc = ensure_object(snapshot, "doc");
    doc["document_id"] = "";
    doc["status"] = DocumentStatus::DRAFT;
    doc["document_date"] = date;
    doc["issue_date"] = date;
    ensure_object(snapshot, "dates")["issue"] = date;
    return snapshot;
}

void set_if_unset(Json& record, const char* key, const std::string& value)
{
    if (is_unset(get(record, key)))
        record[key] = value;
}

}

Json transform_offer_to_oc(const Json& offer_snapshot)
{
    auto snapshot = draft_of_today(offer_snapshot, DocumentType::OC);
    // Erasing a key that is not there does nothing, so an offer without this date is fine.
    snapshot["dates"].erase("valid_until");
    set_if_missing(ensure_object(snapshot, "reference"), "order_reference", "");
    ensure_object(snapshot, "oc")["date"] = text_at(snapshot, "doc.document_date");
    return snapshot;
}

Json transform_oc_to_invoice(const Json& oc_snapshot)
{
    auto snapshot = draft_of_today(oc_snapshot, DocumentType::INVOICE);
    // A due date taken over from the source wins. Otherwise an invoice of 20 March is due on 3
    // April, and `invoice.due_date` takes the same day unless it has one.
    set_if_unset(snapshot["dates"], "due", to_iso(add_days(today(), PAYMENT_DAYS)));
    const auto due_date = text_at(snapshot, "dates.due");
    auto& invoice = ensure_object(snapshot, "invoice");
    invoice["date"] = text_at(snapshot, "doc.document_date");
    // The form of the invoice shows this date and the text of the terms.
    set_if_unset(invoice, "due_date", due_date);
    auto& payment = ensure_object(snapshot, "payment");
    set_if_unset(payment, "terms", PAYMENT_TERMS);
    set_if_unset(payment, "terms_text", text_at(payment, "terms"));
    return snapshot;
}

}
