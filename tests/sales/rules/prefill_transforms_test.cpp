/*
 * Checks the chain from offer to order confirmation to invoice, in which each step makes a new
 * draft that keeps the contents and names its forerunners. The confirmation made first is the
 * input of the second step, so the invoice has to name both.
 */
#include "sales/rules/prefill_transforms.h"

#include "foundation/json_access.h"
#include "foundation/time.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(PrefillTransforms, EachDocumentNamesTheOnesBeforeIt)
{
    const Json offer = {{"doc_type", "OFFER"}, {"doc_id", "AN-1"}, {"rev", 3}, {"status", "FINAL"},
        {"thread_id", "job"}, {"doc", {{"document_number", "AN-1"}}}, {"lines", {{{"name", "Tisch"}}}}};
    const auto before = offer;

    auto confirmation = transform_offer_to_oc_prefill(offer);
    EXPECT_EQ(offer, before);
    EXPECT_EQ(text_at(confirmation, "doc_type"), "OC");
    EXPECT_EQ(text_at(confirmation, "status"), "DRAFT");
    EXPECT_EQ(confirmation["doc_id"], "");
    EXPECT_EQ(text_at(confirmation, "doc.document_number"), "");
    // The draft starts at revision 1; the offer's 3 lives on only in the reference.
    EXPECT_EQ(confirmation["rev"], 1);
    EXPECT_EQ(confirmation["thread_id"], "job");
    EXPECT_EQ(confirmation["lines"], offer["lines"]);
    EXPECT_EQ(text_at(confirmation, "dates.issue"), to_iso(today()));
    EXPECT_EQ(confirmation["reference"], Json({{"source_offer_id", "AN-1"}, {"source_offer_rev", 3}}));

    // The new draft has no number yet. It gets one here, as the invoice could not name its
    // confirmation otherwise.
    confirmation["doc_id"] = "AB-1";
    const auto invoice = transform_oc_to_invoice_prefill(confirmation);
    EXPECT_EQ(text_at(invoice, "doc_type"), "INVOICE");
    EXPECT_EQ(text_at(invoice, "reference.source_oc_id"), "AB-1");
    EXPECT_EQ(text_at(invoice, "reference.source_offer_id"), "AN-1");
    EXPECT_EQ(text_at(invoice, "dates.due"), "");
}

}
