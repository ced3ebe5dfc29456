/*
 * Saves e-invoice additions apart from a final invoice and lays them over it when it is read, both
 * in the mapped document and in the editor forms. The audit entry lists the changed fields.
 */
#include "einvoice/outgoing/additions.h"

#include "einvoice/mapping/document_mapping.h"
#include "support/store_fixture.h"

namespace orvedo::einvoice {

using Additions = database::StoreTest;

TEST_F(Additions, LieOverAFinalInvoiceWithoutChangingIt)
{
    sales::EditorForm form;
    sales::PartyForms parties;
    form.buyer_ref = "04011000-12345-34";
    parties.buyer.endpoint_id = "amt@stadt.example";
    parties.buyer.endpoint_scheme = "EM";
    EInvoiceAdditions additions(store_);
    additions.save("RE-1", additions_of(form, parties));
    EXPECT_EQ(newest_audit()["details"]["changed_fields"],
        Json::array({"buyer.endpoint_id", "buyer.endpoint_scheme", "reference.buyer_reference"}));

    // The stored reference is "old", so a pass shows that the addition wins over a value already
    // there.
    const Json stored = {{"invoice", {{"number", "RE-1"}, {"buyer_reference", "old"}}}};
    const auto invoice = map_document(with_additions(stored, additions.load("RE-1")));
    EXPECT_EQ(invoice.buyer_reference, "04011000-12345-34");
    EXPECT_EQ(invoice.buyer.endpoint, "amt@stadt.example");

    sales::EditorForm shown;
    sales::PartyForms shown_parties;
    lay_over(additions.load("RE-1"), shown, shown_parties);
    EXPECT_EQ(additions_of(shown, shown_parties), additions_of(form, parties));
    // Nothing was saved for RE-2, so the document comes back unchanged.
    EXPECT_EQ(with_additions(stored, additions.load("RE-2")), stored);
}

}
