/*
 * Checks how the main window starts new documents and turns an offer into a follow-up. An offer is
 * saved to the window's database, the integration is asked to convert it, and an editor that only
 * records its calls shows which draft or document type it was given. Modal messages are answered
 * by a timer that must be queued before the call that raises them. Window, editor and integration
 * are built in that order, as each needs the one before.
 */
#include "ui/shell/idle_editor.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"

#include "database/store.h"
#include "foundation/json_access.h"
#include "foundation/settings/named_settings.h"
#include "foundation/time.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/main_window.h"
#include "ui/workflow/editor_integration.h"

#include <QLabel>
#include <QPushButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

class FakeEditor final : public ui::test::IdleEditor {
public:
    using IdleEditor::IdleEditor;

    // One flag answers both questions, so a test that sets unsaved also has an open document.
    bool has_active_document() const override { return unsaved; }
    bool has_unsaved_changes() const override { return unsaved; }
    void new_document(const QString& doc_type) override { started = doc_type; }
    bool open_draft(const Json& snapshot) override
    {
        draft = snapshot;
        return true;
    }

    bool unsaved = false;
    QString started;
    Json draft;
};

class EditorIntegration : public ui::test::WindowTest {
protected:
    // The number is fixed, so saving again replaces the offer with one of another status or other
    // terms. The status is written in all three places where the snapshot carries it.
    void save_offer(const char* status, const char* days_to_pay = "", const char* terms = "")
    {
        Json offer = {{"meta", {{"doc_type", "OFFER"}, {"status", status}}},
            {"doc", {{"document_number", "AN-7"}, {"status", status}}}, {"status", status},
            {"buyer", {{"name", "Sandkamp"}}}, {"payment", {{"terms_text", terms}}},
            {"terms", {{"payment", {{"days", days_to_pay}}}}}};
        window_.repositories().sales_repo()->save_document_snapshot(offer);
    }

    // Answers the one message that must come up.
    void answer(const char* button, const QString& expected)
    {
        // A modal message blocks its caller and runs its own event loop, in which this timer
        // fires. Started after the call, it would come too late and the test would hang.
        QTimer::singleShot(0, &window_, [=] {
            auto* message = QApplication::activeModalWidget();
            ASSERT_TRUE(message);
            EXPECT_TRUE(ui::test::child<QLabel>(*message, "message_text")->text().contains(expected));
            ui::test::child<QPushButton>(*message, button)->click();
        });
    }

    App window_{{{"Dokumenteditor", [](AppContext&, QWidget* parent) { return new FakeEditor(parent); }}}};
    // The cast to a reference throws if the window holds another kind of editor, so a page
    // registered under the wrong name shows up at once.
    FakeEditor& editor_ = dynamic_cast<FakeEditor&>(*window_.document_editor());
    DocumentEditorIntegration integration_{window_};
};

}

TEST_F(EditorIntegration, ConvertsAFinalOfferOnly)
{
    save_offer("DRAFT");
    answer("message_ok", "„Final“");
    EXPECT_FALSE(integration_.create_from_template_with_status_validation("OFFER", "AN-7", "OC"));
    EXPECT_TRUE(editor_.draft.is_null());

    save_offer("FINAL");
    // No answer is queued here: a final offer must convert without asking anything.
    EXPECT_TRUE(integration_.create_from_template_with_status_validation("OFFER", "AN-7", "OC"));
    EXPECT_EQ(text_at(editor_.draft, "meta.doc_type"), "OC");
    EXPECT_EQ(text_at(editor_.draft, "reference.source_offer_id"), "AN-7");

    // AN-8 was not saved, so this message is about loading and not about the status.
    answer("message_ok", "konnte nicht geladen werden");
    EXPECT_FALSE(integration_.create_from_template_with_status_validation("OFFER", "AN-8", "OC"));
}

TEST_F(EditorIntegration, AnInvoiceIsDueAsAgreedOrByTheUsersOwnTerm)
{
    // The user's own term, which should count only when the offer agrees on nothing.
    window_.repositories().repo()->set_settings({{std::string(settings::DUE_DAYS.path), "30"}});
    const struct {
        const char* agreed;
        const char* terms;
        int days; // 0: the invoice names no day
        // "21 Tage" gives the day count and a standard sentence. "sofort" has no number, so it is
        // kept as the text and no due date is set. The 45 days are read out of the offer's own
        // sentence, which stays as it was, even without a full stop.
        const char* named;
    } cases[] = {{"", "", 30, "Zahlbar innerhalb von 30 Tagen ohne Abzug."},
        {"21 Tage", "", 21, "Zahlbar innerhalb von 21 Tagen ohne Abzug."}, {"sofort", "", 0, "sofort"},
        {"", "Zahlbar innerhalb 45 Tagen ohne Abzug", 45, "Zahlbar innerhalb 45 Tagen ohne Abzug"}};
    for (const auto& [agreed, terms, days, named] : cases) {
        save_offer("FINAL", agreed, terms);
        ASSERT_TRUE(integration_.create_from_template_with_status_validation("OFFER", "AN-7", "INVOICE"));
        EXPECT_EQ(text_at(editor_.draft, "invoice.due_date"), days ? to_iso(add_days(today(), days)) : "");
        EXPECT_EQ(text_at(editor_.draft, "payment.terms_text"), named);
    }
}

TEST_F(EditorIntegration, LeavesUnsavedWorkAloneUnlessTheUserLetsItGo)
{
    save_offer("FINAL");
    editor_.unsaved = true;
    // Cancel stops the conversion before the editor is given anything.
    answer("message_cancel", "ungespeicherte Änderungen");
    EXPECT_FALSE(integration_.create_from_template_with_status_validation("OFFER", "AN-7", "OC"));
    EXPECT_TRUE(editor_.draft.is_null());
    // The flag is still set, so the question comes again for a new document. Answering No gives up
    // the changes and goes on.
    answer("message_no", "ungespeicherte Änderungen");
    EXPECT_TRUE(integration_.open_new_document("OFFER"));
    EXPECT_EQ(editor_.started, "OFFER");
}
