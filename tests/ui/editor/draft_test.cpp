#include "answers.h"
#include "ui/shell/window_test.h"

#include "foundation/json_access.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/stored_document.h"
#include "ui/editor/document_editor.h"
#include "ui/shell/main_window.h"
#include "ui/widgets/look/qt_text.h"

using namespace orvedo;
using namespace orvedo::ui;

class Draft : public ui::test::WindowTest {
protected:
    App window_{{{"Dokumenteditor",
        [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }}}};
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
    editor_.document().change_form([](sales::EditorForm& form) { form.positions.front().unit_price = 20; });
    ui::test::accept_messages([&] { open_as_template(window_, "INVOICE", "RE-1", &window_); });
    EXPECT_EQ(editor_.document().form().positions.front().unit_price, 20);
    EXPECT_EQ(editor_.document().form().current_doc_id, "");
}

TEST_F(Draft, ATemplateNamesNoInvoiceThatItsSourceCorrected)
{
    editor_.new_document("INVOICE");
    editor_.document().change_form([](sales::EditorForm& form) {
        form.doc_number = "RE-2";
        form.invoice_variant = "CORRECTION_INVOICE";
        form.invoice_preceding_number = "RE-1";
        form.invoice_preceding_date = "2026-04-14";
        form.text_intro = "wir berichtigen unsere Rechnung RE-1 vom 14.04.2026 wie folgt:";
    });
    ASSERT_TRUE(editor_.save());
    ui::test::accept_messages([&] { open_as_template(window_, "INVOICE", "RE-2", &window_); });
    EXPECT_EQ(editor_.document().form().text_intro, "wir berichtigen unsere Rechnung wie folgt:");
}

TEST_F(Draft, OpensNumberedAndUnsavedWithTheTextsOfItsType)
{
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
    window_.set_pdf_language("EN");
    editor_.new_document("INVOICE");
    EXPECT_EQ(window_.pdf_language(), "de") << "as in the settings";
    Json order = {{"meta", {{"doc_type", "OC"}, {"workflow_link_context", {{"auto_link_enabled", true}}}}},
        {"settings", {{"pdf_lang", "en"}}}, {"buyer", {{"name", "Smith Ltd"}}}};
    ASSERT_TRUE(editor_.open_draft(order));
    EXPECT_EQ(editor_.document().form().language, "en");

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
    copy.erase("settings");
    ASSERT_TRUE(editor_.open_draft(copy));
    EXPECT_EQ(window_.pdf_language(), "de") << "of older versions, which wrote no other";
    window_.set_pdf_language("EN");
    editor_.drop_document();
    EXPECT_EQ(window_.pdf_language(), "de") << "the next letter may be a reminder";
}
