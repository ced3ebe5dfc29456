/*
 * Saves presets from the document editor in a window and checks what they put into later
 * documents. Each test changes the form of a fresh invoice, stores it through save_as(), opens
 * another document and loads the preset there. It then compares the form, or the text of the
 * messages that came up on the way. Later steps load what earlier ones saved, so the order of
 * calls within a test matters.
 */
#include "answers.h"

#include "ui/editor/document_editor.h"
#include "ui/editor/presets.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"

#include <QLineEdit>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::accept_messages;
using orvedo::ui::test::child;
using testing::HasSubstr;

namespace {

class Presets : public ui::test::WindowTest {
protected:
    Presets() { editor_.new_document("INVOICE"); }

    // Saves under a new name; answers what was asked on the way.
    template <class Save>
    std::string save_as(const char* name, Save save)
    {
        // Queued before save() runs, because that call does not return while its modal dialog is
        // open; the timer fires in the dialog's own event loop. A failed ASSERT_TRUE leaves this
        // lambda, not the test.
        QTimer::singleShot(0, &window_, [name] {
            auto* dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            child<QLineEdit>(*dialog, "new_name")->setText(name);
            child<QPushButton>(*dialog, "save")->click();
        });
        return accept_messages([&] { save(editor_.document()); });
    }

    App window_{{{"Dokumenteditor",
        [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }}}};
    // Refers into window_, so it has to be declared after it.
    DocumentEditor& editor_ = dynamic_cast<DocumentEditor&>(*window_.document_editor());
};

}

TEST_F(Presets, FillTheFormOfTheNextDocument)
{
    editor_.document().change_form([](sales::EditorForm& form) { form.terms_delivery = "Frei Haus"; });
    EXPECT_EQ(save_as("Werkstatt", save_preset), "");
    editor_.new_document("INVOICE");
    load_preset(editor_.document(), "Werkstatt");
    EXPECT_EQ(editor_.document().form().terms_delivery, "Frei Haus");
    editor_.document().change_form([](sales::EditorForm& form) { form.doc_number = "RE-1"; });
    EXPECT_THAT(accept_messages([&] { load_preset(editor_.document(), "Werkstatt"); }),
        HasSubstr("ersetzt Kunde, Texte"));
    // The name differs from the stored one in case alone and must still count as the same preset.
    EXPECT_THAT(save_as("werkstatt", save_preset), HasSubstr("wirklich überschreiben"));
    EXPECT_THAT(accept_messages([&] { load_preset(editor_.document(), "../Werkstatt"); }),
        HasSubstr("existiert nicht"));
}

// It was made of an order's invoice.
TEST_F(Presets, NameTheDaysOfTheDocumentInTheirTerms)
{
    editor_.document().change_form([](sales::EditorForm& form) {
        form.payment_terms_text = "Zahlbar innerhalb von 14 Tagen ohne Abzug.";
    });
    save_as("Wartung", save_preset);
    editor_.new_document("INVOICE");
    load_preset(editor_.document(), "Wartung");
    editor_.document().change_form([](sales::EditorForm& form) {
        form.doc_date = "2026-03-01";
        form.due_date = "2026-03-31";
    });
    // The preset was saved with 14 days, but 1 March to 31 March makes 30, and the sentence has to
    // follow the dates set after loading.
    EXPECT_EQ(editor_.document().form().payment_terms_text, "Zahlbar innerhalb von 30 Tagen ohne Abzug.");
}

TEST_F(Presets, SayWhenToPayUnlessTheDayWasTyped)
{
    editor_.document().change_form(
        [](sales::EditorForm& form) { form.payment_terms_text = "Zahlbar innerhalb 30 Tagen ohne Abzug"; });
    save_as("Stammkunde", save_preset);
    for (const bool is_typed : {false, true}) {
        editor_.new_document("INVOICE");
        editor_.document().change_form([](sales::EditorForm& form) {
            form.doc_date = "2026-03-01";
            form.due_date = "2026-03-15";
        });
        // The due date present at this call gives way to the preset: 1 March plus 30 days is 31
        // March. One changed afterwards, as in the second round, stays at 20 March.
        editor_.document().count_dates();
        if (is_typed)
            editor_.document().change_form([](sales::EditorForm& form) { form.due_date = "2026-03-20"; });
        accept_messages([&] { load_preset(editor_.document(), "Stammkunde"); });
        EXPECT_EQ(editor_.document().form().due_date, is_typed ? "2026-03-20" : "2026-03-31");
    }
}

TEST_F(Presets, OfPositionsNeedPositions)
{
    EXPECT_THAT(accept_messages([&] { save_positions_preset(editor_.document()); }),
        HasSubstr("Keine Positionen zum Speichern"));
    editor_.document().change_form(
        [](sales::EditorForm& form) { form.positions[0].description = "Anfahrt"; });
    save_as("Standard", save_positions_preset);
    // Saved from an invoice and loaded into an offer: the positions have to carry over between
    // kinds of document.
    editor_.new_document("OFFER");
    load_positions_preset(editor_.document(), "Standard");
    EXPECT_EQ(editor_.document().form().positions[0].description, "Anfahrt");
}
