/*
 * Turns a copy of a document into a fresh draft, in place, and offers two of its steps, writing a
 * status and clearing payment references, on their own. `begin_draft` first reads the old numbers,
 * because later steps erase the places that hold them. Then it sets the type, removes the values
 * listed in `OWN_VALUES`, empties the periods of the lines and cleans the payment texts. The
 * status comes last, since `set_status` finds the type block by the type the document has by then.
 * The passed Json is the only state.
 */
#include "sales/rules/draft.h"

#include "foundation/json_access.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"

namespace orvedo::sales {

namespace {

using Keys = std::initializer_list<std::string_view>;

// `keys` only refers to its array. That array lives as long as `OWN_VALUES` because both come from
// one static initialiser; a BlockKeys returned from a function would point to nothing.
struct BlockKeys {
    const char* block; // empty: the document itself
    Keys keys;
};

// What belongs to the one document and never to its copy.
const BlockKeys OWN_VALUES[] = {
    {"",
        {"doc_id", "document_number", "snapshot_id", "offer_id", "oc_id", "thread_id", "rev", "created_at",
            "updated_at", "status_updated_at", "date_issue", "service_date", "due_date", "valid_until",
            "valid_from", "dates", "confirmed_at", "source_offer_id", "source_offer_rev", "converted_to_oc",
            "converted_at"}},
    {"meta",
        {"snapshot_id", "thread_id", "created_at", "updated_at", "status_updated_at", "issued_at",
            "draft_files", "preceding_effect"}},
    {"doc",
        {"id", "document_id", "document_number", "thread_id", "revision", "created_at", "updated_at",
            "created_by", "document_date", "issue_date", "date", "due_date", "service_date",
            "service_period_start", "service_period_end", "valid_until"}},
    {"invoice",
        {"number", "date", "issue_date", "document_date", "due_date", "service_date", "service_period_start",
            "service_period_end", "preceding_number", "preceding_date", "reference_offer_id",
            "reference_oc_id", "einvoice_note", "settled_before"}},
    {"offer", {"number", "offer_number", "date", "document_date", "offer_date", "valid_from", "valid_until"}},
    {"oc",
        {"number", "oc_number", "date", "document_date", "oc_date", "delivery_date", "offer_number",
            "offer_date"}},
    {"payment", {"due_date"}},
    {"delivery", {"date", "tracking_no", "delivery_note_number"}},
    {"reference", {"source_offer_id", "source_oc_id", "source_invoice_id"}},
    {"amounts", {"amount_due"}},
};

constexpr const char* TYPE_BLOCKS[] = {"invoice", "offer", "oc"};

// Empties the whole text when a number occurs anywhere in it: with "RE-7", the text "Rechnung RE-7
// vom Mai" becomes "".
void drop_texts_with(Json& block, Keys keys, const std::set<std::string>& numbers)
{
    // An empty number must be skipped: it is found in every text and would clear them all.
    for (const auto key : keys)
        for (const auto& number : numbers)
            if (!number.empty() && text_at(block, key).find(number) != std::string::npos)
                block[std::string(key)] = "";
}

void clear_periods_of_lines(Json& document)
{
    // A document may carry either list. Only periods that a line has are emptied; no line gains a
    // key.
    for (const auto* list : {"lines", "items"}) {
        if (!get(document, list).is_array())
            continue;
        for (auto& line : document[list])
            for (const auto* key : {"period_start", "period_end"})
                if (!is_missing(line, key))
                    line[key] = "";
    }
}

void set_type(Json& document, const std::string& doc_type)
{
    // For the block "invoice", the blocks "offer" and "oc" go with all they hold, so no value of
    // the former type can be read later.
    const std::string own_block(type_block_key(doc_type));
    for (const std::string block : TYPE_BLOCKS)
        if (block != own_block)
            document.erase(block);
    ensure_object(document, "meta")["doc_type"] = doc_type;
    auto& doc = ensure_object(document, "doc");
    doc["type"] = doc["doc_type"] = doc_type;
    // These places get the type only where they already carry one, so that no old type contradicts
    // the new.
    for (auto* record : {&document, &doc})
        for (const auto* key : {"doc_type", "document_type"})
            if (!is_missing(*record, key))
                (*record)[key] = doc_type;
}

}

void set_status(Json& document, const std::string& status)
{
    document["status"] = status;
    for (const auto* block : {"meta", "doc"})
        ensure_object(document, block)["status"] = status;
    // Needs the type to be set already. Unlike "meta" and "doc", a missing type block is not
    // created.
    if (const std::string block(type_block_key(document_type(document))); get(document, block).is_object())
        document[block]["status"] = status;
}

void drop_payment_references(Json& document, const std::set<std::string>& numbers)
{
    // A text that names none of the numbers stays, such as a reference of the customer's own.
    if (get(document, "payment").is_object())
        drop_texts_with(document["payment"],
            {"payment_reference", "reference", "remittance_info", "id", "creditor_reference"}, numbers);
    if (get(document, "reference").is_object())
        drop_texts_with(document["reference"], {"payment_ref"}, numbers);
}

void begin_draft(Json& document, const std::string& doc_type)
{
    const std::set numbers{snapshot_primary_id(document), document_number(document)};
    set_type(document, normalize_doc_type(doc_type.empty() ? document_type(document) : doc_type));
    for (const auto& [block, keys] : OWN_VALUES) {
        auto* record = &document;
        if (*block) {
            // A block that the document lacks is skipped, not created. After `set_type` at most
            // one of "invoice", "offer" and "oc" is left to clear.
            if (!get(document, block).is_object())
                continue;
            record = &document[block];
        }
        for (const auto key : keys)
            record->erase(std::string(key));
    }
    clear_periods_of_lines(document);
    drop_payment_references(document, numbers);
    document["prepayments"] = Json::array();
    // Only its source was made from another document.
    if (get_path(document, "meta.workflow_link_context").is_object())
        document["meta"]["workflow_link_context"]["auto_link_enabled"] = false;
    set_status(document, DocumentStatus::DRAFT);
}

}
