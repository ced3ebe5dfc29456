/*
 * Reads single facts out of a document by handing first_text a list of paths, so the order of a
 * list decides which place counts when several are filled. Numbers, dates and the currency are
 * trimmed. The type and the currency fall back to a default, while the others stay empty when
 * nothing is found.
 */
#include "sales/document/document_facts.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"

namespace orvedo::sales {

std::string document_type(const Json& document)
{
    return normalize_doc_type(first_text(document, {"meta.doc_type", "doc.type", "doc.doc_type"}));
}

std::string document_number(const Json& document)
{
    // The id comes last, so a document without a written number still answers with its doc_id.
    return trimmed(first_text(document,
        {"doc.document_number", "invoice.number", "offer.number", "offer.offer_number", "oc.number",
            "oc.oc_number", "doc_id"}));
}

std::string document_status(const Json& document)
{
    return first_text(document, {"meta.status", "doc.status", "status"});
}

std::string document_date(const Json& document)
{
    return trimmed(first_text(document,
        {"doc.document_date", "doc.issue_date", "invoice.issue_date", "invoice.date", "invoice.document_date",
            "offer.date", "offer.document_date", "offer.offer_date", "oc.date", "oc.document_date",
            "oc.oc_date", "dates.issue"}));
}

std::string document_due_date(const Json& document)
{
    return trimmed(first_text(document,
        {"invoice.due_date", "payment.due_date", "doc.due_date", "due_date", "dates.due", "dates.due_date"}));
}

std::string document_currency(const Json& document)
{
    const auto currency
        = first_text(document, {"doc.currency", "invoice.currency", "amounts.currency", "currency"});
    // Trimming comes before the fallback, so a currency of mere blanks also becomes EUR, and " eur
    // " does too.
    return text_or(to_upper(trimmed(currency)), "EUR");
}

}
