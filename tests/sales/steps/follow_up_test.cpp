/*
 * Builds follow-up documents from JSON alone, without a store, and checks what passes from offer
 * to order confirmation to invoice. The origin has to travel along the chain, while number,
 * status, versions and planned payments start afresh. The last test covers which source statuses
 * allow a conversion and what a refusal says.
 */
#include "sales/steps/follow_up.h"

#include "foundation/json_access.h"
#include "sales/rules/draft.h"

#include <gmock/gmock.h>

namespace orvedo::sales {

using testing::HasSubstr;

namespace {

// A final offer whose number, status and snapshot id each stand in more than one place, so a copy
// that is reset in only one of them is noticed.
Json offer()
{
    return {{"doc_id", "AN-7"}, {"snapshot_id", "s1"},
        {"meta", {{"doc_type", "OFFER"}, {"status", "FINAL"}, {"snapshot_id", "s1"}}},
        {"doc", {{"document_number", "AN-7"}, {"status", "FINAL"}, {"thread_id", "job"}}},
        {"seller", {{"name", "Lüttmoor GmbH"}, {"company_profile_name", "Werkstatt"}}}};
}

}

TEST(FollowUp, StartsAsDraftWithoutNumberAndKnowsItsOrigin)
{
    const auto oc = build_follow_up(offer(), {"OFFER", "AN-7", "OC"});
    EXPECT_EQ(text_at(oc, "meta.doc_type"), "OC");
    for (const auto* path : {"status", "meta.status", "doc.status"})
        EXPECT_EQ(text_at(oc, path), "DRAFT") << path;
    for (const auto* path : {"doc_id", "snapshot_id", "meta.snapshot_id", "doc.document_number"})
        EXPECT_EQ(text_at(oc, path), "") << path;
    EXPECT_EQ(text_at(oc, "reference.source_offer_id"), "AN-7");
    EXPECT_EQ(text_at(oc, "oc.offer_number"), "AN-7");
    EXPECT_EQ(text_at(oc, "seller_profile"), "Werkstatt");
    EXPECT_EQ(text_at(oc, "doc.thread_id"), "job");
}

TEST(FollowUp, InvoiceNamesTheOfferBehindItsOrderConfirmation)
{
    auto oc = build_follow_up(offer(), {"OFFER", "AN-7", "OC"});
    // A follow-up starts without a number, so the confirmation gets one here before the invoice is
    // built from it.
    set_path(oc, "doc.document_number", "CO-3");
    const auto invoice = build_follow_up(oc, {"OC", "CO-3", "INVOICE"});
    const auto& origin = get_path(invoice, "meta.workflow_link_context");
    EXPECT_EQ(text_at(origin, "source_doc_type"), "OC");
    EXPECT_EQ(text_at(origin, "source_oc_doc_id"), "CO-3");
    EXPECT_EQ(text_at(origin, "source_offer_doc_id"), "AN-7");
    EXPECT_EQ(text_at(invoice, "reference.source_offer_id"), "AN-7");
    EXPECT_EQ(text_at(invoice, "reference.source_oc_id"), "CO-3");
    EXPECT_EQ(text_at(invoice, "invoice.preceding_number"), "") << "there is no invoice before it";
}

TEST(FollowUp, LinksTheOfferOnlyOfAConfirmationThatWasMadeFromIt)
{
    auto copy = build_follow_up(offer(), {"OFFER", "AN-7", "OC"});
    // begin_draft() turns the confirmation into a draft of its own, cutting its tie to AN-7. The
    // search through the whole dump finds the number wherever it might have stayed.
    begin_draft(copy);
    const auto invoice = build_follow_up(copy, {"OC", "CO-3", "INVOICE"});
    EXPECT_EQ(invoice.dump().find("AN-7"), std::string::npos);

    // A reference typed by hand is passed on as text, but must not turn into the id of a linked
    // offer.
    set_path(copy, "reference.source_offer_id", "Angebot vom Telefon");
    const auto next = build_follow_up(copy, {"OC", "CO-3", "INVOICE"});
    EXPECT_EQ(text_at(next, "reference.source_offer_id"), "Angebot vom Telefon") << "typed";
    EXPECT_EQ(text_at(next, "meta.workflow_link_context.source_offer_doc_id"), "");
}

TEST(FollowUp, APlannedPaymentIsNoneReceived)
{
    auto source = offer();
    source["prepayments"] = {{{"amount", 500}}};
    // The service date is searched for in the whole invoice as well, because it must not slip in
    // under another key.
    set_path(source, "doc.service_date", "2026-01-01");
    const auto invoice = build_follow_up(source, {"OFFER", "AN-7", "INVOICE"});
    EXPECT_TRUE(list_at(invoice, "prepayments").empty());
    EXPECT_EQ(invoice.dump().find("2026-01-01"), std::string::npos);
}

TEST(FollowUp, RefusalNamesTheStatusThatIsNeeded)
{
    // Each needed text is only a part of the expected refusal; nullptr stands for a conversion
    // that is allowed. A draft offer is told the status it lacks, an archived one is pointed to
    // the template instead.
    struct {
        FollowUp follow_up;
        const char* status;
        const char* needed; // nothing: allowed
    } cases[] = {
        {{"OFFER", "1", "OC"}, "DRAFT", "Status „Final“"},
        {{"OFFER", "1", "OC"}, "ACCEPTED", nullptr},
        {{"OFFER", "1", "OC"}, "ARCHIVED", "„Als Vorlage“"},
        {{"OC", "1", "INVOICE"}, "CONFIRMED", nullptr},
        {{"INVOICE", "1", "OC"}, "FINAL", "Status „FINAL/SENT“"},
    };
    for (const auto& [follow_up, status, needed] : cases) {
        const auto refusal = conversion_refusal(follow_up, status);
        EXPECT_EQ(refusal.has_value(), needed != nullptr) << follow_up.source_type << ' ' << status;
        // A failed EXPECT_EQ does not end the loop, so both are checked before they are read.
        if (refusal && needed) {
            EXPECT_THAT(*refusal, HasSubstr(needed));
        }
    }
    const auto info = get_workflow_transformation_info("OFFER", "SENT", "OC");
    EXPECT_EQ(info.target_status, "DRAFT");
    EXPECT_EQ(info.source_status_after, "SENT") << "it stays as it is";
    // A pair of types with no conversion is an error for build_follow_up(), whereas
    // conversion_refusal() above answers the same pair with a text.
    EXPECT_THROW(build_follow_up({{"meta", {{"doc_type", "INVOICE"}}}}, {"INVOICE", "1", "OC"}),
        std::invalid_argument);
}

}
