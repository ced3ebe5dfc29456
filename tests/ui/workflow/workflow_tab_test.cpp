#include "ui/shell/idle_editor.h"
#include "ui/widgets/application.h"

#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/json_access.h"
#include "parties/customers.h"
#include "sales/related/series.h"
#include "sales/rules/draft.h"
#include "sales/store/sales_repository.h"
#include "support/sample_documents.h"
#include "ui/shell/main_window.h"
#include "ui/shell/mode_control.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/workflow/document_filter.h"
#include "ui/workflow/series_dialog.h"
#include "ui/workflow/workflow_tab.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTableView>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// Takes the editor's place and only remembers the snapshot it was given. A null snapshot means
// that nothing is open, so tests can read or set that state directly through the public field.
class OpenedDocuments final : public ui::test::IdleEditor {
public:
    explicit OpenedDocuments(QWidget* parent) : IdleEditor(parent)
    {
        // Names RE-1 as the current document whatever is opened, so a test that needs the open
        // document to match the selected one has to use RE-1.
        shown.current_doc_type = "INVOICE";
        shown.current_doc_id = shown.doc_number = "RE-1";
    }

    bool has_active_document() const override { return !opened.is_null(); }
    bool has_unsaved_changes() const override { return unsaved; }
    bool open_snapshot(const Json& snapshot) override
    {
        opened = snapshot;
        return true;
    }
    void close_document() override { opened = nullptr; }

    // Set by a test to make the editor report changes that have not been saved.
    bool unsaved = false;
    Json opened;
};

class Workflow : public ui::test::WindowTest {
protected:
    Workflow()
    {
        save("INVOICE", "RE-1", "DRAFT");
        save("OFFER", "AN-1", "FINAL");
        window_.resize(1280, 720);
        window_.show();
        window_.select_tab("Workflow");
        // EXPECT and not ASSERT, because the fatal kind returns from the function and cannot be
        // used in a constructor.
        EXPECT_TRUE(shows(2));
    }

    void save(const char* type, const char* number, const char* status)
    {
        auto document = orvedo::test::sample_invoice();
        // Type and number each stand in two places of the sample and are changed together, so that
        // the document does not contradict itself.
        document["meta"]["doc_type"] = document["doc"]["type"] = type;
        document["doc"]["document_number"] = document["invoice"]["number"] = number;
        sales::set_status(document, status);
        repository().save_document_snapshot(document);
    }

    sales::SalesRepository& repository() { return *window_.repositories().sales_repo(); }
    DocumentListView& list() { return *child<DocumentListView>(tab_, "documents"); }
    bool shows(int count)
    {
        // The wait keeps the event loop running, so a list that is filled later still gets its
        // rows. It gives up after five seconds, Qt's default, and returns false.
        return QTest::qWaitFor([&] { return list().shown_count() == count; });
    }
    void select(const std::string& number)
    {
        // A failed ASSERT leaves only this helper; the calling test goes on and still reports the
        // failure.
        ASSERT_TRUE(list().select_where([&](const Json& row) { return text_at(row, "id") == number; }));
        // Lets the work that the selection has queued run before the test goes on.
        QApplication::processEvents();
    }
    void press(const char* button) { child<QPushButton>(tab_, button)->click(); }
    void choose(const char* menu, const QString& entry)
    {
        // Set up before the button is pressed, since an open menu runs its own event loop and
        // holds the click up until it closes. The timer fires inside that loop.
        QTimer::singleShot(0, &window_, [entry] {
            auto* popup = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            ASSERT_TRUE(popup);
            // An entry that is not found is passed over silently, so a wrong text shows only in
            // the checks that follow.
            for (auto* action : popup->actions())
                if (action->text() == entry)
                    action->trigger();
            // Triggering an action from code does not close the menu, and the click would go on
            // waiting for it.
            popup->close();
        });
        press(menu);
    }
    void choose_status(const char* status)
    {
        auto* statuses = child<QComboBox>(tab_, "status_menu");
        // Changing the index from code does not send activated, which Qt keeps for a choice made
        // by the user, so the signal is sent by hand below.
        statuses->setCurrentIndex(statuses->findData(status));
        emit statuses->activated(statuses->currentIndex());
    }
    std::string stored_status(const char* type, const char* number)
    {
        const auto document = repository().load_document(type, number);
        // An empty text stands for a document that does not exist, which is how the tests check
        // that one was deleted.
        return document ? text_at(*document, "meta.status") : "";
    }

    // Answers the messages that come up, one after the other.
    void answer(std::vector<std::pair<const char*, QString>> messages)
    {
        // Counts the messages still to come. When the timer below calls this method again, it
        // passes just those that are left, so the number stays right.
        awaited_ = int(messages.size());
        QTimer::singleShot(0, &window_, [this, messages]() mutable {
            auto* message = QApplication::activeModalWidget();
            if (!message) { // the one before is just closing
                answer(messages);
                return;
            }
            // The pair is copied, because its entry is erased from the list before the button name
            // is used.
            const auto [button, expected] = messages.front();
            EXPECT_TRUE(child<QLabel>(*message, "message_text")->text().contains(expected))
                << child<QLabel>(*message, "message_text")->text().toStdString();
            messages.erase(messages.begin());
            --awaited_;
            // The next answer is arranged before the click. The click may bring up the next
            // message at once and would then not return until that one is closed.
            if (!messages.empty())
                answer(messages);
            child<QPushButton>(*message, button)->click();
        });
    }

    // Must stay before the two references below, which point into this window and are set up from
    // it.
    App window_{{
        {"Dokumenteditor", [](AppContext&, QWidget* parent) { return new OpenedDocuments(parent); }},
        {"Workflow", [](AppContext& app, QWidget* parent) { return new WorkflowTab(app, parent); }},
    }};
    // The cast to a reference throws if the window has made another editor, so no test runs with
    // the wrong one.
    OpenedDocuments& editor_ = dynamic_cast<OpenedDocuments&>(*window_.document_editor());
    QWidget& tab_ = *window_.tab_widget("Workflow");
};

}

TEST_F(Workflow, NothingIsAttachedToTheFormerDocument)
{
    const auto* add = child<QPushButton>(tab_, "add_attachment");
    select("RE-1");
    ASSERT_TRUE(QTest::qWaitFor([&] { return add->isEnabled(); }));
    select("AN-1");
    // Selecting has already let waiting events run, and still the button must be off. If it stayed
    // on from RE-1, a file could be added while the details of AN-1 are not there yet.
    EXPECT_FALSE(add->isEnabled()) << "it is still being read";
    EXPECT_TRUE(QTest::qWaitFor([&] { return add->isEnabled(); }));
}

TEST_F(Workflow, FindsADraftAndOpensItInTheEditor)
{
    // Typed in lower case, so the search has to ignore case to find RE-1.
    QTest::keyClicks(child<QLineEdit>(tab_, "filter_search"), "re-1");
    ASSERT_TRUE(shows(1));
    select("RE-1");
    QTest::keyClick(child<QTableView>(list(), "rows"), Qt::Key_Return);
    EXPECT_EQ(text_at(editor_.opened, "doc.document_number"), "RE-1");
    EXPECT_TRUE(editor_.isVisible());
}

TEST_F(Workflow, FindsTheDocumentsOfAPickedCustomer)
{
    auto other = orvedo::test::sample_invoice();
    // The sample's buyer name is remembered before it is replaced. RE-1 and AN-1 keep it, while
    // RE-2 now belongs to "Adler".
    const auto name = text_at(other, "buyer.name");
    other["buyer"]["name"] = "Adler";
    other["doc"]["document_number"] = other["invoice"]["number"] = "RE-2";
    repository().save_document_snapshot(other);
    // The customer has the same name as the buyer and a department as well, which the invoices
    // found in the end must not be missed for.
    parties::Customers(*window_.repositories().repo())
        .upsert_customer({.name = name, .department = "Einkauf"});
    window_.documents_changed();
    ASSERT_TRUE(shows(3));
    QTimer::singleShot(
        0, &window_, [] { child<QPushButton>(*QApplication::activeModalWidget(), "take")->click(); });
    press("filter_customer");
    // RE-1 and AN-1 remain; RE-2 has another buyer.
    EXPECT_TRUE(shows(2));
}

TEST_F(Workflow, ADocumentThatIsNoDraftIsATemplateOnly)
{
    save("INVOICE", "RE-2", "FINAL");
    // The document was saved past the window, so the window has to be told before the list can
    // show it.
    window_.documents_changed();
    ASSERT_TRUE(shows(3));
    select("RE-2");
    // The return key gives a reason that fits the type: a final invoice points to a correction or
    // cancellation, while the offer below is told that only drafts can be edited.
    answer({{"message_ok", "nur eine Korrekturrechnung oder eine Stornorechnung"}});
    QTest::keyClick(child<QTableView>(list(), "rows"), Qt::Key_Return);

    select("AN-1");
    EXPECT_FALSE(child<QPushButton>(tab_, "open_document")->isEnabled());
    answer({{"message_ok", "Bearbeiten lassen sich nur Entwürfe"}});
    QTest::keyClick(child<QTableView>(list(), "rows"), Qt::Key_Return);
    EXPECT_TRUE(editor_.opened.is_null());

    press("use_as_template");
    // The offer was FINAL and had a number. As a template it arrives as a draft without one, so it
    // cannot be taken for the document it came from.
    EXPECT_EQ(text_at(editor_.opened, "meta.status"), "DRAFT");
    EXPECT_EQ(text_at(editor_.opened, "doc.document_number"), "");
}

TEST_F(Workflow, ADocumentThatIsGoneIsNoTemplate)
{
    select("RE-1");
    // Deleted past the window, which is not told. The selected row is still there and now stands
    // for nothing.
    repository().delete_document("INVOICE", "RE-1");
    answer({{"message_ok", "Laden als Vorlage fehlgeschlagen:\nSnapshot für RE-1 nicht gefunden"}});
    press("use_as_template");
    EXPECT_TRUE(editor_.opened.is_null());
}

TEST_F(Workflow, AChangedStatusIsStoredAndTheDocumentStaysSelected)
{
    select("AN-1");
    answer({{"message_ok", "Final → Versendet"}});
    choose_status("SENT");
    EXPECT_EQ(stored_status("OFFER", "AN-1"), "SENT");
    // The list may be read anew after the change, so both the new status and the kept selection
    // are waited for.
    EXPECT_TRUE(QTest::qWaitFor([&] {
        const auto rows = list().get_selected();
        return !rows.empty() && text_at(rows[0], "status_raw") == "SENT";
    }));
}

TEST_F(Workflow, ADocumentThatAnotherHasChangedKeepsItsStatus)
{
    select("AN-1");
    auto newer = *repository().load_document("OFFER", "AN-1");
    // The copy is saved without the former snapshot_id, so the stored document no longer is the
    // one that the selected row was read from. The list is not told, and the change of status has
    // to notice the difference itself.
    newer["meta"]["snapshot_id"] = "";
    repository().save_document_snapshot(newer);
    answer({{"message_ok", "inzwischen an anderer Stelle geändert"}}); // the list still shows the former one
    choose_status("SENT");
    EXPECT_EQ(stored_status("OFFER", "AN-1"), "FINAL");
}

TEST_F(Workflow, WhatIsTypedInTheEditorIsSavedBeforeTheStatusChanges)
{
    select("RE-1");
    press("open_document");
    // The selected document is also the open one and has changes. The message is confirmed, yet
    // the stored status stays DRAFT, so the change is held back and not made on an older state.
    editor_.unsaved = true;
    answer({{"message_ok", "ungespeicherten Änderungen"}});
    choose_status("FINAL");
    EXPECT_EQ(stored_status("INVOICE", "RE-1"), "DRAFT");
}

TEST_F(Workflow, DeletesADraftAfterAQuestion)
{
    // Gives the draft a bank link and a series, both of which refer to it by its number and would
    // outlive it if only the document were deleted.
    const auto store = window_.repositories().repo();
    finance::BankTransactions(*store).upsert_bank_transaction(
        {{"tx_fingerprint", "1"}, {"booking_date", "2026-03-20"}, {"amount", 100.0}});
    finance::BankLinks links(*store);
    // The transaction is the first one in a new database, hence the number 1.
    links.create_bank_tx_link(1, "RE-1", 100);
    const sales::Series series(*store);
    sales::Series(*store).upsert_series_template({{"source_doc_id", "RE-1"}, {"start_date", "2026-01-01"}});
    child<QPushButton>(tab_, "reload")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return child(tab_, "series_banner")->isVisible(); }));
    select("RE-1");
    // The first round is cancelled and must leave everything as it was. The second one is
    // confirmed and ends with a message of success.
    answer({{"message_cancel", "Die Serie, die das Dokument als Vorlage hat, endet damit"}});
    choose("more_menu", "Löschen");
    EXPECT_EQ(stored_status("INVOICE", "RE-1"), "DRAFT");
    // Puts RE-1 into the editor directly, as if it were open, to check that deleting it also
    // closes it there.
    editor_.opened = {{"id", "RE-1"}};
    answer({{"message_ok", "wirklich löschen"}, {"message_ok", "erfolgreich gelöscht"}});
    choose("more_menu", "Löschen");
    EXPECT_EQ(stored_status("INVOICE", "RE-1"), "");
    EXPECT_TRUE(editor_.opened.is_null()) << "Enter would store it again";
    EXPECT_TRUE(shows(1));
    EXPECT_TRUE(links.get_links_for_bank_tx(1).empty()) << "it would pay the next RE-1";
    EXPECT_FALSE(series.get_series_template_by_source("INVOICE", "RE-1")) << "nor is that one a template";
}

TEST_F(Workflow, ALinkDrawnByHandLeadsFromOneDocumentToTheOther)
{
    select("AN-1");
    // The dialog holds up the press below, so what happens in it is arranged first.
    QTimer::singleShot(0, &window_, [] {
        auto* dialog = QApplication::activeModalWidget();
        ASSERT_TRUE(dialog);
        auto* targets = child<DocumentListView>(*dialog, "targets");
        // Two documents exist but only one is offered, since the selected offer is left out.
        EXPECT_EQ(targets->shown_count(), 1) << "nothing is linked to itself";
        targets->select_by_index(0);
        child<QPushButton>(*dialog, "link")->click();
    });
    press("link_document");
    // Follows the link from AN-1 to RE-1 and back again, so the link has to work from both ends
    // though it was drawn from one.
    for (const auto* next : {"RE-1", "AN-1"}) {
        ASSERT_TRUE(QTest::qWaitFor([&] {
            // Looked up anew at each try, as the button may not exist until the details of the
            // selected document have been read.
            auto* link = tab_.findChild<QPushButton*>("linked_document");
            return link && link->text().contains(next);
        })) << next;
        press("linked_document");
        ASSERT_EQ(list().get_selected().size(), 1);
        EXPECT_EQ(text_at(list().get_selected()[0], "id"), next);
    }
    // The loop ends on AN-1. The question about deleting it names RE-1 as what came from it, and
    // cancelling leaves both in place.
    answer({{"message_cancel", "Daraus entstanden: Rechnung RE-1.\nWas zu einem Auftrag gehört"}});
    choose("more_menu", "Löschen");
}

TEST_F(Workflow, ADueSeriesIsDraftedPastOneThatFails)
{
    sales::Series series(*window_.repositories().repo());
    // No document has this number, so its draft must fail. It starts a day before the other
    // series, and the failure must not keep RE-1 from its draft.
    series.upsert_series_template({{"source_doc_id", "RE-404"}, {"start_date", "2026-01-01"}});
    series.upsert_series_template({{"source_doc_id", "RE-1"}, {"source_doc_number", "RE-1"},
        {"start_date", "2026-01-02"}, {"auto_open", 1}});
    child<QPushButton>(tab_, "reload")->click();
    auto* banner = child(tab_, "series_banner");
    ASSERT_TRUE(QTest::qWaitFor([&] { return banner->isVisible(); }));
    answer({{"message_ok", "RE-404"}});
    press("draft_due_series");
    EXPECT_EQ(stored_status("INVOICE", "RE-1-01"), "DRAFT");
    // auto_open is set for this series, so its draft is also handed to the editor.
    EXPECT_EQ(text_at(editor_.opened, "doc.document_number"), "RE-1-01");

    child<QPushButton>(tab_, "reload")->click();
    // RE-1, AN-1 and the new draft RE-1-01.
    ASSERT_TRUE(shows(3));
    select("RE-1-01");
    answer({{"message_ok", "Serientermin 02.01.2026 wird damit wieder fällig"},
        {"message_ok", "erfolgreich gelöscht"}});
    choose("more_menu", "Löschen");
    // Asks for what is due on the day the series started. A due date still moved on past
    // 02.01.2026 would leave RE-1 out, so deleting the draft must have set it back.
    EXPECT_EQ(text_at(series.list_due_series_templates(5, "2026-01-02").back(), "source_doc_id"), "RE-1");
}

// Whoever raises a price marks the first invoice that has it.
TEST_F(Workflow, ASeriesCanTakeThePlaceOfTheFormerOne)
{
    auto former = *repository().load_document("INVOICE", "RE-1");
    // RE-1 gets an amount of its own while the invoices saved below keep the sample's, so the
    // running series has to be recognised although the price differs.
    set_path(former, "amounts.total_gross", 4000);
    repository().save_document_snapshot(former);
    const auto store = window_.repositories().repo();
    sales::Series series(*store);
    series.upsert_series_template({{"source_doc_id", "RE-1"}, {"template_label", "Wartung"}});
    // Cancelling comes first and leaves the series of RE-1 active. The other way round, it would
    // already have ended before the cancel was checked.
    for (const auto& [number, button] : {std::pair("RE-2", "message_cancel"), {"RE-3", "message_ok"}}) {
        save("INVOICE", number, "FINAL");
        SeriesDialog dialog(window_, {{"doc_type", "INVOICE"}, {"id", number}, {"number", number}}, &window_);
        answer({{button, "läuft schon „Wartung“"}});
        // Meanwhile the right to write is lost, and the database bound anew.
        QTimer::singleShot(0, &window_, [&] { window_.mode_control().backends().reconnect(); });
        child<QPushButton>(dialog, "save")->click();
        // The new series is stored with either answer; the answer decides only whether the former
        // one goes on.
        EXPECT_TRUE(series.get_series_template_by_source("INVOICE", number));
        EXPECT_EQ(flag_at(*series.get_series_template_by_source("INVOICE", "RE-1"), "active"),
            button == std::string("message_cancel"));
    }
}

TEST_F(Workflow, TheBannerGoesWhenNoSeriesIsDueAnyMore)
{
    sales::Series series(*window_.repositories().repo());
    Json template_row = {{"source_doc_id", "RE-1"}, {"start_date", "2026-01-01"}};
    series.upsert_series_template(template_row);
    child<QPushButton>(tab_, "reload")->click();
    auto* banner = child(tab_, "series_banner");
    ASSERT_TRUE(QTest::qWaitFor([&] { return banner->isVisible(); }));
    // The series is switched off past the window, so the banner is still visible when its button
    // is pressed. The press finds nothing due and has to bring the banner up to date.
    template_row["active"] = 0;
    series.upsert_series_template(template_row);
    press("draft_due_series");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !banner->isVisible(); }));
}

TEST_F(Workflow, ShowsTheInvoicesOfOneCustomerAndTheWayBack)
{
    auto& target = dynamic_cast<NavigationTarget&>(tab_);
    target.apply_navigation_payload({{"action", "contacts_customer_invoices"}});
    // Without a customer number the list must stay as it is. The wait watches for a change for 100
    // milliseconds, and its failure is the expected result.
    EXPECT_FALSE(QTest::qWaitFor([&] { return list().shown_count() != 2; }, 100));
    auto other = orvedo::test::sample_invoice();
    other["doc"]["document_number"] = other["invoice"]["number"] = "RE-2";
    other["buyer"]["customer_id"] = "K-1";
    repository().save_document_snapshot(other);
    target.apply_navigation_payload({{"action", "contacts_customer_invoices"}, {"customer_number", "K-1"}});
    EXPECT_TRUE(shows(1));
    EXPECT_TRUE(child<QLabel>(tab_, "document_count")->text().endsWith("nur Kundennummer K-1"));
    // The state is taken while the list is limited to K-1. Given back later as a payload, it has
    // to restore the same limit.
    const auto way_back = tab_.findChild<DocumentFilter*>()->state();
    target.apply_navigation_payload({{"filter_type", "Rechnungen"}, {"filter_status", "all"}});
    // Both invoices are shown, so the new payload has also lifted the limit to one customer.
    EXPECT_TRUE(shows(2));
    target.apply_navigation_payload(way_back);
    EXPECT_TRUE(shows(1));
    // The number to select is passed as invoice_number even though the document is an offer.
    target.apply_navigation_payload(
        {{"filter_type", "Angebote"}, {"filter_status", "all"}, {"invoice_number", "AN-1"}});
    EXPECT_TRUE(shows(1));
    EXPECT_TRUE(QTest::qWaitFor([&] { return list().get_selected().size() == 1; }));
}
