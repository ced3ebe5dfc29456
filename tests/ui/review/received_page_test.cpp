/*
 * Drives the received-invoice page inside a main window, with a store behind it and a second tab
 * in place of the contacts. Most tests put an invoice into the store through einvoice::take_in,
 * open it by its id and then wait for labels and buttons, because the page goes on filling itself
 * after open_document has returned. Two tests measure how long the window's thread stays busy; the
 * others check that verdicts, decisions and saved pages stay with the document they belong to.
 */
#include "database/store.h"
#include "einvoice/incoming/finance_gate.h"
#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/intake.h"
#include "einvoice/incoming/stored_checks.h"
#include "einvoice/zugferd/saxon.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "parties/vendors.h"
#include "support/official_bundle.h"
#include "ui/contracts/contacts_access.h"
#include "ui/review/received_page.h"
#include "ui/review/standstill.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"

#include <QLabel>
#include <QPushButton>
#include <QTabWidget>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// Takes the place of the contacts page and notes which vendor it was asked to create, and for
// which invoice. The other two calls do nothing, as no test here looks at them.
class Contacts final : public QWidget, public ContactsAccess {
public:
    void show_contact(ContactType, const std::string&) override { }
    // The callback runs before the arguments are read. Should they refer to something the page
    // replaces when another invoice is opened, the wrong name or id would be noted, and the test
    // on decisions would see it.
    void create_vendor(const parties::Vendor& vendor, const std::string& incoming_id) override
    {
        while_dialog_is_open();
        created = vendor.name + " of " + incoming_id;
    }
    void complete_vendor(const std::string&, const parties::Vendor&) override { }

    // Has to be set before a vendor is taken over: create_vendor calls it unasked, and calling an
    // empty std::function throws std::bad_function_call.
    std::function<void()> while_dialog_is_open;
    std::string created;
};

class ReceivedPageTest : public ui::test::WindowTest {
protected:
    ReceivedPageTest()
        : window_({{"E-Rechnung",
                       [](AppContext& app, QWidget*) {
                           return new ReceivedInvoicePage(app, ReceivedKind::xrechnung);
                       }},
              {"Kontakte", [](AppContext&, QWidget*) { return new Contacts; }}}),
          page_(*window_.neighbour<ReceivedInvoicePage>())
    {
        window_.resize(1440, 900);
        window_.show();
        window_.select_tab("E-Rechnung");
    }

    // The id is empty when standards_data finds no such file, and a test that needs the file has
    // to skip then.
    std::string take_in(const char* name)
    {
        const auto file = orvedo::test::standards_data(std::string("einvoices/") + name);
        return file.empty() ? "" : einvoice::take_in(store(), file).id;
    }
    // Polls, as the verdict may come only after the event loop has run. A text that already fits
    // is accepted at once, so this can't tell a new verdict from a former one with the same words.
    bool shows(const char* verdict) const
    {
        return QTest::qWaitFor([&] { return child<QLabel>(page_, "verdict")->text() == verdict; });
    }
    std::shared_ptr<database::SQLiteStore> store() { return window_.repositories().repo(); }
    QPushButton* button(const char* name) const { return child<QPushButton>(page_, name); }

    // Must be declared before page_, which refers to a widget found in this window; members are
    // initialised in the order of their declaration.
    App window_;
    ReceivedInvoicePage& page_;
};

std::string make_invoice(int positions, size_t attachment = 0, const std::string& seller = {})
{
    std::string text
        = "<Invoice xmlns='urn:oasis:names:specification:ubl:schema:xsd:Invoice-2' xmlns:b='urn:oasis:"
          "names:specification:ubl:schema:xsd:CommonBasicComponents-2' xmlns:a='urn:oasis:names:"
          "specification:ubl:schema:xsd:CommonAggregateComponents-2'><b:ID>RE-1</b:ID>";
    if (!seller.empty())
        text += "<a:AccountingSupplierParty><a:Party><a:PartyLegalEntity><b:RegistrationName>" + seller
            + "</b:RegistrationName></a:PartyLegalEntity></a:Party></a:AccountingSupplierParty>";
    if (attachment > 0)
        text += "<a:AdditionalDocumentReference><b:ID>1</b:ID><a:Attachment><b:EmbeddedDocumentBinaryObject>"
            + std::string(attachment, 'A')
            + "</b:EmbeddedDocumentBinaryObject></a:Attachment></a:AdditionalDocumentReference>";
    for (int i = 0; i < positions; ++i)
        text += "<a:InvoiceLine><b:ID>" + std::to_string(i)
            + "</b:ID><b:InvoicedQuantity>1</b:InvoicedQuantity><b:LineExtensionAmount>1</"
              "b:LineExtensionAmount>"
              "<a:Item><b:Name>Schraube</b:Name></a:Item><a:Price><b:PriceAmount>1</b:PriceAmount></a:Price>"
              "</a:InvoiceLine>";
    return text + "</Invoice>";
}

}

TEST_F(ReceivedPageTest, NoFileHoldsUpTheWindow)
{
    std::string attributes;
    // The names are numbered because an element with the same attribute twice isn't well-formed.
    // Together they make about 2.3 MB within a single tag.
    for (int i = 0; i < 200'000; ++i)
        attributes += " a" + std::to_string(i) + "='1'";
    // Each file is heavy in its own way: many lines, one huge text, one huge tag, one long
    // comment. The quoted > in the third is legal and doesn't end the tag, and in the fourth
    // nearly every position looks like the beginning of the comment's end.
    const std::pair<const char*, std::string> files[] = {
        {"positions", make_invoice(20'000)},
        {"large", make_invoice(1, 49'000'000)},
        {"attributes", "<Invoice z='>'" + attributes + "/>"},
        {"comment", "<Invoice><!--" + std::string(700'000, '-') + "--></Invoice>"},
    };
    const auto* status = child<QLabel>(page_, "received_status");
    for (const auto& [name, text] : files) {
        const auto file = data_.scratch() / (std::string(name) + ".xml");
        orvedo::test::write_text(file, text);
        // Made anew for each file and only after the file was written, so neither the writing nor
        // the former file counts.
        const ui::test::Standstill standstill;
        page_.take_in_file(file);
        // The condition is tested before any waiting, so it says something only if the hourglass
        // text is up when take_in_file returns. The 200 ms after it let work still queued for the
        // window be measured too.
        EXPECT_TRUE(QTest::qWaitFor([&] { return !status->text().startsWith("Status: ⏳ Datei"); }, 60'000));
        QTest::qWait(200);
        EXPECT_LT(standstill.milliseconds(), 100) << name;
    }
}

TEST_F(ReceivedPageTest, ThousandsOfFindingsDoNotHoldItUpEither)
{
    const auto file = data_.scratch() / "a.xml";
    orvedo::test::write_text(file, make_invoice(1));
    const auto id = einvoice::take_in(store(), file).id;
    const einvoice::Finding finding{
        .rule = "BR-CO-10", .place = "/Invoice[1]/InvoiceLine[2]", .message = std::string(200, 'x')};
    // The result is stored directly, so no validator has to run. The messages alone come to 4 MB:
    // 20,000 times 200 characters.
    einvoice::store_check(*store(), id, {.status = "RED", .findings = einvoice::Findings(20'000, finding)});
    const ui::test::Standstill standstill;
    ASSERT_TRUE(page_.open_document(id));
    EXPECT_TRUE(shows("KoSIT: Fehler"));
    // Changing the tab is part of the measured time; otherwise a page that fills a tab only when
    // it is shown would get away with it.
    child<QTabWidget>(page_, "received_tabs")->setCurrentIndex(2);
    QTest::qWait(200);
    EXPECT_LT(standstill.milliseconds(), 100);
}

TEST_F(ReceivedPageTest, ADecisionBelongsToTheDocumentForWhichItWasMade)
{
    std::map<std::string, std::string> ids;
    for (const auto* seller : {"Adler", "Bach"}) {
        const auto file = data_.scratch() / (std::string(seller) + ".xml");
        orvedo::test::write_text(file, make_invoice(1, 0, seller));
        ids[seller] = einvoice::take_in(store(), file).id;
    }
    auto* take_over = button("take_over_vendor");
    ASSERT_TRUE(page_.open_document(ids["Adler"]));
    ASSERT_TRUE(QTest::qWaitFor([&] { return take_over->isEnabled(); }));
    auto& contacts = *window_.neighbour<Contacts>();
    // Runs inside create_vendor, so still within the click on the button. A failed ASSERT leaves
    // only this lambda, and create_vendor goes on to note the vendor.
    contacts.while_dialog_is_open = [&] {
        ASSERT_TRUE(page_.open_document(ids["Bach"]));
        // The button must be off as soon as open_document returns, before Bach's data is there; a
        // click in between would act on Adler.
        EXPECT_FALSE(take_over->isEnabled()) << "the former invoice is still on display";
        EXPECT_TRUE(QTest::qWaitFor([&] { return take_over->isEnabled(); }));
    };
    take_over->click();
    // Bach is on display by now, but the click was made for Adler, so both name and id must still
    // be his.
    EXPECT_EQ(contacts.created, "Adler of " + ids["Adler"]);
}

TEST_F(ReceivedPageTest, AStoredVerdictOpensWithItsDocument)
{
    const auto id = take_in("xrechnung-ubl/01.01a-INVOICE_ubl.xml");
    if (id.empty())
        GTEST_SKIP();
    einvoice::store_check(*store(), id, {.status = "GREEN", .kosit_status = "ACCEPTABLE"});
    ASSERT_TRUE(page_.open_document(id));
    EXPECT_TRUE(shows("KoSIT: OK"));

    button("accept")->click();
    // Read from the store without waiting: the decision has to be written by the time click()
    // returns.
    EXPECT_TRUE(einvoice::read_finance_gate(*store(), id).is_open());
    EXPECT_FALSE(button("accept")->isEnabled()) << "people double-click";
    // Once reject is enabled again the page has caught up with the decision. Only then does the
    // next line show that accept stays off for a released invoice, and not just during the update.
    EXPECT_TRUE(QTest::qWaitFor([&] { return button("reject")->isEnabled(); }));
    EXPECT_FALSE(button("accept")->isEnabled());
    button("reject")->click();
    EXPECT_FALSE(einvoice::read_finance_gate(*store(), id).is_open());
}

TEST_F(ReceivedPageTest, ThePageIsKeptAndLaidAmongTheExportsWithTheVerdict)
{
    const auto id = take_in("xrechnung-ubl/01.01a-INVOICE_ubl.xml");
    if (!einvoice::saxon_problem().empty()
        || !orvedo::test::install_official_bundle(orvedo::test::Validator::placeholder))
        GTEST_SKIP() << "official bundle, Java or Saxon not found";
    const orvedo::test::PlayedValidator validator(data_.scratch());
    // Reads the events afresh on each call, so it can be polled. Updates without a page path are
    // passed over, and the size is the number of pages saved so far.
    const auto saved_pages = [&] {
        std::vector<std::string> pages;
        for (const auto& event :
            einvoice::IncomingDocuments(*store()).list_incoming_document_events(id, {"updated"}))
            if (const auto page = text_at(event, "meta.vis_pdf_path"); !page.empty())
                pages.push_back(page);
        return pages;
    };
    ASSERT_TRUE(page_.open_document(id));
    // Opening the document saves one page, and the check below adds a second instead of replacing
    // the first.
    EXPECT_TRUE(QTest::qWaitFor([&] { return saved_pages().size() == 1; }, 60'000));
    button("check_file")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return saved_pages().size() == 2; }, 60'000));
    const std::filesystem::path exported = saved_pages().front();
    EXPECT_EQ(exported.parent_path(), get_exports_root() / "incoming_pdf");
    EXPECT_TRUE(exported.filename().string().starts_with("incoming_01.01a-INVOICE_ubl_")) << exported;
    EXPECT_TRUE(std::filesystem::exists(exported));
}

TEST_F(ReceivedPageTest, NothingIsInheritedFromAnotherDocument)
{
    const auto id = take_in("xrechnung-ubl/01.01a-INVOICE_ubl.xml");
    if (id.empty())
        GTEST_SKIP();
    einvoice::store_check(*store(), id, {.status = "RED", .kosit_status = "REJECTED"});
    ASSERT_TRUE(page_.open_document(id));
    EXPECT_FALSE(page_.open_document("unknown"));
    EXPECT_TRUE(shows("KoSIT: Fehler")) << "the page stays as it was";

    // Deletes the document behind the page's back, so the page learns of it only through the
    // window's message in the next line. Then the old verdict must go and nothing may be left to
    // check.
    einvoice::IncomingDocuments(*store()).delete_incoming_document(id);
    window_.received_document_changed(id);
    EXPECT_TRUE(shows("KoSIT: —"));
    EXPECT_FALSE(button("check_file")->isEnabled());
}
