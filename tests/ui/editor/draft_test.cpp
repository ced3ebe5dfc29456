/*
 * Drives a real document editor inside the application window and checks what a document that is
 * begun from something else starts with: texts, number, language, dates and links. The fixture
 * builds a window whose one tab is the editor, and the tests reach it through editor_, either by
 * changing the form directly or by filling its line edits. Sources are either JSON snapshots given
 * to open_draft or documents that were saved first and are then found again by type and number.
 * What a test expects is read back from the form, so a rule counts as kept only once it has
 * arrived there.
 */
#include "answers.h"
#include "ui/shell/window_test.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/settings/named_settings.h"
#include "foundation/time.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/stored_document.h"
#include "ui/editor/document_editor.h"
#include "ui/shell/main_window.h"
#include "ui/widgets/look/qt_text.h"

#include <QLineEdit>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;

class Draft : public ui::test::WindowTest {
protected:
    void type(const char* field, const char* text)
    {
        // setText fires textChanged but neither textEdited nor editingFinished, so what follows
        // from a typed value here must hang on the change of text alone.
        ui::test::child<QLineEdit>(editor_, field)->setText(text);
    }
    static std::string in_days(int days) { return to_iso(add_days(today(), days)); }

    // Must stay above editor_: members are initialised in the order of their declaration, and
    // editor_ binds to the editor that this window has made.
    App window_{{{"Dokumenteditor",
        [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }}}};
    // The cast is to a reference, so a tab of another type ends the test with std::bad_cast
    // instead of leaving a null pointer.
    DocumentEditor& editor_ = dynamic_cast<DocumentEditor&>(*window_.document_editor());
};

TEST_F(Draft, ATemplateHasWhatWasJustSaved)
{
    editor_.new_document("INVOICE");
    editor_.document().change_form([](sales::EditorForm& form) {
        form.doc_number = "RE-1";
        form.positions.front().description = "Anstrich";
        form.positions.front().unit_price = 10;
    });
    ASSERT_TRUE(editor_.save());
    // Changed after the save, so the store still says 10 while the form says 20. The template must
    // come out with 20, which means that it may not be taken from the older stored state.
    editor_.document().change_form([](sales::EditorForm& form) { form.positions.front().unit_price = 20; });
    ui::test::accept_messages([&] { open_as_template(window_, "INVOICE", "RE-1", &window_); });
    EXPECT_EQ(editor_.document().form().positions.front().unit_price, 20);
    // An empty id makes the template a new document, so saving it is not tied to RE-1.
    EXPECT_EQ(editor_.document().form().current_doc_id, "");
}

TEST_F(Draft, ATemplateTellsWhichFilesGoAlong)
{
    editor_.new_document("INVOICE");
    editor_.document().change_form([](sales::EditorForm& form) {
        form.doc_number = "RE-3";
        form.attachments_mode = "SEPARATE";
        form.attachments_list = {"Stunden_Januar.pdf"};
    });
    ASSERT_TRUE(editor_.save());
    ui::test::accept_messages([&] { open_as_template(window_, "INVOICE", "RE-3", &window_); });
    std::vector<std::string> notices;
    for (const auto* notice : window_.findChildren<QLabel*>("message_text"))
        notices.push_back(from_qt(notice->text()));
    // Fixes just the end of the notice, so the words before it may change.
    EXPECT_THAT(notices, testing::Contains(testing::EndsWith("wie in der Vorlage: Stunden_Januar.pdf")));
}

TEST_F(Draft, ATemplateNamesNoInvoiceThatItsSourceCorrected)
{
    editor_.new_document("INVOICE");
    editor_.document().change_form([](sales::EditorForm& form) {
        form.doc_number = "RE-2";
        form.invoice_variant = "CORRECTION_INVOICE";
        form.invoice_preceding_number = "RE-1";
        form.invoice_preceding_date = "2026-04-14";
        // The sentence writes the date as 14.04.2026 while the form holds 2026-04-14. Number and
        // date both have to disappear from it and leave a sentence that still reads well.
        form.text_intro = "wir berichtigen unsere Rechnung RE-1 vom 14.04.2026 wie folgt:";
    });
    ASSERT_TRUE(editor_.save());
    ui::test::accept_messages([&] { open_as_template(window_, "INVOICE", "RE-2", &window_); });
    EXPECT_EQ(editor_.document().form().text_intro, "wir berichtigen unsere Rechnung wie folgt:");
}

TEST_F(Draft, OpensNumberedAndUnsavedWithTheTextsOfItsType)
{
    // An order confirmation that follows from an offer: the link context marks it as a follow-up,
    // so the intro of the offer is dropped while buyer and lines are kept.
    const Json snapshot
        = {{"meta", {{"doc_type", "OC"}, {"workflow_link_context", {{"auto_link_enabled", true}}}}},
            {"doc", {{"document_number", ""}}}, {"buyer", {{"name", "Sandkamp"}, {"customer_number", "K7"}}},
            {"texts", {{"intro_text", "Unser Angebot:"}}},
            {"lines", {{{"description", "Anstrich"}, {"quantity", 2}, {"unit_price", 10}}}}};
    ASSERT_TRUE(editor_.open_draft(snapshot));
    const auto& form = editor_.document().form();
    EXPECT_TRUE(form.doc_number.starts_with("CO-") && form.doc_number.find("-K7-") != std::string::npos)
        << form.doc_number;
    EXPECT_EQ(form.text_intro, "") << "no default texts are wanted, and the offer's do not fit";
    EXPECT_EQ(form.positions.size(), 1);
    EXPECT_EQ(form.current_doc_id, "");
    EXPECT_TRUE(editor_.document().has_active_document());
    EXPECT_TRUE(editor_.document().has_unsaved_changes()) << "it is stored nowhere";
    EXPECT_FALSE(editor_.document().is_saved());
}

TEST_F(Draft, EachBeginsInTheLanguageOfItsCustomer)
{
    // Set away from the settings first, so that the "de" expected below can only come from
    // new_document.
    window_.set_pdf_language("EN");
    editor_.new_document("INVOICE");
    EXPECT_EQ(window_.pdf_language(), "de") << "as in the settings";
    Json order = {{"meta", {{"doc_type", "OC"}, {"workflow_link_context", {{"auto_link_enabled", true}}}}},
        {"settings", {{"pdf_lang", "en"}}}, {"buyer", {{"name", "Smith Ltd"}}}};
    ASSERT_TRUE(editor_.open_draft(order));
    EXPECT_EQ(editor_.document().form().language, "en");

    // Without the link context this is a plain copy, and a copy keeps its own intro text, unlike
    // the follow-up above.
    auto copy = order;
    copy["meta"].erase("workflow_link_context");
    copy["texts"] = {{"intro_text", "Dear all,"}};
    window_.set_pdf_language("DE");
    ASSERT_TRUE(editor_.open_draft(copy));
    EXPECT_EQ(window_.pdf_language(), "en") << "as the letter will be";
    EXPECT_EQ(editor_.document().form().text_intro, "Dear all,");
    window_.set_pdf_language("DE");
    EXPECT_EQ(editor_.document().form().language, "de");

    window_.set_pdf_language("EN");
    // With no language in the snapshot the draft falls back to "de", although the window was just
    // set to EN.
    copy.erase("settings");
    ASSERT_TRUE(editor_.open_draft(copy));
    EXPECT_EQ(window_.pdf_language(), "de") << "of older versions, which wrote no other";
    window_.set_pdf_language("EN");
    editor_.drop_document();
    EXPECT_EQ(window_.pdf_language(), "de") << "the next letter may be a reminder";
}

TEST_F(Draft, DatedLaterItLeavesAsManyDays)
{
    // A reference taken before the document exists. It stays usable because the document changes
    // this one form object rather than handing out another.
    const auto& form = editor_.document().form();
    editor_.new_document("INVOICE");
    type("doc_number", "RE-4");
    type("doc_date", "2026-03-01");
    type("due_date", "2026-03-15");
    type("payment_terms_text", "Zahlbar innerhalb von 14 Tagen ohne Abzug.");
    ASSERT_TRUE(editor_.save());
    // Closed and loaded again, so the distance of 14 days has to be found from the stored dates
    // and not from what was typed in this session.
    editor_.drop_document();
    const auto stored = *window_.repositories().sales_repo()->load_document("INVOICE", "RE-4");
    ASSERT_TRUE(editor_.open_snapshot(stored));
    EXPECT_TRUE(editor_.document().is_saved());
    // Typed in the German notation, yet 12 March plus 14 days gives the ISO date 2026-03-26.
    type("doc_date", "12.03.2026");
    EXPECT_EQ(form.due_date, "2026-03-26");
    type("doc_date", "2026-03-01");
    EXPECT_EQ(form.due_date, "2026-03-15");
    editor_.document().change_form( // in the e-invoice form
        [](sales::EditorForm& changed) { changed.doc_date = "2026-03-05"; });
    EXPECT_EQ(form.due_date, "2026-03-19");
    type("doc_date", "2026-03-01");
    // From 1 to 31 March are 30 days, so the sentence about payment is rewritten to match. From
    // here on the due date is the user's own: moving the document to 12 March leaves it alone and
    // shortens the sentence to 19 days.
    type("payment_due_date", "31.03.2026");
    EXPECT_EQ(form.payment_terms_text, "Zahlbar innerhalb von 30 Tagen ohne Abzug.");
    type("doc_date", "2026-03-12");
    EXPECT_EQ(form.due_date, "31.03.2026") << "typed";
    EXPECT_EQ(form.payment_terms_text, "Zahlbar innerhalb von 19 Tagen ohne Abzug.");
}

TEST_F(Draft, ACopyIsDatedAsANewDocument)
{
    const Json offer = {{"meta", {{"doc_type", "OFFER"}}}};
    const Json invoice = {{"meta", {{"doc_type", "INVOICE"}}},
        {"payment", {{"terms_text", "Zahlbar innerhalb von 14 Tagen ohne Abzug."}}}};
    const auto& form = editor_.document().form();
    ASSERT_TRUE(editor_.open_draft(offer));
    EXPECT_EQ(form.valid_until, "") << "nor has a new one";

    // Switches default dates on and sets the term for payment to 21 days. The 30 days of the offer
    // are not set here and do not follow from the 21.
    window_.repositories().repo()->set_settings(
        {{std::string(settings::DEFAULT_DATES.path), "1"}, {std::string(settings::DUE_DAYS.path), "21"}});
    ASSERT_TRUE(editor_.open_draft(offer));
    EXPECT_EQ(form.valid_until, in_days(30));
    ASSERT_TRUE(editor_.open_draft(invoice));
    EXPECT_EQ(form.due_date, in_days(21));
    EXPECT_EQ(form.payment_terms_text, "Zahlbar innerhalb von 21 Tagen ohne Abzug.");
    // The term moves along with the date: 5 + 21 = 26 days from today.
    type("doc_date", in_days(5).c_str());
    EXPECT_EQ(form.due_date, in_days(26));
    // This sentence lacks the "von" and the full stop of the standard one, so it counts as written
    // by a person, and its 45 days win over the 21 of the settings.
    auto agreed = invoice;
    set_path(agreed, "payment.terms_text", "Zahlbar innerhalb 45 Tagen ohne Abzug");
    ASSERT_TRUE(editor_.open_draft(agreed));
    EXPECT_EQ(form.due_date, in_days(45)) << "as somebody has written";
}

TEST_F(Draft, FollowsItsDateByTheUsersOwnTermHoweverLong)
{
    window_.repositories().repo()->set_settings(
        {{std::string(settings::DEFAULT_DATES.path), "1"}, {std::string(settings::DUE_DAYS.path), "60"}});
    const auto& form = editor_.document().form();
    editor_.new_document("INVOICE");
    type("doc_number", "RE-5");
    type("doc_date", in_days(5).c_str());
    EXPECT_EQ(form.due_date, in_days(65));
    ASSERT_TRUE(editor_.save());
    // Loaded from the store, the invoice still has to keep its 60 days: moved to day 10 it is due
    // on day 70.
    ASSERT_TRUE(
        editor_.open_snapshot(*window_.repositories().sales_repo()->load_document("INVOICE", "RE-5")));
    type("doc_date", in_days(10).c_str());
    EXPECT_EQ(form.due_date, in_days(70));
}
