/*
 * Turns an offer or order confirmation into the next document and notes in it where it came from.
 * build_follow_up first converts the content and then lets record_origin write the links, reading
 * them from the source and not from the result. Whether a status permits the step is a separate
 * question: get_workflow_transformation_info answers it from the lifecycle rules, and
 * conversion_refusal puts a refusal into words. build_follow_up doesn't ask it, so callers have to
 * do so beforehand.
 */
#include "sales/steps/follow_up.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/rules/workflow_transforms.h"

#include <fmt/format.h>
#include <stdexcept>

namespace orvedo::sales {

namespace {

// Written by record_origin and read again when that document becomes a source itself.
// seller_profile_of spells the same path out, so both have to change together.
constexpr const char* ORIGIN = "meta.workflow_link_context";

// The status that the user should give the source first.
std::string required_status(const FollowUp& follow_up)
{
    struct Hint {
        const char* source_type;
        const char* target_type;
        const char* status;
    };
    constexpr Hint HINTS[] = {{DocumentType::OFFER, DocumentType::OC, DocumentStatus::FINAL},
        {DocumentType::OFFER, DocumentType::INVOICE, DocumentStatus::FINAL},
        {DocumentType::OC, DocumentType::INVOICE, DocumentStatus::FINAL}};
    // Exact comparison of both types: a pair that isn't listed, such as invoice to offer, falls
    // through to the text below.
    for (const auto& [source, target, status] : HINTS)
        if (follow_up.source_type == source && follow_up.target_type == target)
            return status;
    return "FINAL/SENT";
}

Json converted(const Json& source, const FollowUp& follow_up)
{
    const auto& target_type = follow_up.target_type;
    // The type is taken from the document itself, not from follow_up.source_type, which
    // record_origin relies on. Both have to agree, or the links would not fit the content.
    const auto source_type = document_type(source);
    if (source_type == DocumentType::OFFER && target_type == DocumentType::OC)
        return transform_offer_to_oc(source);
    if (source_type == DocumentType::OC && target_type == DocumentType::INVOICE)
        return transform_oc_to_invoice(source, follow_up.payment_days);
    // There is no direct way: the offer becomes an order confirmation in memory, and that becomes
    // the invoice. The links still name the offer as the source, since record_origin gets the
    // original document.
    if (source_type == DocumentType::OFFER && target_type == DocumentType::INVOICE)
        return transform_oc_to_invoice(transform_offer_to_oc(source), follow_up.payment_days);
    throw std::invalid_argument(
        fmt::format("Workflow-Transformation {} → {} nicht unterstützt", source_type, target_type));
}

std::string seller_profile_of(const Json& source)
{
    // The order is the precedence. If the first path is blank and the second says Nord, the answer
    // is Nord and the others aren't read.
    for (const auto* path :
        {"seller_profile", "meta.seller_profile", "meta.workflow_link_context.source_seller_profile",
            "seller.profile_name", "seller.company_profile_name"})
        if (auto name = trimmed_at(source, path); !name.empty())
            return name;
    return {};
}

// The offer that the order confirmation names. Only one from which it was made itself is linked: a copy for
// somebody else remembers that of its source.
void inherit_offer(Json& context, Json& snapshot, const Json& source)
{
    const auto& former = get_path(source, ORIGIN);
    // The number that the source names for the reader, which may be there without any link.
    auto number = trimmed(first_text(source, {"reference.source_offer_id", "oc.offer_number"}));
    const auto offer_id = text_at(former, "source_offer_doc_id");
    // Both are needed for a link. If the source names offer 12 but the flag is off, the new
    // document still says 12 in its reference, yet gets no source_offer_doc_id.
    if (flag_at(former, "auto_link_enabled") && !offer_id.empty()) {
        // The id stands in for a missing offer number, so a linked offer is never without one. A
        // number that the source itself names still goes first in the reference.
        const auto offer_number = text_or(text_at(former, "source_offer_doc_number"), offer_id);
        number = text_or(number, offer_number);
        context["source_offer_doc_id"] = offer_id;
        context["source_offer_doc_number"] = offer_number;
    }
    if (!number.empty())
        set_path(snapshot, "reference.source_offer_id", number);
}

void record_origin(Json& snapshot, const Json& source, const FollowUp& follow_up)
{
    const auto source_id = trimmed(follow_up.source_id);
    // A source without a number is named by its id, so that the references below have something to
    // show.
    const auto number = text_or(document_number(source), source_id);
    Json context
        = {{"origin", "workflow"}, {"auto_link_enabled", true}, {"source_doc_type", follow_up.source_type},
            {"source_doc_id", source_id}, {"source_doc_number", number}};
    // The mark is handed on: what is made from a copy counts as one too.
    if (flag_at(get_path(source, ORIGIN), "is_copy"))
        context["is_copy"] = true;
    if (const auto profile = seller_profile_of(source); !profile.empty()) {
        context["source_seller_profile"] = profile;
        // Stored twice: in the context as a fact about the source, and at the top, where
        // seller_profile_of looks first when this document is converted in turn.
        snapshot["seller_profile"] = profile;
    }
    if (follow_up.source_type == DocumentType::OFFER) {
        context["source_offer_doc_id"] = source_id;
        context["source_offer_doc_number"] = number;
        set_path(snapshot, "reference.source_offer_id", number);
        // Only fills a gap: an offer number that the conversion has brought along stays.
        if (follow_up.target_type == DocumentType::OC)
            set_path_if_empty(snapshot, "oc.offer_number", number);
    } else if (follow_up.source_type == DocumentType::OC) {
        context["source_oc_doc_id"] = source_id;
        context["source_oc_doc_number"] = number;
        set_path(snapshot, "reference.source_oc_id", number);
        // Adds to context, so it has to run before context is moved into the snapshot below.
        inherit_offer(context, snapshot, source);
    }
    set_path(snapshot, ORIGIN, std::move(context));
}

}

TransformationInfo get_workflow_transformation_info(
    const std::string& source_type, const std::string& source_status, const std::string& target_type)
{
    const auto check
        = DocumentLifecycleManager::validate_workflow_transformation(source_type, source_status, target_type);
    if (!check.allowed)
        return {};
    // Filled by position: target status and source status are both strings, so swapping them would
    // compile and go unnoticed.
    return {true, check.target_status, source_status, check.business_rules};
}

std::optional<std::string> conversion_refusal(const FollowUp& follow_up, const std::string& source_status)
{
    if (get_workflow_transformation_info(follow_up.source_type, source_status, follow_up.target_type).allowed)
        return std::nullopt;
    // Asked only after the refusal is certain. An archived source gets its own advice, because the
    // steps below would have the user set another status.
    if (normalize_status(source_status) == DocumentStatus::ARCHIVED)
        return "Was archiviert ist, lässt sich nicht mehr umwandeln. „Als Vorlage“ macht daraus ein neues "
               "Dokument: Mit dem geht es weiter, sobald es den Status „Final“ hat.";
    // The numbered placeholders let the status label appear twice from one argument.
    return fmt::format("Daraus lässt sich noch keine {0} machen: Das Dokument braucht dafür den Status "
                       "„{1}“.\n\n"
                       "So gehen Sie vor:\n"
                       "1. Wählen Sie das Dokument in der Liste aus\n"
                       "2. Wählen Sie in der Statusliste darüber „{1}“\n"
                       "3. Versuchen Sie die Umwandlung erneut",
        get_doc_type_label(follow_up.target_type), get_status_label(required_status(follow_up)));
}

Json build_follow_up(const Json& source, const FollowUp& follow_up)
{
    // Throws for an unsupported pair before any link is written. The source stays untouched, as
    // everything goes into the new snapshot.
    auto snapshot = converted(source, follow_up);
    record_origin(snapshot, source, follow_up);
    return snapshot;
}

}
