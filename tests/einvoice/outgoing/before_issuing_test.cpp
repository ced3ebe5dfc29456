/*
 * Asks which sentence the user must see before a draft invoice is issued. The fixture builds a
 * plain invoice between two parties, lets a test change the forms, and passes the snapshot to the
 * check together with a repository. An empty answer means that nothing needs saying. The answer
 * depends on the buyer and on former documents as well as on the fault, so the tests vary all of
 * these.
 */
#include "einvoice/outgoing/before_issuing.h"

#include "platform/identity.h"
#include "sales/files/artifact_store.h"
#include "sales/rules/draft.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/invoice_kinds.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

using testing::HasSubstr;

// A bundle is active: its folder is all that counts here.
class BeforeIssuing : public testing::Test {
protected:
    // data_ is built before this body runs, although it is declared further down, so its folder
    // already exists here. The destructor body likewise runs before data_ goes.
    BeforeIssuing() { platform::set_environment("OV_XR_BUNDLE", data_.scratch().string()); }
    ~BeforeIssuing() override { platform::unset_environment("OV_XR_BUNDLE"); }

    using Change = std::function<void(sales::EditorForm&, sales::PartyForms&)>;

    std::string fact(const Change& change) const
    {
        auto form = test::simple_invoice();
        auto parties = test::two_parties();
        change(form, parties);
        return einvoice_fact_before_issuing(repository_, test::snapshot_of(form, parties));
    }

    test::TemporaryAppData data_;
    sales::SalesRepository repository_;
};

TEST_F(BeforeIssuing, NamesWhatCannotBeMendedLater)
{
    const auto photos = data_.scratch() / "Fotos.pdf";
    test::write_text(photos, "%PDF");
    // One byte above 36 * 1048576 = 37748736 is enough to be refused, and the size is rounded up,
    // so the sentence says 37 MB. Resizing saves writing the content.
    std::filesystem::resize_file(photos, (36 << 20) + 1);
    const std::pair<Change, const char*> cases[] = {
        {[](auto& form, auto&) { form.del_street = "Am Wall", form.del_city = "Bremen"; },
            "Die Postleitzahl der Lieferadresse fehlt. Bitte im Dokumenteditor unter „Lieferung“ eintragen."},
        {[](auto& form, auto&) { form.positions[0].quantity = 0; },
            "Position 1 hat die Menge 0. Bitte eine Menge eintragen oder die Position löschen."},
        {[](auto& form, auto&) { form.payment_method = "54 - Kreditkarte"; },
            "fehlt die Kartennummer. Bitte im Dokumenteditor unter „Erweiterte Informationen“, „Zahlung“ "
            "eintragen."},
        {[](auto& form, auto&) {
             form.invoice_variant = "CORRECTION_INVOICE";
             form.invoice_preceding_number = "RE-1";
         },
            "Es fehlt das Datum der Rechnung, die storniert oder berichtigt wird: „Vorl. RE-Datum“ unter "
            "„Referenzen“."},
        {[&](auto& form, auto&) {
             form.attachments_list.push_back(
                 {{"filename", "Fotos.pdf"}, {"embed_in_xml", true}, {"rel_path", photos.string()}});
         },
            "Die Anhänge der E-Rechnung sind zusammen 37 MB groß, möglich sind höchstens 36 MB."},
    };
    for (const auto& [change, sentence] : cases) {
        EXPECT_EQ(fact(change), "") << "a private customer";
        // The VAT ID makes the buyer a business, so the change that was passed over above must now
        // yield its sentence.
        EXPECT_THAT(fact([&](auto& form, auto& parties) {
            change(form, parties);
            parties.buyer.vat_id = "DE987654321";
        }),
            HasSubstr(sentence));
    }
}

TEST_F(BeforeIssuing, LeavesOutWhatTheEInvoiceFormCanAddOrTheQuestionSays)
{
    EXPECT_EQ(fact([](auto& form, auto& parties) {
        parties.buyer.global_id = "04011000-12345-34";
        parties.buyer.email = "";
        parties.company.phone = "";
        form.due_date = "";
    }),
        "");
}

TEST_F(BeforeIssuing, NamesFilesThatAnAuthorityWouldNotGet)
{
    const auto uploaded = data_.scratch() / "Aufmaß 03.pdf";
    test::write_text(uploaded, "%PDF");
    const auto fact_with = [&](const char* leitweg_id, std::initializer_list<bool> embedded) {
        return fact([&](auto& form, auto& parties) {
            parties.buyer.global_id = leitweg_id;
            // A file that is not embedded has just its name as rel_path, while an embedded one
            // points to a real file.
            for (const bool is_embedded : embedded)
                form.attachments_list.push_back({{"filename", "Aufmaß 03.pdf"}, {"embed_in_xml", is_embedded},
                    {"rel_path", is_embedded ? uploaded.string() : "Aufmaß 03.pdf"}});
        });
    };
    constexpr const char* ID = "04011000-12345-34";
    EXPECT_THAT(fact_with(ID, {false}), HasSubstr("nicht in der E-Rechnung: Aufmaß 03.pdf."));
    // An embedded file of the same name covers the one that is not embedded.
    EXPECT_EQ(fact_with(ID, {false, true}), "") << "uploaded for it, too";
    EXPECT_EQ(fact_with("", {false}), "");
    // Here the typed buyer reference decides: one built like a Leitweg-ID counts as an
    // authority's, while 2027-04 does not.
    for (const auto& [reference, is_id] : {std::pair("991-33333TEST-33", true), {"2027-04", false}}) {
        const auto typed = fact([&](auto& form, auto&) {
            form.buyer_ref = reference;
            form.attachments_list = {{{"filename", "Aufmaß 03.pdf"}}};
        });
        EXPECT_EQ(typed.find("nicht in der E-Rechnung: Aufmaß 03.pdf.") != typed.npos, is_id) << reference;
    }

    auto former = test::snapshot_of(test::simple_invoice(), test::two_parties());
    // The former final invoice left out Aufmaß 02.pdf and the new one leaves out Aufmaß 03.pdf, so
    // the names need not be equal for the sentence to stay away.
    former["attachments"]["items"] = {{{"filename", "Aufmaß 02.pdf"}}};
    sales::set_status(former, "FINAL");
    repository_.save_document_snapshot(former, {.based_on = ""});
    EXPECT_EQ(fact_with(ID, {false}), "") << "each month the same";
}

TEST_F(BeforeIssuing, KnowsWhoGotAnEInvoiceBefore)
{
    const Change no_quantity = [](auto& form, auto&) { form.positions[0].quantity = 0; };
    auto earlier = test::snapshot_of(test::simple_invoice(), test::two_parties());
    const auto version = repository_.save_document_snapshot(earlier, {.based_on = ""}).snapshot_id;
    // A stored invoice alone proves nothing. The XML file registered for it below makes this buyer
    // one who has received an e-invoice, even without a VAT ID.
    EXPECT_EQ(fact(no_quantity), "");
    const auto xml = data_.scratch() / "RE-2026-0001.xml";
    test::write_text(xml, "<Invoice/>");
    sales::register_artifact(version, sales::KIND_XR_XML, "INVOICE", xml);
    EXPECT_THAT(fact(no_quantity), HasSubstr("hat die Menge 0"));
}

}
