/*
 * Runs a real DocumentEditor on a real sales repository and checks the form, the stored snapshots
 * and what the user is told. A test usually fills the form with start_invoice or
 * start_complete_invoice, works on widgets by object name or on the document directly, and reads
 * the result back through the repository. A message blocks the call that raises it, so its answer
 * is queued beforehand with answer() or answer_with_number(); the texts answered by answer()
 * gather in messages_, while notices are found in app_. Fakes take the places of the neighbouring
 * tabs in app_.tabs.
 */
#include "ui/shell/fake_app.h"
#include "ui/widgets/application.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/legacy/core_files.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/time.h"
#include "parties/customers.h"
#include "pdf/export/attachment_store.h"
#include "pdf/letter/specification_page.h"
#include "sales/form/preset_files.h"
#include "sales/rules/draft.h"
#include "sales/rules/numbering.h"
#include "sales/store/recovery_copies.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/contacts_access.h"
#include "ui/contracts/invoice_hand_over.h"
#include "ui/contracts/letter_look.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/load.h"
#include "ui/editor/presets.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QComboBox>
#include <QCompleter>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTest>
#include <QTimer>
#include <future>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// Plays the tab that holds the customer and company forms. It keeps the parties in plain memory
// and tells the editor about a choice. Tests put its address into app_.tabs and take it out again
// at their end, since the object lives on their stack.
class FakeMasterData final : public QWidget, public PartyAccess {
public:
    const sales::PartyForms& party_forms() const override { return forms; }
    void set_party_forms(const sales::PartyForms& changed) override { forms = changed; }
    std::vector<parties::PartyEntry> customers() const override
    {
        // One name is the beginning of another on purpose: "holt" fits two entries, while
        // "holtmoor" is one of them exactly.
        return parties::labelled(
            {{{.name = "Holtmoor Logistik"}}, {{.name = "Holtmoor"}}, {{.name = "Sandkamp Architekten"}}});
    }
    std::vector<parties::PartyEntry> companies() const override { return {}; }
    void select_customer(const parties::PartyKey& customer) override
    {
        // The editor is told after the new buyer is in place and gets the forms as they were
        // before, so that it can tell old from new. The endpoint is derived from the name,
        // "rechnung@Holtmoor" for instance, which shows whose value ended up in the document.
        const auto before = forms;
        parties::Customer buyer{.name = customer.name, .endpoint_id = "rechnung@" + customer.name};
        fill_buyer(forms, buyer);
        editor.on_customer_chosen(before);
    }
    void select_company(const parties::PartyKey&) override { }
    void show_own_forms() override { ++reloads; }
    void show_customer_form() override { }
    void show_company_form() override { }
    void on_customers_stored(const parties::PartyKey&) override { }

    explicit FakeMasterData(DocumentEditor& editor) : editor(editor) { }

    DocumentEditor& editor;
    sales::PartyForms forms;
    // Counts the calls of show_own_forms, by which a test sees that a new document asked for the
    // own forms again.
    int reloads = 0;
};

// Keeps the requested views in the order of the calls and ignores everything else. An empty list
// therefore proves that a hand-over was refused before it reached the tab.
class FakeEInvoiceTab final : public QWidget, public EInvoiceAccess {
public:
    void open_view(EInvoiceView view) override { views.push_back(view); }
    void validate_file(const std::filesystem::path&, bool) override { }
    void show_findings(const einvoice::ZugferdFindings&) override { }
    bool open_received(const std::string&) override { return false; }
    void open_bundle_window() override { }
    void open_pack_window() override { }

    std::vector<EInvoiceView> views;
};

// The order of the members matters: editor_ is constructed with app_, so app_ is declared first
// and outlives it. prompts_ comes last and is destroyed first, so its handler cannot fire into
// members that are already gone.
class DocumentEditorTest : public ui::test::WidgetTest {
protected:
    DocumentEditorTest()
        : app_(data_.root() / "test.db"), repository_(std::make_shared<sales::SalesRepository>()),
          editor_(app_)
    {
        // The application gets the same repository object that the test holds, so what the editor
        // saves can be read back through repository_ at once.
        app_.repositories().rebind(app_.store, repository_);
        app_.tabs["Dokumenteditor"] = &editor_;
        editor_.resize(1400, 900);
        // The window is really shown because several tests send keys and check the focus, which
        // needs an active window.
        editor_.show();
    }

    // Presses these buttons of the messages that come next, by their object names.
    void answer(QStringList buttons)
    {
        // Says how many presses are still to come. Each further round sets it anew from the
        // buttons that are left, so repeated waiting does not count twice.
        awaited_ = int(buttons.size());
        // The timer fires in the event loop of the message itself, since the call that opened it
        // has not returned yet. That is why answer() comes before the action that asks. Without a
        // fitting message it queues itself again, so it waits as long as the event loop runs.
        QTimer::singleShot(0, &editor_, [this, buttons]() mutable {
            auto* message = QApplication::activeModalWidget();
            if (!message || !message->findChild<QWidget*>(buttons.front()))
                return answer(buttons); // what is asked is still worked out beside the window
            const auto name = buttons.takeFirst();
            --awaited_;
            if (const auto* text = message->findChild<QLabel*>("message_text"))
                messages_ << text->text();
            // The rest is queued before the click, because the click may lead on to the next
            // message and not come back here until that is answered.
            if (!buttons.isEmpty())
                answer(buttons);
            child<QAbstractButton>(*message, name.toLatin1())->click();
        });
    }

    void type(const char* field, const QString& text) { child<QLineEdit>(editor_, field)->setText(text); }
    void click(const char* button) { child<QAbstractButton>(editor_, button)->click(); }
    QString title()
    {
        // Pending events run first, so a title that is refreshed later than the change itself is
        // already on the label.
        QApplication::processEvents();
        return child<QLabel>(editor_, "document_title")->text();
    }

    void start_invoice(const QString& number)
    {
        // new_document comes first because the parties and the number belong to the form that it
        // starts. Nothing is saved here. One position at 14.50 with 19 % gives 17.26 gross, a
        // figure that the totals are checked against. Addresses and the service date are left out,
        // so this invoice is not yet fit for "Final".
        editor_.new_document("INVOICE");
        sales::PartyForms parties;
        parties.buyer.name = "Müller & Söhne";
        parties.company.name = "Malerbetrieb Groß";
        editor_.document().set_parties(parties);
        type("doc_number", number);
        editor_.document().change_form([](sales::EditorForm& form) {
            form.doc_date = "2026-04-14";
            form.positions.front().description = "Wände spachteln";
            form.positions.front().unit_price = 14.5;
            form.positions.front().tax_rate = 19.0;
        });
    }

    // Nothing is missing for "Final".
    void start_complete_invoice(const QString& number)
    {
        start_invoice(number);
        // Begins with the parties already in the document, so both names stay and just the address
        // and the VAT number are added.
        auto parties = editor_.document().parties();
        parties.company.street = parties.buyer.street = "Hafenstr.";
        parties.company.postcode = parties.buyer.postcode = "24103";
        parties.company.city = parties.buyer.city = "Kiel";
        parties.company.vat_id = "DE123456789";
        editor_.document().set_parties(parties);
        type("service_date", "2026-04-10");
    }

    void choose_status(const char* status)
    {
        auto* list = child<QComboBox>(editor_, "status");
        list->setCurrentIndex(list->findData(status));
        // Qt sends activated for a choice of the user and not for setCurrentIndex, so without this
        // line the editor would not notice the new status.
        emit list->activated(list->currentIndex());
    }

    std::string stored(const std::string& number, const char* path)
    {
        // Looks under the type of the document that is open now, so a test must not switch the
        // type before it asks for a number of the former one. A document that is not stored gives
        // an empty text.
        const auto document = repository_->load_document(editor_.document().form().current_doc_type, number);
        return document ? text_at(*document, path) : std::string();
    }

    // Answers the question for another number.
    void answer_with_number(const char* button, const QString& number, const QStringList& then = {})
    {
        // Drops the handler of an earlier call. Otherwise both would run at every tick, and the
        // former number could be typed into the new prompt.
        prompts_.disconnect();
        // Looks every 10 ms at the modal window on top. A window with a field "answer" takes the
        // number; before that, a question with the given button has it pressed, which leads to the
        // number prompt. Other windows are left alone, so the order of question and prompt need
        // not be known here.
        QObject::connect(&prompts_, &QTimer::timeout, [=, this] {
            auto* prompt = QApplication::activeModalWidget();
            auto* field = prompt ? prompt->findChild<QLineEdit*>("answer") : nullptr;
            if (field) {
                // Stopped before "ok" so that later messages are not pressed with the same button;
                // those belong to the list in then.
                prompts_.stop();
                field->setText(number);
                if (!then.isEmpty())
                    answer(then);
                child<QAbstractButton>(*prompt, "ok")->click();
            } else if (prompt && prompt->findChild<QAbstractButton*>(button))
                child<QAbstractButton>(*prompt, button)->click();
        });
        prompts_.start(10);
    }

    ui::test::FakeApp app_;
    std::shared_ptr<sales::SalesRepository> repository_;
    DocumentEditor editor_;
    QStringList messages_;
    // A member and not a local, because it has to go on ticking after answer_with_number has
    // returned, during the save that the test starts next.
    QTimer prompts_;
};

}

TEST_F(DocumentEditorTest, EveryFieldSurvivesSavingAndLoading)
{
    start_invoice("RE-1");
    ASSERT_TRUE(editor_.save());
    // These fields need a value of a certain form. The comparison after loading is by text, so
    // numbers are written just as the form shows them again, "30.0" and not "30". The document
    // number stays as it was stored.
    const std::map<QString, QString> special{{"doc_number", "RE-1"}, {"payment_card_pan", "4321"},
        {"terms_payment_days", "14"}, {"terms_payment_advance_percent", "30.0"}};
    std::map<QString, QString> typed;
    int day = 1;
    for (auto* area : {child(editor_, "document_form")}) {
        for (auto* field : area->findChildren<QLineEdit*>()) {
            const auto name = field->objectName();
            // Unnamed fields and Qt's inner ones, whose names begin with "qt_", cannot be found
            // again by name. The position lines repeat their names from line to line; they are
            // compared as a whole at the end.
            if (name.isEmpty() || name.startsWith("qt_") || child(editor_, "positions")->isAncestorOf(field))
                continue;
            // Dates are recognised by the field's name. Every one gets a day of its own,
            // 2026-05-01, 2026-05-02 and so on, so two fields that were swapped on the way would
            // show.
            const bool is_date = name.contains("date") || name.startsWith("valid") || name.contains("period");
            const auto text = special.contains(name) ? special.at(name)
                : is_date                            ? QString("2026-05-%1").arg(day++, 2, 10, QChar('0'))
                                                     : "Inhalt von " + name;
            field->setText(text);
            typed[name] = text;
            // The number is excepted because it is set to the text that it already has, which need
            // not count as a change.
            EXPECT_TRUE(name == "doc_number" || editor_.document().state().dirty) << name.toStdString();
        }
        for (auto* field : area->findChildren<QPlainTextEdit*>())
            if (field->objectName().startsWith("text_") || field->objectName() == "terms_warranty") {
                // Two lines, so that a lost line break would be noticed as well.
                field->setPlainText("Zeile 1\nvon " + field->objectName());
                typed[field->objectName()] = field->toPlainText();
            }
    }
    // Guards the loops above: if the fields were no longer found, there would be nothing to
    // compare and the test would pass for nothing.
    EXPECT_GT(typed.size(), 55u);
    // Two fields show the same value: the one typed last counts. Only offers are valid until a day.
    QApplication::processEvents();
    for (const auto* name : {"due_date", "payment_due_date", "reference", "reference_internal"})
        typed[name] = child<QLineEdit>(editor_, name)->text();
    EXPECT_EQ(typed["due_date"], typed["payment_due_date"]);
    typed.erase("valid_until");

    answer({"message_ok"}); // replace the stored document
    ASSERT_TRUE(editor_.save());
    // Taken before closing, since the form is gone afterwards. Closing and opening again makes
    // sure that the values below come from the stored snapshot and are not just left in the
    // widgets.
    const auto saved = editor_.document().form();
    ASSERT_TRUE(close_open_document(editor_.document()));
    EXPECT_EQ(title(), "Kein Dokument geöffnet");
    ASSERT_TRUE(editor_.open_snapshot(*repository_->load_document("INVOICE", "RE-1")));
    for (const auto& [name, text] : typed) {
        const auto* line = editor_.findChild<QLineEdit*>(name);
        const auto shown
            = line ? line->text() : child<QPlainTextEdit>(editor_, name.toLatin1())->toPlainText();
        EXPECT_EQ(shown.toStdString(), text.toStdString()) << name.toStdString();
    }
    EXPECT_EQ(editor_.document().form().positions, saved.positions);
    EXPECT_TRUE(editor_.document().is_saved());
}

TEST_F(DocumentEditorTest, SaysWhatIsOpenAndWhetherItIsSaved)
{
    EXPECT_EQ(title(), "Kein Dokument geöffnet");
    for (const auto* command : {"create_pdf", "save_document", "close_document", "more_commands"})
        EXPECT_FALSE(child(editor_, command)->isEnabled()) << command;
    EXPECT_FALSE(child(editor_, "document_form")->isEnabled());
    click("new_document");
    // A new document that nobody has touched carries no asterisk. It appears with the first input,
    // here the number, which also takes the place of "NEU".
    EXPECT_EQ(title(), "Rechnung NEU");
    type("doc_number", "RE-7");
    EXPECT_EQ(title(), "Rechnung RE-7 *");
    auto* variant = child<QComboBox>(editor_, "invoice_variant");
    variant->setCurrentIndex(1);
    emit variant->activated(1);
    EXPECT_EQ(title(), "Abschlagsrechnung RE-7 *");
}

TEST_F(DocumentEditorTest, ClosingAsksOnlyForWorkThatWouldBeLost)
{
    editor_.new_document("OFFER");
    // A date alone is not worth a question. No answer is queued here, so a question would block
    // the test.
    type("doc_date", "2026-01-20");
    EXPECT_TRUE(close_open_document(editor_.document()));

    // Cancel keeps the document open, "no" closes it without storing, "ok" stores and closes it.
    // Where writing is not allowed, "ok" must not close it, or the work would be lost. The one
    // case that stores RE-5 is the last, so that the others can expect the number to be free.
    struct {
        const char* button;
        bool may_write;
        bool closed;
        bool stored;
    } cases[] = {{"message_cancel", true, false, false}, {"message_ok", false, false, false},
        {"message_no", true, true, false}, {"message_ok", true, true, true}};
    for (const auto& [button, may_write, closed, stored] : cases) {
        start_invoice("RE-5");
        app_.writable = may_write;
        answer({button});
        EXPECT_EQ(close_open_document(editor_.document()), closed) << button;
        EXPECT_EQ(editor_.document().has_active_document(), !closed);
        EXPECT_EQ(repository_->document_exists("INVOICE", "RE-5"), stored);
    }
}

TEST_F(DocumentEditorTest, ACorrectedNumberLeavesTheFormerDraftNotUnnoticed)
{
    start_invoice("RE-1");
    ASSERT_TRUE(editor_.save());
    // The first save has no former number to speak of. The second stores the same draft as RE-2,
    // and the user has to hear about RE-1.
    EXPECT_FALSE(app_.notices.last().contains("bisherigen Nummer"));
    type("doc_number", "RE-2");
    ASSERT_TRUE(editor_.save());
    EXPECT_TRUE(app_.notices.last().contains("Unter der bisherigen Nummer RE-1"))
        << qPrintable(app_.notices.last());
}

TEST_F(DocumentEditorTest, ASaveThatHasToWaitLeavesTheWindowAlive)
{
    start_invoice("RE-1");
    auto other = database::open_connection(repository_->db_path(), database::Access::write);
    // Takes SQLite's write lock at once, so the editor's save has to wait until the other thread
    // commits after half a second. The future is declared after the connection and waits for its
    // task when destroyed, so the connection outlives the thread that uses it.
    other.exec("BEGIN IMMEDIATE");
    const auto released = std::async(std::launch::async, [&other] {
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        other.exec("COMMIT");
    });
    int beats = 0;
    QTimer pulse;
    QObject::connect(&pulse, &QTimer::timeout, [&beats] { ++beats; });
    pulse.start(10);
    EXPECT_TRUE(editor_.save());
    // The pulse can tick during the save just if the event loop goes on running. Some 50 beats fit
    // into the 500 ms, so more than 3 leaves room for a slow machine while a blocked window would
    // still be found out.
    EXPECT_GT(beats, 3);
}

TEST_F(DocumentEditorTest, AMissingNumberIsGeneratedWhenTheUserWants)
{
    start_invoice("");
    // Cancelling the offer to generate a number means that the save is off. With "ok" the number
    // is generated and the save goes on with it.
    answer({"message_cancel"});
    EXPECT_FALSE(editor_.save());
    answer({"message_ok"});
    ASSERT_TRUE(editor_.save());
    const auto first = editor_.document().form().doc_number;
    EXPECT_TRUE(repository_->document_exists("INVOICE", first));

    start_invoice("");
    click("generate_number");
    EXPECT_NE(editor_.document().form().doc_number, first);
    type("doc_date", "31.12.2024");
    // setText does not send editingFinished, so it is sent by hand, as when the user leaves the
    // field. The generated number then has to follow the year of the new date.
    emit child<QLineEdit>(editor_, "doc_date")->editingFinished();
    EXPECT_TRUE(editor_.document().form().doc_number.starts_with("RE-2024"));

    // Left open over New Year without a date.
    editor_.document().change_form([](sales::EditorForm& form) { form.doc_date.clear(); });
    // The save fills in today's date. The number still says 2024 and has to be replaced by one of
    // this year before the document is stored.
    ASSERT_TRUE(editor_.save());
    EXPECT_TRUE(editor_.document().form().doc_number.starts_with("RE-" + to_iso(today()).substr(0, 4)));

    start_invoice("");
    click("generate_number");
    // Here the date changes without its field, so no editingFinished announces it. The save itself
    // has to notice that the year in the number no longer fits.
    editor_.document().change_form( // in the e-invoice form
        [](sales::EditorForm& form) { form.doc_date = "2025-12-31"; });
    ASSERT_TRUE(editor_.save());
    EXPECT_TRUE(editor_.document().form().doc_number.starts_with("RE-2025"));
}

TEST_F(DocumentEditorTest, ATemplateWithoutACounterNamesTheNumberThatIsTaken)
{
    // A template without variables gives the same number every time. With FEST stored, the next
    // generated number is taken already, and after the message the editor falls back to one that
    // starts with "RE-".
    ASSERT_TRUE(sales::shared_numbering().set_template("invoice", "FEST"));
    start_invoice("FEST");
    ASSERT_TRUE(editor_.save());
    start_invoice("");
    answer({"message_ok"});
    click("generate_number");
    EXPECT_TRUE(messages_.join("").contains("Die generierte Nummer 'FEST' existiert bereits."));
    EXPECT_TRUE(editor_.document().form().doc_number.starts_with("RE-"))
        << editor_.document().form().doc_number;

    // Only another day asks for another number, and once.
    int questions = 0;
    // Answers whatever comes up and counts it. answer() would not do, since it waits for a fixed
    // number of messages and none is expected at first.
    QTimer prompts;
    QObject::connect(&prompts, &QTimer::timeout, [&] {
        if (auto* message = QApplication::activeModalWidget()) {
            ++questions;
            child<QAbstractButton>(*message, "message_ok")->click();
        }
    });
    prompts.start(10);
    click("due_in_14_days");
    auto* day = child<QLineEdit>(editor_, "doc_date");
    editor_.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor_));
    day->setFocus();
    // Entering and leaving the field ends an editing too, although nothing was changed; this must
    // not raise a question.
    child(editor_, "service_date")->setFocus();
    EXPECT_EQ(questions, 0);
    day->setFocus();
    day->selectAll();
    // Return ends the editing, and the question that opens then takes the focus away, which can
    // end it a second time. It must still be asked just once.
    QTest::keyClicks(day, "31.12.2024\r");
    EXPECT_EQ(questions, 1);
    // The shared numbering outlives this test, so it is dropped here and the fixed template is not
    // handed on to the next one.
    sales::reset_numbering_cache();
}

TEST_F(DocumentEditorTest, AFailedSaveIsOfferedAtTheNextStartAndLogin)
{
    const auto start = [&] {
        answer({"message_ok"});
        editor_.on_started();
    };
    // After a login the offer comes from the event loop, once on_team_changed has returned. The
    // answer can therefore be queued afterwards, and processEvents runs them both.
    const auto log_in = [&] {
        app_.team.auth.user_id = "1";
        app_.team.auth.role = "editor";
        editor_.on_team_changed();
        answer({"message_ok"});
        QCoreApplication::processEvents();
    };
    for (const auto& [number, come_back] :
        {std::pair<const char*, std::function<void()>>("RE-8", start), {"RE-9", log_in}}) {
        {
            auto db = database::open_connection(repository_->db_path(), database::Access::write);
            // Every insert into snapshots fails now, as on a full disk, while opening and reading
            // still work. The trigger is dropped before the document comes back, so the later save
            // can succeed.
            db.exec(
                "CREATE TRIGGER full BEFORE INSERT ON snapshots BEGIN SELECT RAISE(ABORT, 'disk full'); END");
            start_invoice(number);
            answer({"message_ok", "message_ok"});
            EXPECT_FALSE(editor_.save());
            db.exec("DROP TRIGGER full");
        }
        // An empty document takes the place of the failed one, so its number can come back from
        // the recovery copy and from nowhere else.
        editor_.new_document("INVOICE");
        come_back();
        EXPECT_EQ(editor_.document().form().doc_number, number);
        EXPECT_TRUE(editor_.document().has_unsaved_changes());
        EXPECT_EQ(sales::recovery_copies(*repository_).size(), 1u) << "it is still not saved";

        // RE-8 is saved as RE-8-neu, and the copy has to go all the same. The second round relies
        // on this: its count of 1 must mean the copy of RE-9 alone.
        type("doc_number", QString(number) + "-neu");
        ASSERT_TRUE(editor_.save());
        EXPECT_TRUE(sales::recovery_copies(*repository_).empty()) << "settled, whatever it is called now";
    }
}

TEST_F(DocumentEditorTest, AnotherDocumentIsNeverReplacedUnasked)
{
    start_invoice("RE-1");
    ASSERT_TRUE(editor_.save());
    // A new document that happens to bear the stored number, not the stored one opened again.
    // Saving it would overwrite another document, so it has to ask.
    start_invoice("RE-1");
    answer({"message_cancel"});
    EXPECT_FALSE(editor_.save());

    // "No" declines the replacement and leads to the prompt, where RE-2 is entered. The number has
    // to arrive inside the snapshot as well, not just in the key under which it is stored.
    answer_with_number("message_no", "RE-2");
    EXPECT_TRUE(editor_.save());
    EXPECT_EQ(editor_.document().form().current_doc_id, "RE-2");
    const auto stored = repository_->load_document("INVOICE", "RE-2");
    EXPECT_EQ((*stored)["invoice"]["number"], "RE-2");
}

TEST_F(DocumentEditorTest, CtrlSAndEnterSaveADraftAgain)
{
    start_invoice("RE-1");
    ASSERT_TRUE(editor_.save());
    QTest::qWait(1); // the former lines go
    editor_.activateWindow(); // again, after a progress
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor_));
    auto* description = child<QPlainTextEdit>(editor_, "description");
    description->setFocus();
    QTest::keyClicks(description, "Decken und ");
    const auto typed = description->toPlainText();
    // Queued, so it arrives while Ctrl+S is being handled and the save lets events through, like
    // an Enter hit right after it. It must not put a line break into the description, which is
    // compared with the text from before.
    QTimer::singleShot(0, description, [&] { QTest::keyClick(description, Qt::Key_Return); });
    // No question is expected for a draft that is saved again. Should one come up, it is
    // cancelled, so the test fails at the next check and does not hang.
    QTimer look;
    QObject::connect(&look, &QTimer::timeout, [] {
        if (auto* question = QApplication::activeModalWidget())
            child<QAbstractButton>(*question, "message_cancel")->click();
    });
    look.start(1);
    QTest::keyClick(description, Qt::Key_S, Qt::ControlModifier);
    EXPECT_TRUE(editor_.document().is_saved());
    EXPECT_EQ(description->toPlainText(), typed);
}

TEST_F(DocumentEditorTest, FinalIsWhatIsSavedWithIt)
{
    start_invoice("RE-1");
    ASSERT_TRUE(editor_.save());
    start_complete_invoice("RE-1");
    type("reference", "Meine");
    // Three windows in turn: the question about RE-1 is declined, the prompt takes RE-2, and "ok"
    // confirms what follows. The status has to end up with the new number, and RE-1 remains the
    // draft that it was.
    answer_with_number("message_no", "RE-2", {"message_ok"});
    choose_status("FINAL");
    EXPECT_EQ(stored("RE-1", "meta.status"), "DRAFT") << "the other customer's";
    EXPECT_EQ(stored("RE-2", "meta.status"), "FINAL");
    EXPECT_EQ(editor_.document().form().status, "FINAL");
    EXPECT_TRUE(editor_.document().is_saved());

    // start_invoice leaves the addresses out, so "Final" is refused. Nothing may be stored then,
    // not even as a draft, and the list has to go back to the former status.
    start_invoice("RE-3");
    answer({"message_ok"});
    choose_status("FINAL");
    EXPECT_TRUE(messages_.last().contains("Anschrift des Kunden"));
    EXPECT_FALSE(repository_->document_exists("INVOICE", "RE-3")) << "both or none";
    EXPECT_EQ(child<QComboBox>(editor_, "status")->currentData(), "DRAFT");
}

TEST_F(DocumentEditorTest, ADraftNeverTakesThePlaceOfAnAcceptedOffer)
{
    const auto start_offer = [&] {
        start_invoice("");
        editor_.new_document("OFFER");
        type("doc_number", "AN-1");
    };
    start_offer();
    // Sets the status in the form directly, past the list and the questions that a choice there
    // would raise.
    editor_.document().change_form([](sales::EditorForm& form) { form.status = "ACCEPTED"; });
    ASSERT_TRUE(editor_.save());
    start_offer();
    // Here "ok" already leads to the number prompt, whereas for a stored draft it is "no" that
    // does: an accepted offer cannot be replaced at all, so another number is the way on.
    answer_with_number("message_ok", "AN-2");
    EXPECT_TRUE(editor_.save());
    EXPECT_EQ(stored("AN-1", "meta.status"), "ACCEPTED");
    EXPECT_EQ(stored("AN-2", "meta.status"), "DRAFT");
}

// Else a final confirmation would become a final invoice that nobody has checked.
TEST_F(DocumentEditorTest, AnotherTypeMakesItADraftAgain)
{
    editor_.new_document("OC");
    type("doc_number", "AB-1");
    editor_.document().change_form([](sales::EditorForm& form) { form.status = "FINAL"; });
    ASSERT_TRUE(editor_.save());
    auto* types = child<QComboBox>(editor_, "doc_type");
    types->setCurrentIndex(types->findData("INVOICE"));
    emit types->activated(types->currentIndex());
    type("doc_number", "RE-1");
    ASSERT_TRUE(editor_.save());
    EXPECT_EQ(stored("RE-1", "meta.status"), "DRAFT");

    // The editor shows another type while the repository gets the final invoice, as if stored from
    // another PC. Back at "INVOICE", it has to go by the status stored now and not by the draft
    // that it remembers.
    editor_.document().change_doc_type("OFFER");
    auto issued = *repository_->load_document("INVOICE", "RE-1");
    sales::set_status(issued, "FINAL");
    repository_->save_document_snapshot(issued);
    editor_.on_documents_changed();
    editor_.document().change_doc_type("INVOICE");
    EXPECT_FALSE(editor_.document().can_edit()) << "a colleague has issued it meanwhile";
}

TEST_F(DocumentEditorTest, WhatHasLeftTheHouseStaysAsItIs)
{
    FakeMasterData master_data(editor_);
    app_.tabs["Stammdaten"] = &master_data;
    start_complete_invoice("RE-1");
    // Cancelling stops everything: the status is not set, and the invoice is not saved as a draft
    // either.
    answer({"message_cancel"});
    choose_status("FINAL");
    EXPECT_TRUE(messages_.last().contains("nicht rückgängig"));
    EXPECT_FALSE(repository_->document_exists("INVOICE", "RE-1"));
    answer({"message_ok"});
    choose_status("FINAL");
    ASSERT_TRUE(editor_.document().is_saved());
    // The master data change, and the editor gets the calls that follow from this and from
    // choosing a company or default texts. None of them may alter a final invoice, so the phone
    // stays empty here and turns up in the next new invoice.
    master_data.forms.company.phone = "0431 99";
    editor_.on_parties_changed(ChangedBy::user);
    editor_.on_company_chosen(editor_.document().parties());
    editor_.reload_default_texts();
    EXPECT_TRUE(editor_.document().is_saved());
    EXPECT_EQ(editor_.document().parties().company.phone, "");
    EXPECT_FALSE(child(editor_, "customer")->isEnabled());
    type("reference_internal", "zu spät");
    EXPECT_TRUE(app_.notices.last().contains("Änderungen werden nicht gespeichert"));
    // With an edit in the form that cannot be saved, even the change to "ARCHIVED" is refused, and
    // the message asks to close the document first.
    answer({"message_ok"});
    choose_status("ARCHIVED");
    EXPECT_TRUE(messages_.last().contains("schließen Sie es")) << qPrintable(messages_.last());
    answer({"message_cancel"});
    EXPECT_FALSE(close_open_document(editor_.document()));
    EXPECT_TRUE(messages_.last().contains("RE-1 hat den Status „Final“")) << qPrintable(messages_.last());
    editor_.new_document("INVOICE");
    EXPECT_EQ(editor_.document().parties().company.phone, "0431 99");
    app_.tabs.erase("Stammdaten");
}

TEST_F(DocumentEditorTest, AFinalInvoiceStaysFinalWhenSavedAgain)
{
    start_invoice("RE-9");
    editor_.document().change_form([](sales::EditorForm& form) { form.status = "FINAL"; });
    ASSERT_TRUE(editor_.save());
    ASSERT_TRUE(editor_.save());
    const auto stored = repository_->load_document("INVOICE", "RE-9");
    EXPECT_EQ((*stored)["doc"]["status"], "FINAL");
    // Whether or not the second save writes anything, the form and the repository have to agree on
    // the version that is stored.
    EXPECT_EQ((*stored)["meta"]["snapshot_id"], editor_.document().form().last_saved_snapshot_id);
}

TEST_F(DocumentEditorTest, AnIssuedLetterKeepsTheLookOfThatDay)
{
    // Changes the look chosen in the window, which is not the document's own. A draft is stored
    // with the choice of the moment, Corporate at first. Becoming final with Standard chosen fixes
    // that one.
    const auto choose = [&](const char* theme) { app_.pdf_choices().theme = theme; };
    choose("Corporate");
    start_complete_invoice("RE-9");
    editor_.document().change_form([](sales::EditorForm& form) { form.language = "en"; });
    ASSERT_TRUE(editor_.save());
    EXPECT_EQ(stored("RE-9", "settings.pdf_theme"), "Corporate");
    choose("Standard");
    answer({"message_ok", "message_ok"});
    choose_status("FINAL");
    EXPECT_EQ(stored("RE-9", "settings.pdf_theme"), "Standard");
    EXPECT_EQ(stored("RE-9", "settings.pdf_lang"), "en") << "the letter's own, not the window's";
    EXPECT_NE(stored("RE-9", "meta.issued_at"), "");

    // Another look after the issue is no reason to save: the snapshot keeps its id. Even
    // take_present_look, called on the final document directly, has to leave the theme at
    // Standard.
    choose("Custom");
    const auto version = stored("RE-9", "meta.snapshot_id");
    ASSERT_TRUE(editor_.save());
    EXPECT_EQ(app_.notices.last(), "Das Dokument ist bereits gespeichert.");
    EXPECT_EQ(stored("RE-9", "meta.snapshot_id"), version) << "the archive has its PDF";
    auto document = *repository_->load_document("INVOICE", "RE-9");
    take_present_look(document, app_);
    EXPECT_EQ(text_at(document, "settings.pdf_theme"), "Standard");
}

TEST_F(DocumentEditorTest, TheIntroductionOnTheScreenIsTheLetters)
{
    start_invoice("RE-9");
    // The default texts are loaded before the variant changes, so the introduction has to be
    // exchanged along with it and not stay as first loaded.
    child<QAbstractButton>(editor_, "load_default_texts")->click();
    auto* variant = child<QComboBox>(editor_, "invoice_variant");
    variant->setCurrentIndex(variant->findData("DOWN_PAYMENT"));
    emit variant->activated(variant->currentIndex());
    QApplication::processEvents();
    auto* intro = child<QPlainTextEdit>(editor_, "text_intro");
    EXPECT_TRUE(intro->toPlainText().endsWith("wie vereinbart berechnen wir Ihnen einen Abschlag:"));
}

TEST_F(DocumentEditorTest, ACreditNoteDoesNotAskForThePaymentOfTheInvoiceThatItWasMadeFrom)
{
    start_invoice("RE-9");
    const auto choose = [&](const char* key) {
        auto* variant = child<QComboBox>(editor_, "invoice_variant");
        variant->setCurrentIndex(variant->findData(key));
        emit variant->activated(variant->currentIndex());
        QApplication::processEvents();
        return child<QPlainTextEdit>(editor_, "text_payment");
    };
    // The payment text is kept apart for credit notes. This one is put aside when the variant
    // becomes CREDIT_NOTE, whose own field is empty at first; the text typed there is put aside in
    // turn. The save happens with the credit note on the screen, and the hidden text has to
    // outlast it.
    child<QPlainTextEdit>(editor_, "text_payment")->setPlainText("Bitte zahlen Sie sofort.");
    EXPECT_EQ(choose("CREDIT_NOTE")->toPlainText(), "");
    child<QPlainTextEdit>(editor_, "text_payment")->setPlainText("Wir verrechnen den Betrag.");
    EXPECT_EQ(choose("DOWN_PAYMENT")->toPlainText(), "Bitte zahlen Sie sofort.");
    EXPECT_EQ(choose("CREDIT_NOTE")->toPlainText(), "Wir verrechnen den Betrag.");
    ASSERT_TRUE(editor_.save());
    EXPECT_EQ(choose("STANDARD")->toPlainText(), "Bitte zahlen Sie sofort.") << "saving takes nothing away";
}

TEST_F(DocumentEditorTest, ATickPutsItsSentenceIntoTheLetterAndTakesItOutAgain)
{
    start_invoice("RE-9");
    auto* tick = child<QAbstractButton>(editor_, "use_default_reversecharge");
    const auto note = [&] { return editor_.document().form().text_reversecharge; };
    tick->click();
    EXPECT_EQ(note(), "Steuerschuldnerschaft des Leistungsempfängers (§\u00a013b UStG).");
    tick->click();
    EXPECT_EQ(note(), "");
    // Ticking replaces the user's own sentence with the default one, and taking the tick away has
    // to bring it back instead of leaving the field empty.
    editor_.document().change_form([](sales::EditorForm& form) { form.text_reversecharge = "Eigener Satz"; });
    tick->click();
    tick->click();
    EXPECT_EQ(note(), "Eigener Satz");
}

TEST_F(DocumentEditorTest, NoPositionLeavesTheHouseUntaxedUnasked)
{
    start_invoice("RE-9");
    // A missing rate and a rate of 0 count alike: both are asked about before anything is printed,
    // by the number of the position.
    for (const std::optional<double> rate : {std::optional<double>(), std::optional(0.0)}) {
        editor_.document().change_form(
            [&](sales::EditorForm& form) { form.positions.front().tax_rate = rate; });
        messages_.clear();
        answer({"message_cancel"});
        editor_.generate_pdf();
        EXPECT_TRUE(messages_.join("").contains("Ohne Steuersatz: Position 1"));
    }
    editor_.document().change_form(
        [](sales::EditorForm& form) { form.text_reversecharge = "Der Kunde schuldet die Steuer."; });
    messages_.clear();
    answer({"message_cancel"});
    editor_.generate_pdf();
    // With a reason for the missing tax in the letter, that question falls away. Some message must
    // still have come, or the check below would pass just because nothing was asked.
    EXPECT_FALSE(messages_.isEmpty());
    EXPECT_FALSE(messages_.join("").contains("Ohne Steuersatz"));
}

TEST_F(DocumentEditorTest, NoPaperShowsWhatAFinalInvoiceDoesNotSay)
{
    start_invoice("RE-9");
    editor_.document().change_form([](sales::EditorForm& form) { form.status = "FINAL"; });
    ASSERT_TRUE(editor_.save());
    // The form now differs from the final invoice that is stored. The PDF may not show the new
    // price, so the stored version is offered instead.
    editor_.document().change_form([](sales::EditorForm& form) { form.positions.front().unit_price = 1; });
    answer({"message_cancel"});
    editor_.generate_pdf();
    EXPECT_TRUE(messages_.join("").contains("Die gespeicherte Fassung ausgeben?"));
}

TEST_F(DocumentEditorTest, FollowsWhatOtherTabsStoreUnlessTheUserHasTyped)
{
    start_invoice("RE-3");
    ASSERT_TRUE(editor_.save());
    const auto store_elsewhere = [&](const char* status) {
        auto stored = *repository_->load_document("INVOICE", "RE-3");
        // Any id that the editor does not know yet will do to mark a new version, so the status
        // serves for it. The status itself stands in four places of the snapshot, and all of them
        // are changed alike.
        stored["meta"]["snapshot_id"] = status;
        for (const auto* block : {"meta", "doc", "invoice"})
            stored[block]["status"] = status;
        stored["status"] = status;
        repository_->save_document_snapshot(stored);
        editor_.on_documents_changed();
    };
    store_elsewhere("FINAL");
    EXPECT_EQ(editor_.document().form().status, "FINAL");
    EXPECT_TRUE(editor_.document().is_saved());

    // With an edit that is not saved, the same call must not load the stored version over it. The
    // save then meets the archived invoice and has to give up.
    type("invoice_note", "Von mir");
    store_elsewhere("ARCHIVED");
    EXPECT_EQ(editor_.document().form().invoice_note, "Von mir");
    answer({"message_ok"}); // an archived invoice stays as it is
    EXPECT_FALSE(editor_.save());
    EXPECT_EQ((*repository_->load_document("INVOICE", "RE-3"))["status"], "ARCHIVED");
}

TEST_F(DocumentEditorTest, AnUnreadableAmountStopsTheSave)
{
    start_invoice("RE-1");
    click("add_prepayment");
    // No number can be read from this. The save has to stop instead of storing the down payment
    // with another amount or without one.
    type("net", "zwölf");
    answer({"message_ok"});
    EXPECT_FALSE(editor_.save());
    EXPECT_FALSE(repository_->document_exists("INVOICE", "RE-1"));
}

TEST_F(DocumentEditorTest, AnUnreadablePriceComesOnNoDocument)
{
    start_invoice("RE-1");
    auto* price = editor_.findChildren<QLineEdit*>("unit_price").last(); // the line before goes later
    price->selectAll();
    // The last character is a letter and not a zero. Keys are sent one by one because QLineEdit
    // reports them as the user's edits, which it does not do for setText.
    QTest::keyClicks(price, "12,5o");
    // Saving and printing are separate ways out, so both have to name the position, the field and
    // the text as typed.
    for (const auto& make : {std::function<void()>([&] { EXPECT_FALSE(editor_.save()); }),
             std::function<void()>([&] { editor_.generate_pdf(); })}) {
        messages_.clear();
        answer({"message_ok"});
        make();
        EXPECT_TRUE(messages_.join("").contains("Position 1, Einzelpreis: „12,5o“"))
            << messages_.join("").toStdString();
    }
    EXPECT_FALSE(repository_->document_exists("INVOICE", "RE-1"));
}

TEST_F(DocumentEditorTest, AnIssuedInvoiceOfAnOlderVersionStillLeavesTheHouse)
{
    start_invoice("RE-1");
    auto document = editor_.document().build_document().snapshot;
    document["lines"][0]["period_start"] = "im Mai";
    // The same unreadable period is an error in a draft, where the user can still correct it. In a
    // final invoice it has to pass, since nobody can change it any more.
    for (const bool is_final : {false, true}) {
        if (is_final)
            for (const auto* block : {"meta", "doc", "invoice"})
                document[block]["status"] = "FINAL";
        ASSERT_TRUE(editor_.open_snapshot(document));
        EXPECT_EQ(editor_.document().build_document().ok(), is_final);
    }
}

TEST_F(DocumentEditorTest, ASmallBusinessSeesWhatIsStored)
{
    start_invoice("RE-1");
    auto parties = editor_.document().parties();
    parties.company.small_business = true;
    editor_.document().set_parties(parties);
    auto* price = editor_.findChildren<QLineEdit*>("unit_price").last();
    price->setFocus();
    QApplication::processEvents();
    EXPECT_EQ(child<QLabel>(editor_, "total_tax")->text(), "0.00");
    // The 19 % from start_invoice turns to 0 in the form itself and not just in the total on the
    // screen, so what is stored agrees with what is shown.
    EXPECT_EQ(editor_.document().form().positions.front().tax_rate, 0.0);
    EXPECT_EQ(editor_.findChildren<QLineEdit*>("unit_price").last(), price) << "the user can go on typing";
}

TEST_F(DocumentEditorTest, ADocumentWithoutADateIsOfTodayAndSaysSo)
{
    start_invoice("RE-1");
    type("doc_date", "");
    // The date has to be filled in although the PDF is cancelled at the question; the save below
    // does it without asking.
    answer({"message_cancel"}); // the question whether to save it
    editor_.generate_pdf();
    EXPECT_EQ(editor_.document().form().doc_date, to_iso(today()));

    type("doc_date", "");
    ASSERT_TRUE(editor_.save());
    EXPECT_EQ(editor_.document().form().doc_date, to_iso(today()))
        << "once it is final, nothing can complete it";
    EXPECT_FALSE(editor_.document().has_unsaved_changes());
}

TEST_F(DocumentEditorTest, DownPaymentsAreSettledInTheTotals)
{
    start_invoice("RE-1");
    click("add_prepayment");
    // The rate goes in before the net amount, which is then typed by keys as a user would. 10 at
    // 19 % gives 11.90 gross, and the amount due is 17.26 - 11.90 = 5.36. Input fields write a
    // comma, the labels of the totals a point.
    type("tax_rate", "19");
    auto* net = child<QLineEdit>(editor_, "net");
    net->clear();
    QTest::keyClicks(net, "10");
    QApplication::processEvents();
    EXPECT_EQ(child<QLineEdit>(editor_, "gross")->text(), "11,90");
    EXPECT_EQ(child<QLabel>(editor_, "total_prepayment_gross")->text(), "11.90");
    EXPECT_EQ(child<QLabel>(editor_, "total_gross")->text(), "17.26"); // 14.50 and 19 %
    EXPECT_EQ(child<QLabel>(editor_, "total_due")->text(), "5.36");
}

TEST_F(DocumentEditorTest, ACancellationFollowsTheInvoiceThatItNames)
{
    // Stores a final invoice with no more than the lookup needs, straight into the repository and
    // past the editor.
    const auto issue = [&](const char* number, const char* date, const Json& prepayments) {
        Json invoice = {{"doc_id", number}, {"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_date", date}}}, {"prepayments", prepayments}};
        repository_->save_document_snapshot(invoice);
    };
    issue("SR-1", "2026-01-07", {{{"invoice_reference", "AZ-1"}, {"amount_gross", 11.9}, {"tax_rate", 19}}});
    issue("RE-2", "2026-01-08", Json::array());
    start_invoice("ST-1");
    auto* variant = child<QComboBox>(editor_, "invoice_variant");
    variant->setCurrentIndex(variant->findData("CANCELLATION_INVOICE"));
    emit variant->activated(variant->currentIndex());
    // Types the number and ends the editing by hand, since setText does not, and the lookup waits
    // for that. It returns a copy of the form, so a later change does not show in an earlier
    // result.
    const auto name = [&](const char* number) {
        type("preceding_number", number);
        emit child<QLineEdit>(editor_, "preceding_number")->editingFinished();
        return editor_.document().form();
    };
    EXPECT_TRUE(editor_.document().form().prepay_rows.empty());
    // "sr 1" has to find SR-1, so neither case nor the separator matters. The date and the down
    // payment come from that invoice.
    auto form = name("sr 1");
    EXPECT_EQ(form.invoice_preceding_date, "2026-01-07");
    ASSERT_EQ(form.prepay_rows.size(), 1U);
    EXPECT_EQ(form.prepay_rows.front().invoice_reference, "AZ-1");
    EXPECT_EQ(child<QLabel>(editor_, "total_prepayment_gross")->text(), "11.90");

    form = name("RE-2");
    EXPECT_EQ(form.invoice_preceding_date, "2026-01-08");
    EXPECT_TRUE(form.prepay_rows.empty()) << "they belong to the other one";
    // Until now the date was filled in by the lookup and could be replaced by it. Typed by the
    // user, it stays when SR-1 is named again, while the down payments still follow the number.
    type("preceding_date", "2026-01-05");
    form = name("SR-1");
    EXPECT_EQ(form.invoice_preceding_date, "2026-01-05") << "typed";
    ASSERT_EQ(form.prepay_rows.size(), 1U);
    editor_.document().change_form(
        [](sales::EditorForm& changed) { changed.invoice_variant = "CREDIT_NOTE"; }); // in the e-invoice form
    EXPECT_TRUE(editor_.document().form().prepay_rows.empty()) << "a part of the money is given back";
}

TEST_F(DocumentEditorTest, DatesFollowTheDocumentDate)
{
    editor_.new_document("OFFER");
    click("due_in_14_days");
    EXPECT_EQ(editor_.document().form().due_date, to_iso(add_days(today(), 14)));
    type("doc_date", "20.01.2026");
    click("due_in_14_days");
    click("valid_4_weeks");
    // 14 days after 20 January 2026 is 3 February, and 28 days after it is 17 February. The date
    // was typed in the German order and is kept in the ISO one.
    EXPECT_EQ(editor_.document().form().due_date, "2026-02-03");
    EXPECT_EQ(editor_.document().form().valid_until, "2026-02-17");
    EXPECT_EQ(child<QLineEdit>(editor_, "payment_due_date")->text(), "2026-02-03");
    // Neither of the two buttons is clicked again: both dates have to move along and keep their
    // distance of 14 and 28 days to the new document date.
    click("doc_date_today");
    EXPECT_EQ(editor_.document().form().due_date, to_iso(add_days(today(), 14)));
    EXPECT_EQ(editor_.document().form().valid_until, to_iso(add_days(today(), 28)));
}

TEST_F(DocumentEditorTest, LookingAtAnotherCustomerLeavesTheDocumentAlone)
{
    struct Contacts final : QWidget, ContactsAccess {
        void show_contact(ContactType, const std::string&) override { }
        void create_vendor(const parties::Vendor&, const std::string&) override { }
        void complete_vendor(const std::string&, const parties::Vendor&) override { }
    } contacts;
    app_.tabs["Kontakte"] = &contacts;
    start_invoice("RE-1");
    contacts.show();
    // While the contacts are on the screen, a choice there is just looking, so another buyer is
    // refused and the same one does no harm. Once they are hidden, the choice is meant for the
    // document.
    EXPECT_FALSE(editor_.may_replace_buyer({.name = "Sandkamp Architekten"}));
    EXPECT_TRUE(editor_.may_replace_buyer({.name = "Müller & Söhne"}));
    contacts.hide();
    EXPECT_TRUE(editor_.may_replace_buyer({.name = "Sandkamp Architekten"}));
    app_.tabs.erase("Kontakte");
}

TEST_F(DocumentEditorTest, AnotherDatabaseDoesNotHoldTheOpenDocument)
{
    start_invoice("RE-7");
    editor_.save();
    editor_.on_runtime_repo_rebind();
    EXPECT_TRUE(editor_.document().is_saved()) << "the same database again";

    // The first database has no RE-7, the second one has an RE-7 of somebody else. In both the
    // open document must count as unsaved and keep its buyer, and must not be exchanged for the
    // stranger with the same number.
    for (const bool holds_another : {false, true}) {
        const auto other = data_.scratch() / (holds_another ? "another.db" : "none.db");
        database::ensure_schema(other);
        // Replacing the member also makes stored() read from the new database, which has its
        // schema by then.
        repository_ = std::make_shared<sales::SalesRepository>(sales::SalesBinding{.db_path = other});
        if (holds_another) {
            Json invoice = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"document_number", "RE-7"}}},
                {"buyer", {{"name", "Sandkamp"}}}};
            repository_->save_document_snapshot(invoice);
            answer({"message_ok"}); // replace it
        }
        app_.repositories().rebind(app_.store, repository_);
        editor_.on_runtime_repo_rebind();
        editor_.on_documents_changed();
        EXPECT_TRUE(editor_.document().has_unsaved_changes());
        EXPECT_EQ(editor_.document().parties().buyer.name, "Müller & Söhne");
        editor_.save();
        EXPECT_EQ(stored("RE-7", "buyer.name"), "Müller & Söhne");
        EXPECT_TRUE(editor_.document().is_saved());
    }
}

TEST_F(DocumentEditorTest, ADamagedDocumentLeavesTheOpenOneAsItIs)
{
    start_invoice("RE-1");
    const auto before = editor_.document().form();
    answer({"message_ok"});
    // The price cannot be read. This has to be found before the form is touched, so that the open
    // document is still complete afterwards.
    EXPECT_FALSE(editor_.open_snapshot(
        {{"meta", {{"doc_type", "INVOICE"}}}, {"lines", {{{"description", "x"}, {"unit_price", "?"}}}}}));
    EXPECT_EQ(editor_.document().form(), before);
    // Counted, not just looked for: the user is told once and not by every step that fails.
    EXPECT_EQ(messages_.join("").count("nicht geladen"), 1);
}

TEST_F(DocumentEditorTest, ThePaymentTermGivesTheDueDate)
{
    // Has to be set before new_document, which works out the due date from the term.
    app_.store->set_settings({{"use_default_payment", "1"}, {"due_days", "30"}});
    editor_.new_document("INVOICE");
    EXPECT_EQ(editor_.document().form().due_date, to_iso(add_days(today(), 30)));
}

TEST_F(DocumentEditorTest, ANewInvoiceHasAFieldForTheAccountThatIsPaidTo)
{
    editor_.new_document("INVOICE");
    // Asks whether the field would be seen if its group were, so the result does not depend on
    // which part of the window is on the screen.
    EXPECT_TRUE(child<QLineEdit>(editor_, "iban")->isVisibleTo(child<QWidget>(editor_, "payment")));
}

TEST_F(DocumentEditorTest, ADeletedDocumentHasToBeSavedAgain)
{
    start_invoice("RE-1");
    ASSERT_TRUE(editor_.save());
    // Deleted past the editor, which hears of it by the call that follows. It must no longer claim
    // that the document is saved, and the text stays so that it can be stored again.
    repository_->delete_document("INVOICE", "RE-1");
    editor_.on_documents_changed();
    EXPECT_FALSE(editor_.document().is_saved());
    EXPECT_EQ(editor_.document().form().doc_number, "RE-1") << "what was typed is still there";
}

TEST_F(DocumentEditorTest, ACustomerIsChosenByTypingAPartOfTheName)
{
    FakeMasterData master_data(editor_);
    app_.tabs["Stammdaten"] = &master_data;
    editor_.new_document("INVOICE");
    auto* list = child<QComboBox>(editor_, "customer");
    // "holt" fits two customers, so nothing is chosen and the field is marked. "sand" fits one,
    // and "holtmoor" is taken as the exact name although a longer one begins with it. The order
    // counts: "niemand" fits none and leaves the buyer of the row before.
    struct {
        const char* typed;
        const char* shown;
        const char* buyer;
    } cases[] = {{"holt", "holt", ""}, {"sand", "Sandkamp Architekten", "Sandkamp Architekten"},
        {"holtmoor", "Holtmoor", "Holtmoor"}, {"niemand", "niemand", "Holtmoor"}};
    for (const auto& [typed, shown, buyer] : cases) {
        list->setFocus();
        list->lineEdit()->clear();
        QTest::keyClicks(list->lineEdit(), typed);
        // With the list of suggestions out of the way, Return goes to the field, and the editor
        // decides by the text and not by a highlighted entry.
        list->completer()->popup()->hide();
        QTest::keyClick(list->lineEdit(), Qt::Key_Return);
        QApplication::processEvents();
        EXPECT_EQ(list->currentText().toStdString(), shown) << typed;
        // The names begin with capitals and the input does not, so shown and typed are the same
        // exactly when nothing was found.
        EXPECT_EQ(is_invalid(list), std::string_view(shown) == typed) << typed;
        EXPECT_EQ(master_data.forms.buyer.name, buyer) << typed;
    }
    EXPECT_TRUE(editor_.document().state().dirty);
    EXPECT_EQ(editor_.document().form().buyer_ref, "rechnung@Holtmoor"); // no longer Sandkamp's
    master_data.select_customer({.name = "Sandkamp Architekten"}); // on the other tab
    EXPECT_EQ(editor_.document().form().buyer_ref, "rechnung@Sandkamp Architekten");

    editor_.new_document("INVOICE");
    // A new invoice must not begin with the customer of the last one, so the forms on the other
    // tab are emptied and the own ones shown again.
    EXPECT_TRUE(master_data.forms.buyer.name.empty());
    EXPECT_GT(master_data.reloads, 0);
    app_.tabs.erase("Stammdaten");
}

TEST_F(DocumentEditorTest, ANewInvoiceWaitsForItsCustomersName)
{
    editor_.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor_));
    editor_.new_document("INVOICE");
    QApplication::processEvents(); // the lists are shown anew
    auto* field = child<QComboBox>(editor_, "customer")->lineEdit();
    ASSERT_TRUE(field->hasFocus());
    {
        // Another window takes the focus while the lists are filled anew, and it is destroyed at
        // the end of this block. Back in the editor, the first key has to replace the text for "no
        // customer"; this goes wrong if refreshing loses the selection.
        QWidget before;
        before.show();
        before.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&before));
        editor_.document().refresh_lists();
    }
    editor_.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&editor_));
    QTest::keyClicks(field, "Ann");
    EXPECT_EQ(field->text(), "Ann") << "not beside „Kein Kunde“";
}

TEST_F(DocumentEditorTest, ACopyThatWasNeverStoredHasToBeSaved)
{
    start_invoice("RE-1");
    ASSERT_TRUE(editor_.save());
    const auto stored = *repository_->load_document("INVOICE", "RE-1");
    editor_.new_document("INVOICE");
    // The copy has the number of a stored document but is not tied to it. It therefore counts as
    // unsaved, and saving it raises the question about the number that is taken.
    ASSERT_TRUE(editor_.open_copy(stored));
    EXPECT_EQ(editor_.document().form().doc_number, "RE-1") << "it comes with its own number";
    EXPECT_TRUE(editor_.document().has_unsaved_changes());
    EXPECT_FALSE(editor_.document().is_saved());
    answer({"message_cancel"}); // saving it is no silent update of the document with that number
    EXPECT_FALSE(editor_.save());
}

TEST_F(DocumentEditorTest, TheTeamGetsAPictureThatWasAddedWhileReading)
{
    // While the shared folder is read-only, the picture can be kept on this PC alone.
    BindingContext team{.artifacts_root = data_.scratch() / "share" / "artifacts", .read_only = true};
    publish_active_context(team);
    start_invoice("RE-1");
    const auto picture = pdf::spec_image_path("Preisliste");
    orvedo::test::write_text(picture, "Bild");
    editor_.document().change_form([&](sales::EditorForm& form) {
        form.has_excel_spec = true;
        form.excel_spec_path = from_path(picture);
    });
    // The folder can be written to now, and the save has to bring along the picture that was added
    // before. The local one is removed below, so finding it proves that there is a shared copy.
    team.read_only = false;
    publish_active_context(team);
    ASSERT_TRUE(editor_.save());

    std::filesystem::remove(picture); // on a colleague's PC it never was
    EXPECT_FALSE(pdf::find_specification(*repository_->load_document("INVOICE", "RE-1")).empty());
    // The active context is shared by the whole process, so the team's folder is taken back before
    // the next test.
    publish_active_context({});
}

TEST_F(DocumentEditorTest, AnInvoiceIsHandedOverToTheEInvoiceForm)
{
    start_invoice("RE-1");
    ASSERT_TRUE(editor_.save());
    EXPECT_FALSE(hand_over_invoice(app_, "INVOICE", "", EInvoiceView::xrechnung));
    // Without an e-invoice tab the user gets a notice. takeLast removes it, so it cannot be
    // mistaken for a later one.
    EXPECT_EQ(app_.notices.takeLast(), EInvoiceAccess::MISSING);

    FakeEInvoiceTab tab;
    app_.tabs["E-Rechnung"] = &tab;
    // An offer is no invoice, and RE-9 does not exist. Both have to be turned down before the tab
    // is asked to open a view.
    EXPECT_FALSE(hand_over_invoice(app_, "OFFER", "AN-1", EInvoiceView::xrechnung));
    EXPECT_FALSE(hand_over_invoice(app_, "INVOICE", "RE-9", EInvoiceView::xrechnung)) << "not stored";
    EXPECT_TRUE(tab.views.empty());

    type("reference", "noch nicht gespeichert");
    EXPECT_TRUE(hand_over_invoice(app_, "INVOICE", "RE-1", EInvoiceView::zugferd));
    EXPECT_EQ(editor_.document().form().reference, "noch nicht gespeichert") << "it was open already";
    editor_.new_document("INVOICE");
    // The number is just typed, so this is not the stored RE-1. The hand-over has to go by the id
    // of the open document and load the stored one; above, where RE-1 itself was open, loading it
    // would have lost the edit.
    type("doc_number", "RE-1"); // typed, but another one
    EXPECT_TRUE(hand_over_invoice(app_, "INVOICE", "RE-1", EInvoiceView::xrechnung));
    EXPECT_EQ(editor_.document().form().current_doc_id, "RE-1");
    EXPECT_EQ(editor_.document().form().doc_number, "RE-1");
    EXPECT_EQ(tab.views, (std::vector{EInvoiceView::zugferd, EInvoiceView::xrechnung}));
    EXPECT_EQ(app_.shown_tab, "E-Rechnung");
}
