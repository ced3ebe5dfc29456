/*
 * Runs the document editor and the e-invoice form side by side in one window and checks that they
 * work on one document. A test opens or creates a document in the editor, switches to the form,
 * types there and reads the result from the editor's document, or goes the other way. A final
 * invoice is different: what is typed for it is stored beside the document, which itself stays as
 * saved. Much of what the form shows follows only when the event loop runs, so tests wait for it
 * before they read a field.
 */
#include "database/silent_share.h"
#include "database/store.h"
#include "einvoice/mapping/document_mapping.h"
#include "einvoice/outgoing/additions.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"
#include "sales/store/sales_repository.h"
#include "support/sample_documents.h"
#include "ui/contracts/invoice_hand_over.h"
#include "ui/editor/answers.h"
#include "ui/editor/document_editor.h"
#include "ui/einvoice/einvoice_tab.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

class EInvoiceTabTest : public ui::test::WindowTest {
protected:
    EInvoiceTabTest()
        : window_({{"Dokumenteditor",
                       [](AppContext& app, QWidget* parent) { return new DocumentEditor(app, parent); }},
            {"E-Rechnung",
                [](AppContext& app, QWidget* parent) { return new EInvoiceTab(app, {}, parent); }}}),
          editor_(*window_.neighbour<DocumentEditor>()), tab_(*window_.neighbour<EInvoiceTab>())
    {
        window_.resize(1440, 900);
        window_.show();
    }

    void enter_form()
    {
        window_.select_tab("E-Rechnung");
        // Runs the event loop for a moment, so that what the switch has queued is done before a
        // test reads the fields.
        QTest::qWait(20);
    }

    QLineEdit* field(const char* name) const { return child<QLineEdit>(tab_, name); }

    // As it stays: only its e-invoice fields can be changed.
    void open_final_invoice(Json snapshot = orvedo::test::sample_invoice())
    {
        // The status has to be set before saving, as the editor is given what the store returns
        // and not this snapshot. ASSERT_TRUE needs a function that returns void, so the helper
        // answers nothing.
        snapshot["doc"]["status"] = "FINAL";
        window_.repositories().sales_repo()->save_document_snapshot(snapshot, {"INVOICE", ""});
        const auto stored = window_.repositories().sales_repo()->load_document("INVOICE", number());
        ASSERT_TRUE(stored);
        ASSERT_TRUE(editor_.open_snapshot(*stored));
    }
    static std::string number() { return orvedo::test::sample_invoice()["doc"]["document_number"]; }

    // Has to stand before the two references: members are initialised in the order of their
    // declaration, and both are fetched from the window.
    App window_;
    DocumentEditor& editor_;
    EInvoiceTab& tab_;
};

}

TEST_F(EInvoiceTabTest, EditorAndFormShowOneDocument)
{
    ASSERT_TRUE(editor_.open_snapshot(orvedo::test::sample_invoice()));
    enter_form();
    // A copy, as auto drops a reference; otherwise the later comparison of the positions would
    // compare the form with itself.
    const auto before = editor_.document().form();
    EXPECT_FALSE(editor_.document().has_unsaved_changes()) << "looking changes nothing";
    EXPECT_EQ(child<QComboBox>(tab_, "customer_name")->lineEdit()->cursorPosition(), 0)
        << "a long name shows its beginning";

    field("payment_termsNote")->setText("3 % Skonto bis Monatsende");
    EXPECT_NE(child<QLabel>(tab_, "payment_discountHint")->text(), "");
    field("invoice_Buyerreference")->setText("05999-31004-85");
    // The document has the value right after setText, without leaving the field or the tab.
    EXPECT_EQ(editor_.document().form().buyer_ref, "05999-31004-85");
    EXPECT_TRUE(editor_.document().has_unsaved_changes());
    // Writing one field back must not touch the parts of the document that were not edited.
    EXPECT_EQ(editor_.document().form().positions, before.positions);

    window_.select_tab("Dokumenteditor");
    // Changed while the form is hidden, so it has to be read again at the next visit.
    editor_.document().change_form([](sales::EditorForm& form) { form.buyer_ref = "KD-17"; });
    enter_form();
    EXPECT_EQ(field("invoice_Buyerreference")->text(), "KD-17");
}

TEST_F(EInvoiceTabTest, ALetterAfterTheSaveChangesWhatWasSaved)
{
    editor_.new_document("INVOICE");
    editor_.document().change_form([](sales::EditorForm& form) { form.doc_number = "RE-1"; });
    enter_form();
    auto* purpose = field("payment_remittanceInfo");
    std::string said;
    for (const char letter : {'a', 'b', 'c'}) {
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window_)); // again, after a question
        purpose->setFocus();
        QTest::keyClick(purpose, letter);
        // Saves after each letter and collects what was asked. From the second round on the number
        // RE-1 is already stored, which brings the question about overwriting.
        said += ui::test::accept_messages([&] { QTest::keyClick(purpose, Qt::Key_S, Qt::ControlModifier); });
    }
    // Each save has to leave the field's text and cursor alone, or a letter would be lost or put
    // in the wrong place.
    EXPECT_EQ(purpose->text(), "abc");
    EXPECT_NE(said.find("Dokument überschreiben?"), said.npos);
    // The user's own former save must not be taken for a change made elsewhere or for another
    // document.
    for (const auto* stranger : {"an anderer Stelle geändert", "ein anderes"})
        EXPECT_EQ(said.find(stranger), said.npos) << said;
    EXPECT_EQ(editor_.document().form().current_doc_id, "RE-1");
}

// "2026-03-1" is a day, too, and the next key comes before the form has shown what follows from it.
TEST_F(EInvoiceTabTest, TheDueDateFollowsADateThatIsTypedQuickly)
{
    editor_.new_document("INVOICE");
    editor_.document().change_form([](sales::EditorForm& form) {
        form.doc_date = "2026-02-01";
        form.due_date = "2026-02-15";
    });
    editor_.document().count_dates();
    enter_form();
    auto* date = field("invoice_issueDate");
    date->selectAll();
    // The field passes through "2026-03-1", which alone would make 15 March the due date. The
    // distance has to be kept until the last key, and must not be counted anew from a date that is
    // half updated.
    QTest::keyClicks(date, "2026-03-12");
    // From 1 to 15 February are 14 days, and 14 days after 12 March is 26 March. The document has
    // this at once, while the field below is read only after the event loop has run.
    EXPECT_EQ(editor_.document().form().due_date, "2026-03-26");
    QTest::qWait(20);
    EXPECT_EQ(field("payment_dueDate")->text(), "2026-03-26");
}

TEST_F(EInvoiceTabTest, WhoHasALeitwegIdIsAnAuthorityUntilTheUserSaysOtherwise)
{
    constexpr const char* ID = "04011000-12345-34";
    auto invoice = orvedo::test::sample_invoice();
    invoice["buyer"]["global_id"] = ID;
    invoice["buyer"]["endpoint_id"] = "post@stadt.example";
    ASSERT_TRUE(editor_.open_snapshot(invoice));
    enter_form();
    auto* authority = child<QCheckBox>(tab_, "b2g_mode");
    EXPECT_TRUE(authority->isChecked());
    // Without the authority the reference is no longer the Leitweg-ID; the buyer's endpoint
    // address takes its place.
    authority->click();
    EXPECT_EQ(field("invoice_Buyerreference")->text(), "post@stadt.example");

    // The snapshot has to hold the user's choice, since the ID in it would tick the box again.
    const auto saved = editor_.document().build_document().snapshot;
    // The untouched invoice comes first and ticks the box. Otherwise an unticked box after opening
    // the saved one could be just what was left from before.
    ASSERT_TRUE(editor_.open_snapshot(invoice));
    EXPECT_TRUE(QTest::qWaitFor([&] { return authority->isChecked(); }));
    ASSERT_TRUE(editor_.open_snapshot(saved));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !authority->isChecked(); }));
    authority->click();
    EXPECT_EQ(field("invoice_Buyerreference")->text(), ID);
}

// Built at its first look, it would stop the window.
TEST_F(EInvoiceTabTest, TheFormIsThereWhateverWasLeftOpen)
{
    // Has to be written before the tab is built, as the second tab below finds its starting place
    // in the settings.
    SettingsStore(get_config_path()).set_setting("erechnung.outer_tab", "Eingangsrechnungen");
    const EInvoiceTab tab(window_, {{EInvoiceView::inbox, [](AppContext&) { return new QWidget; }}}, nullptr);
    EXPECT_EQ(tab.subtab(), "Eingehende XRechnung");
    // The received invoices are in front, yet the form already exists and need not be built when
    // the user first turns to it.
    EXPECT_TRUE(tab.findChild<QWidget*>("einvoice_form"));
}

TEST_F(EInvoiceTabTest, ANewInvoiceIsOfTodayAndATypedAddressIsNoFile)
{
    editor_.new_document("INVOICE");
    enter_form();
    EXPECT_EQ(field("invoice_issueDate")->text().toStdString(), to_iso(today()));
    EXPECT_FALSE(editor_.document().has_unsaved_changes()) << "looking changes nothing";
    child<QPushButton>(tab_, "add_url")->click();
    auto* address = field("uri");
    QTest::keyClicks(address, "www.firma.de/7.pdf");
    emit address->editingFinished();
    EXPECT_EQ(text_at(editor_.document().form().attachments_list[0], "uri"), "https://www.firma.de/7.pdf");
}

TEST_F(EInvoiceTabTest, NothingOfTheFormerInvoiceStays)
{
    auto first = orvedo::test::sample_invoice();
    // One allowance gives exactly one "reason" field, so the number of these fields tells whether
    // rows of the former invoice are left.
    first["allowances"] = {{{"amount", 10}, {"reason", "Rahmenvertrag"}}};
    ASSERT_TRUE(editor_.open_snapshot(first));
    enter_form();
    EXPECT_EQ(tab_.findChildren<QLineEdit*>("reason").size(), 1);

    editor_.new_document("INVOICE");
    // Rows may go only when the event loop runs, so this waits instead of looking once.
    EXPECT_TRUE(QTest::qWaitFor([&] { return tab_.findChildren<QLineEdit*>("reason").isEmpty(); }));
    EXPECT_EQ(field("customer_city")->text(), "");
}

TEST_F(EInvoiceTabTest, SaysOnceForEachDocumentThatStoredPartiesStayAsTheyAre)
{
    // Goes into the form, types a city if one is given, leaves again and returns what the messages
    // said. With nullptr nothing is typed, which shows that a mere visit brings no hint.
    const auto leave_after = [&](const char* city) {
        enter_form();
        if (city)
            field("customer_city")->setText(city);
        return ui::test::accept_messages([&] {
            window_.select_tab("Dokumenteditor");
            // Waits while messages are still being accepted, so that one shown shortly after the
            // switch is caught, too.
            QTest::qWait(20);
        });
    };
    constexpr const char* HINT = "Stammdaten wurden im Dokument geändert.";
    // Each kind comes twice in a row: opening the same invoice again, or starting another new one,
    // has to bring the hint back once.
    for (const bool is_stored : {true, true, false, false}) {
        if (is_stored) {
            ASSERT_TRUE(editor_.open_snapshot(orvedo::test::sample_invoice()));
        } else {
            editor_.new_document("INVOICE"); // still without a number
            auto parties = editor_.document().parties();
            fill_buyer(parties, {.name = "Weber"});
            editor_.document().set_parties(parties);
        }
        EXPECT_EQ(leave_after(nullptr), "") << is_stored;
        EXPECT_NE(leave_after("Ulm").find(HINT), std::string::npos) << is_stored;
        // A new number does not make it another document, so the second change of the city stays
        // silent.
        editor_.document().change_form([](sales::EditorForm& form) { form.doc_number = "RE-9"; });
        EXPECT_EQ(leave_after("Bonn"), "") << is_stored;
    }
}

TEST_F(EInvoiceTabTest, TheCodeThatIsStillBeingTypedBelongsToTheOpenInvoice)
{
    ASSERT_TRUE(editor_.open_snapshot(orvedo::test::sample_invoice()));
    enter_form();
    window_.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window_));
    auto* currency = child<QComboBox>(tab_, "invoice_currency");
    currency->setFocus();
    // The typed code replaces the present one instead of being added to it.
    currency->lineEdit()->selectAll();
    QTest::keyClicks(currency->lineEdit(), "chf"); // which shows proposals
    // Neither Enter nor a change of focus has ended the input. The question has to count the
    // pending code as a change all the same, and the document then holds it in capitals.
    EXPECT_NE(ui::test::accept_messages([&] { window_.confirm_discard_if_needed("Neues Dokument"); }), "");
    EXPECT_EQ(editor_.document().form().currency, "CHF");
}

TEST_F(EInvoiceTabTest, ThePreliminaryCheckNamesRefusedAndInventedCodes)
{
    auto invoice = orvedo::test::sample_invoice();
    // This wrong code comes with the document, while "Taler" is typed into a field. The check has
    // to name both.
    invoice["lines"][0]["unit_code"] = "QQQ";
    ASSERT_TRUE(editor_.open_snapshot(invoice));
    enter_form();
    auto* currency = child<QComboBox>(tab_, "invoice_currency");
    currency->lineEdit()->setText("Taler");
    emit currency->lineEdit()->editingFinished();
    const auto report = [&] {
        QString said;
        // Has to be queued before the click: the modal dialog keeps click() from returning, and
        // the timer fires in the dialog's own event loop. Closing the dialog there lets the click
        // come back.
        QTimer::singleShot(0, &tab_, [&said] {
            auto* dialog = QApplication::activeModalWidget();
            for (const auto* label : dialog->findChildren<QLabel*>())
                said += label->text() + '\n';
            dialog->close();
        });
        child<QPushButton>(tab_, "check_form")->click();
        return said;
    };
    EXPECT_TRUE(report().contains("„Taler“ steht nicht in der Liste"));
    // The refused text is named once. Afterwards the field shows a valid code again, but the unit
    // code is still in the document and is reported again.
    const auto second = report();
    EXPECT_FALSE(second.contains("Taler")) << "the field shows EUR";
    EXPECT_TRUE(second.contains("Ungültiger Einheitencode: QQQ") && second.contains("BUSINESS RULES FEHLER"))
        << from_qt(second);
}

TEST_F(EInvoiceTabTest, AnOfferCannotBeChangedThere)
{
    editor_.new_document("OFFER");
    enter_form();
    // The form shows an offer but is locked, and the visit must not turn the document into an
    // invoice.
    EXPECT_FALSE(field("invoice_id")->isEnabled());
    EXPECT_FALSE(child<QPushButton>(tab_, "write_xml")->isEnabled());
    EXPECT_EQ(editor_.document().form().current_doc_type, "OFFER");
}

TEST_F(EInvoiceTabTest, AFinalInvoiceTakesOnlyWhatItsEInvoiceNeeds)
{
    open_final_invoice();
    enter_form();
    EXPECT_FALSE(field("invoice_id")->isEnabled());
    ASSERT_TRUE(field("invoice_Buyerreference")->isEnabled());
    // Taken before anything is typed, to show below that saving leaves the stored document as it
    // was.
    const auto stored = window_.repositories().sales_repo()->load_document("INVOICE", number());

    field("invoice_Buyerreference")->setText("04011000-12345-03");
    child<QPushButton>(tab_, "save_form")->click();
    EXPECT_FALSE(editor_.document().has_unsaved_changes());
    EXPECT_EQ(window_.repositories().sales_repo()->load_document("INVOICE", number()), stored);

    // Another document empties the field first; otherwise the reference seen after opening could
    // be the one still standing there.
    editor_.new_document("INVOICE");
    const auto shows_reference
        = [&] { return field("invoice_Buyerreference")->text() == "04011000-12345-03"; };
    EXPECT_TRUE(QTest::qWaitFor([&] { return !shows_reference(); }));
    ASSERT_TRUE(editor_.open_snapshot(*stored));
    EXPECT_TRUE(QTest::qWaitFor(shows_reference));

    window_.select_tab("Dokumenteditor");
    // Leaves the final invoice once more, so that the form has to read its additions anew while
    // the database refuses.
    editor_.new_document("INVOICE");
    enter_form();
    window_.select_tab("Dokumenteditor");
    ASSERT_TRUE(editor_.open_snapshot(*stored));
    // Refuses to open the database. Without the stored additions the form cannot know what an
    // input would replace, so it locks the field.
    database::set_may_open([](const auto&) { return false; });
    enter_form();
    EXPECT_FALSE(field("invoice_Buyerreference")->isEnabled()) << "nobody knows what is stored";
    // An empty function lifts the refusal; the steps below need the database again.
    database::set_may_open({});
    // A locked form has nothing to save, so leaving asks nothing.
    EXPECT_EQ(ui::test::accept_messages([&] { window_.confirm_discard_if_needed("Neues Dokument"); }), "");
    window_.select_tab("Dokumenteditor");
    // Coming back reads the additions again: a failed reading is not remembered as "there are
    // none".
    enter_form();
    EXPECT_TRUE(shows_reference());
}

TEST_F(EInvoiceTabTest, AFinalInvoiceShowsItsReferenceAndTakesTheBuyersMail)
{
    auto snapshot = orvedo::test::sample_invoice();
    // Both places have to be empty, or the field would show a reference and not the hint about
    // what is written without one.
    snapshot["reference"]["buyer_reference"] = snapshot["invoice"]["buyer_reference"] = "";
    snapshot["buyer"].update({{"email", "info@kunde.example"}, {"contact_email", ""}});
    open_final_invoice(snapshot);
    enter_form();
    // Maps the open document with its stored additions, so it shows only what has been saved and
    // not what merely stands in the fields.
    const auto written = [&] {
        return einvoice::map_document(einvoice::with_additions(editor_.document().build_document().snapshot,
            einvoice::EInvoiceAdditions(*window_.repositories().repo()).load(number())));
    };
    // The hint has to name the very reference that the mapping would write.
    EXPECT_TRUE(QTest::qWaitFor([&] {
        return field("invoice_Buyerreference")->placeholderText()
            == to_qt("ohne Eingabe: " + written().buyer_reference);
    })) << field("invoice_Buyerreference")->placeholderText().toStdString();
    EXPECT_EQ(field("customer_email")->text(), "info@kunde.example");
    field("customer_email")->setText("einkauf@kunde.example");
    child<QPushButton>(tab_, "save_form")->click();
    // contact_email was empty and the form showed email; the typed address still has to win in the
    // mapped document.
    EXPECT_EQ(written().buyer.email, "einkauf@kunde.example");
}

TEST_F(EInvoiceTabTest, AsksBeforeWhatWasTypedForAFinalInvoiceIsLost)
{
    open_final_invoice();
    enter_form();
    field("invoice_Buyerreference")->setText("04011000-12345-03");
    // Accepting the question saves and lets the user go on, so a second call finds nothing left to
    // ask.
    const auto leave = [&] { EXPECT_TRUE(window_.confirm_discard_if_needed("Neues Dokument")); };
    EXPECT_NE(ui::test::accept_messages(leave), "");
    EXPECT_EQ(ui::test::accept_messages(leave), "") << "it is saved now";
    const einvoice::EInvoiceAdditions additions(*window_.repositories().repo());
    // The additions are kept by the document's number, under the path of the field in the
    // snapshot.
    EXPECT_EQ(additions.load(number())["reference.buyer_reference"], "04011000-12345-03");
}

TEST_F(EInvoiceTabTest, AWrongFieldIsMarkedUntilItIsMended)
{
    ASSERT_TRUE(editor_.open_snapshot(orvedo::test::sample_invoice()));
    enter_form();
    auto* phone = field("supplier_contact_phone");
    phone->setText("");
    // The mark follows the text with a delay, both when it appears and when it goes.
    EXPECT_TRUE(QTest::qWaitFor([&] { return is_invalid(phone); }));
    phone->setText("02999 4410");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !is_invalid(phone); }));
}

TEST_F(EInvoiceTabTest, AnInvoiceIsHandedOverWithItsWayBack)
{
    ASSERT_TRUE(editor_.open_snapshot(orvedo::test::sample_invoice()));
    window_.select_tab("Dokumenteditor");
    // No number is given; the invoice that is open in the editor is enough.
    EXPECT_TRUE(hand_over_invoice(window_, "INVOICE", "", EInvoiceView::zugferd));
    EXPECT_EQ(window_.current_tab(), "E-Rechnung");
    EXPECT_EQ(child<QComboBox>(tab_, "profile")->currentText(), "ZUGFeRD");
    // The hand-over has to leave an entry in the navigation, or there would be no way back to the
    // editor.
    EXPECT_TRUE(window_.navigation().go_back());
    EXPECT_EQ(window_.current_tab(), "Dokumenteditor");
    EXPECT_FALSE(hand_over_invoice(window_, "OFFER", "AN-1", EInvoiceView::xrechnung));
}

TEST_F(EInvoiceTabTest, TheWindowLogFollowsAnInvoiceIntoTheForm)
{
    open_final_invoice();
    // The editor now holds another document, so the hand-over has to load the stored one by its
    // number.
    editor_.new_document("INVOICE");
    platform::set_environment("ORVEDO_DIAG_FULLSCREEN", "1");
    EXPECT_TRUE(hand_over_invoice(window_, "INVOICE", number(), EInvoiceView::xrechnung));
    EXPECT_TRUE(QTest::qWaitFor([&] { return field("invoice_id")->text() == to_qt(number()); }));
    // The variable belongs to the whole process and would go on to the tests that follow.
    platform::unset_environment("ORVEDO_DIAG_FULLSCREEN");

    std::vector<std::string> events;
    Json taken_over;
    for (const auto& line : split(orvedo::test::read_text(get_logs_root() / "fullscreen_diag.log"), "\n"))
        if (const auto event = parse_json(line)) {
            events.push_back(text_at(*event, "event"));
            if (events.back() == "XR_SYNC_FROM_EDITOR_END")
                taken_over = *event;
        }
    // Each step has to be logged exactly once: a second entry would mean that the invoice was
    // loaded or handed over twice.
    for (const char* event : {"WF_XR_HANDOFF_START", "WF_XR_HANDOFF_SNAPSHOT_LOADED",
             "XR_TRANSFER_CONTEXT_BEFORE", "XR_LOAD_SNAPSHOT_START", "XR_TRANSFER_CONTEXT_AFTER",
             "XR_LOAD_SNAPSHOT_END", "XR_SYNC_FROM_EDITOR_SNAPSHOT", "WF_XR_HANDOFF_END"})
        EXPECT_EQ(std::ranges::count(events, event), 1) << event;
    EXPECT_EQ(text_at(taken_over, "result"), "ok");
    EXPECT_EQ(get(taken_over, "transfer_readonly"), true);
    EXPECT_EQ(text_at(taken_over, "last_saved_snapshot_id").size(), 8) << "no whole id is logged";
}

// Pictures of the form in both themes, for the eye: set ORVEDO_GALLERY to a folder.
TEST_F(EInvoiceTabTest, EndsWithItsWindowsStillOpen)
{
    enter_form();
    tab_.open_bundle_window();
    tab_.open_pack_window();
    // Both dialogs are still open when the test ends, so taking down the fixture has to cope with
    // them.
    EXPECT_EQ(tab_.findChildren<QDialog*>().size(), 2);
}

TEST_F(EInvoiceTabTest, ShowsTheFormAtEverySize)
{
    ASSERT_TRUE(editor_.open_snapshot(orvedo::test::sample_invoice()));
    enter_form();
    // Empty if the variable is not set: then no picture is written and a short wait is enough for
    // the layout.
    const QString folder = qEnvironmentVariable("ORVEDO_GALLERY");
    for (const char* theme : {"default", "dark"}) {
        apply_theme(theme);
        for (const int width : {1440, 1000, 850}) {
            window_.resize(width, 900);
            QTest::qWait(folder.isEmpty() ? 10 : 600);
            auto* page = child<QWidget>(tab_, "einvoice_fields");
            // A page that needs more than the window's width would push fields beyond its edge;
            // 850 is the hardest case here.
            EXPECT_LE(page->minimumSizeHint().width(), window_.width()) << "nothing is out of reach";
            if (!folder.isEmpty()) {
                window_.grab().save(QString("%1/einvoice-%2-%3.png").arg(folder, theme).arg(width));
                page->grab().save(QString("%1/einvoice-page-%2-%3.png").arg(folder, theme).arg(width));
            }
        }
    }
}
