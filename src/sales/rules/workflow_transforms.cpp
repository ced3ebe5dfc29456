#include "sales/rules/workflow_transforms.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/rules/draft.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

constexpr int PAYMENT_DAYS = 14;

// "30" or "30 Tage". Other words say when to pay in their own way: nobody may put a number in their place.
std::optional<int> agreed_days(const Json& terms)
{
    const auto text = trimmed(as_text(terms));
    if (is_unset(terms) || text.empty())
        return PAYMENT_DAYS;
    const auto digits = std::min(text.find_first_not_of("0123456789"), text.size());
    const auto unit = to_lower(trimmed(text.substr(digits)));
    constexpr std::string_view DAYS[] = {"", "tag", "tage", "tagen", "days"};
    const auto days = parse_integer(text.substr(0, digits));
    constexpr int MOST_DAYS = 3650;
    return days && *days <= MOST_DAYS && std::ranges::count(DAYS, unit) > 0 ? std::optional(int(*days))
                                                                            : std::nullopt;
}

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
    if (!promised.empty() && parse_date(promised).value_or(today()) >= today())
        snapshot["delivery"]["date"] = promised;
    return snapshot;
}

Json transform_oc_to_invoice(const Json& oc_snapshot)
{
    auto snapshot = next_of_job(oc_snapshot, DocumentType::INVOICE);
    // Money received on the order; an offer's instalments were a plan.
    snapshot["prepayments"] = list_at(oc_snapshot, "prepayments");
    const auto days = set_due_by_terms(snapshot, today());
    auto& payment = ensure_object(snapshot, "payment");
    set_if_unset(payment, "terms",
        days ? fmt::format("Zahlbar innerhalb von {} Tagen ohne Abzug.", *days)
             : trimmed_at(snapshot, "terms.payment.days"));
    set_if_unset(payment, "terms_text", text_at(payment, "terms"));
    return snapshot;
}

std::optional<int> set_due_by_terms(Json& invoice, Date issued)
{
    const auto days = agreed_days(get_path(invoice, "terms.payment.days"));
    if (!days)
        return std::nullopt;
    const auto date = to_iso(add_days(issued, *days));
    for (const auto* path : {"dates.due", "invoice.due_date", "payment.due_date", "doc.due_date", "due_date"})
        set_path(invoice, path, date);
    return days;
}

}
