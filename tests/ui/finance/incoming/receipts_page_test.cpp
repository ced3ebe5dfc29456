/*
 * Tests the two receipt pages, books and inbox, side by side in one window and on one store.
 * Documents are written straight to the store or added through the commands, and the tests then
 * count the rows each page comes to show, since a decision in one page can move a document to the
 * other. Messages and file dialogs block the code that opens them, so answer and add_file arrange
 * their replies beforehand with timers. The tests also cover the metadata editor, the report on
 * missing receipts and the import of e-invoices.
 */
#include "ui/finance/incoming/receipts_page.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/json_access.h"
#include "support/app_data.h"
#include "ui/finance/incoming/einvoice_import.h"
#include "ui/finance/incoming/metadata_editor.h"
#include "ui/finance/incoming/missing_report.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"
#include "ui/widgets/lists/document_list_view.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// What the tabs around the two pages do for them.
class Host final : public QWidget, public ReceivedDocumentsConsumer {
public:
    // The pages get no parent here; the layout set on this widget makes them its children, which
    // then own and delete them.
    Host(AppContext& app, QWidget* parent)
        : QWidget(parent), books(new ReceiptsPage(app, ReceiptsMode::books)),
          inbox(new ReceiptsPage(app, ReceiptsMode::inbox))
    {
        auto* column = new QVBoxLayout(this);
        column->addWidget(books);
        column->addWidget(inbox);
    }
    // Both pages are told of each change, because a released document leaves the inbox and appears
    // in the books.
    void on_received_document_changed(const std::string& id) override
    {
        books->on_received_document_changed(id);
        inbox->on_received_document_changed(id);
    }

    ReceiptsPage* books;
    ReceiptsPage* inbox;
};

class ReceiptsView : public ui::test::WindowTest {
protected:
    ReceiptsView()
    {
        // Scan and photo belong to the books, the XML invoice to the inbox. That gives the 2 and 1
        // rows from which the tests count on.
        documents_.upsert_incoming_document(
            {{"id", "scan"}, {"source_type", "PDF"}, {"source_filename", "Scan.pdf"}, {"note", "Diesel"}});
        documents_.upsert_incoming_document(
            {{"id", "photo"}, {"source_type", "IMAGE"}, {"vendor_number", "L1"}});
        documents_.upsert_incoming_document({{"id", "xr"}, {"source_type", "EINV_XML"}});
        documents_.append_incoming_document_event("xr", "validated", {{"status", "GREEN"}});
        window_.resize(1280, 1000);
        window_.show();
        window_.select_tab("Finanzen");
        host_.books->enter();
        host_.inbox->enter();
        // Waits until both lists have been read, so that no test starts on a half-filled page.
        EXPECT_TRUE(shows(*host_.books, 2));
        EXPECT_TRUE(shows(*host_.inbox, 1));
    }

    static DocumentListView& list(ReceiptsPage& page) { return *child<DocumentListView>(page, "receipts"); }
    static bool shows(ReceiptsPage& page, int count)
    {
        // Polls while events are processed and gives false once the time runs out, so a wrong
        // count shows up as a failed expectation.
        return QTest::qWaitFor([&] { return list(page).shown_count() == count; });
    }
    static std::string selected(ReceiptsPage& page)
    {
        const auto rows = list(page).get_selected();
        return rows.empty() ? "" : text_at(rows.front(), "id");
    }
    static void select(ReceiptsPage& page, const std::string& id)
    {
        // ASSERT_TRUE leaves just this helper, not the calling test, and needs a function that
        // returns void.
        ASSERT_TRUE(list(page).select_where([&](const Json& row) { return text_at(row, "id") == id; }));
        // Lets reactions that were queued by the selection run before the test goes on.
        QApplication::processEvents();
    }
    // Has to be called before the step that opens the message, since that step does not return
    // until the message is closed. Both texts are kept as bare pointers until the timer fires, so
    // pass string literals.
    void answer(const char* expected, const char* button = "message_ok")
    {
        // Stays at 1 until a message has turned up, and is set to 0 before the click that closes
        // it.
        awaited_ = 1;
        QTimer::singleShot(0, &window_, [this, expected, button] {
            auto* message = QApplication::activeModalWidget();
            // No message yet, so the call queues itself again and looks once more in the next
            // round of the event loop.
            if (!message)
                return answer(expected, button);
            awaited_ = 0;
            EXPECT_TRUE(child<QLabel>(*message, "message_text")->text().contains(expected));
            child<QPushButton>(*message, button)->click();
        });
    }

    // Chooses the file where one is asked for. Answers what the user was told.
    QString add_file(const std::filesystem::path& file, const char* answer = "message_ok",
        const std::function<void()>& command = {})
    {
        // Texts are appended, so a command that shows several messages returns them in a row; one
        // that shows none returns an empty string.
        QString told;
        QTimer clock;
        QObject::connect(&clock, &QTimer::timeout, [&] {
            auto* dialog = QApplication::activeModalWidget();
            // The file name field is looked up by name inside the dialog, which works with Qt's
            // own file dialog but not with one of the platform.
            if (auto* files = qobject_cast<QFileDialog*>(dialog)) {
                files->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(file.string()));
                // accept is protected in QFileDialog, so it is called by name through the
                // meta-object.
                QMetaObject::invokeMethod(files, "accept");
            } else if (dialog && dialog->objectName() == "message") {
                told += child<QLabel>(*dialog, "message_text")->text();
                child<QPushButton>(*dialog, answer)->click();
            }
        });
        clock.start(20);
        // Without a command the file is added as a receipt. Either way the call blocks while its
        // dialogs are open, and the timer above answers them. The cast to void gives both branches
        // the same type.
        command ? command() : void(ReceiptCommands(window_, &host_).add_receipt());
        return told;
    }

    // The host and the store access below are taken from this window, so it has to be declared
    // first.
    App window_{{{"Finanzen", [](AppContext& app, QWidget* parent) { return new Host(app, parent); }}}};
    Host& host_ = dynamic_cast<Host&>(*window_.tab_widget("Finanzen"));
    einvoice::IncomingDocuments documents_{*window_.repositories().repo()};
};

}

TEST_F(ReceiptsView, AReleasedInvoiceMovesFromTheInboxIntoTheBooks)
{
    select(*host_.inbox, "xr");
    child<QPushButton>(*host_.inbox, "accept")->click();
    // Checked right after the click, with no waiting in between: the buttons must be off before
    // the list is read again, or a second click would decide the next document.
    for (const auto* button : {"accept", "reject", "accept_selected", "reject_selected"})
        EXPECT_FALSE(child<QPushButton>(*host_.inbox, button)->isEnabled()) << "people double-click";
    EXPECT_TRUE(shows(*host_.inbox, 0));
    EXPECT_TRUE(shows(*host_.books, 3));
}

TEST_F(ReceiptsView, SeveralDecisionsAreSummedUp)
{
    // Of the three documents the XML invoice can be released; scan and photo are already in the
    // books and are skipped.
    answer("Freigegeben: 1\nÜbersprungen: 2\nFehler: 0");
    ReceiptCommands(window_, &host_).accept(finance::read_receipts(*window_.repositories().repo()));
    EXPECT_TRUE(shows(*host_.books, 3));
}

TEST_F(ReceiptsView, TheDocumentBeingEditedStaysSelected)
{
    // Opens the editor for the scan by a jump, as another part of the program would.
    host_.books->enter_at(
        {.view = FinanceView::incoming, .step = FinanceStep::edit_document, .document_id = "scan"});
    ASSERT_TRUE(QTest::qWaitFor([&] { return host_.books->findChild<MetadataEditor*>(); }));
    auto& editor = *host_.books->findChild<MetadataEditor*>();
    // Selecting another row while the editor is open brings a message, and the selection has to
    // return to the scan afterwards.
    answer("noch geöffnet");
    select(*host_.books, "photo");
    EXPECT_TRUE(QTest::qWaitFor([&] { return selected(*host_.books) == "scan"; }));

    // The typed amount makes the editor hold unsaved changes, so leaving now asks first, and
    // cancel must make confirm_leaving return false.
    QTest::keyClicks(child<QLineEdit>(editor, "amount_gross"), "1.234,50");
    answer("Änderungen verwerfen?", "message_cancel");
    EXPECT_FALSE(host_.books->confirm_leaving("Orvedo beenden"));
    child<QPushButton>(editor, "save")->click();
    // The German notation "1.234,50" has to be stored as the number 1234.5, with the dot read as a
    // thousands separator.
    EXPECT_EQ(documents_.get_incoming_document("scan").value()["amount_gross"], 1234.5);
    // With the editor gone, another row can be selected again without a message.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !host_.books->findChild<MetadataEditor*>(); }));
    select(*host_.books, "photo");
    EXPECT_EQ(selected(*host_.books), "photo");
}

TEST_F(ReceiptsView, AJumpsFilterGoesWhenTheUserComesByHimself)
{
    // Only the photo has vendor number L1, so one of the two rows is left.
    host_.books->enter_at({.view = FinanceView::incoming, .vendor_number = "L1"});
    EXPECT_TRUE(shows(*host_.books, 1));
    // Entering without a target drops the filter of the jump, and both rows are back.
    host_.books->enter();
    EXPECT_TRUE(shows(*host_.books, 2));
    // The search finds the scan by its note "Diesel", although it is typed in lower case.
    QTest::keyClicks(child<QLineEdit>(*host_.books, "search"), "diesel");
    EXPECT_TRUE(shows(*host_.books, 1));
}

TEST_F(ReceiptsView, TheReportLeadsToTheDocumentWithoutPayment)
{
    // A debit of 20 with no link to a document: the one payment the report has to list.
    finance::BankTransactions(*window_.repositories().repo())
        .upsert_bank_transaction({{"tx_fingerprint", "1"}, {"booking_date", "2026-03-20"}, {"amount", -20.0},
            {"direction", "DEBIT"}, {"purpose", "Diesel"}});
    ReceiptCommands commands(window_, &host_);
    MissingReport report(window_, commands, &host_);
    std::string taken;
    // Records which document the report hands on, in place of the step that would otherwise
    // follow.
    report.on_step = [&](const finance::Receipt& receipt, MissingReceiptStep) { taken = receipt.id(); };
    auto& payments = *child<DocumentListView>(report, "payments");
    auto& documents = *child<DocumentListView>(report, "documents");
    // Scan, photo and XML invoice are all without a payment, whichever page they belong to.
    ASSERT_TRUE(QTest::qWaitFor([&] { return documents.shown_count() == 3; }));
    EXPECT_EQ(payments.shown_count(), 1);

    ASSERT_TRUE(documents.select_where([](const Json& row) { return text_at(row, "id") == "photo"; }));
    child<QPushButton>(report, "edit_metadata")->click();
    EXPECT_EQ(taken, "photo");
}

TEST_F(ReceiptsView, AnInvoiceWithinAPdfNeedNotBeTyped)
{
    const auto pdf = orvedo::test::standards_data("zugferd/pdf/BASIC_Einfach_fx.pdf");
    // The sample files are not present everywhere; without them the test is skipped and does not
    // fail.
    if (pdf.empty())
        GTEST_SKIP() << "no standards data";
    // The PDF is added as a plain receipt, but it contains an e-invoice and therefore has to go to
    // the inbox: 1 becomes 2 there, and the books stay at 2.
    auto told = add_file(pdf);
    EXPECT_TRUE(told.startsWith("Diese PDF enthält eine E-Rechnung.")) << told.toStdString();
    EXPECT_FALSE(told.contains("Schon vorhanden"));
    EXPECT_TRUE(shows(*host_.inbox, 2));
    EXPECT_TRUE(shows(*host_.books, 2));

    const auto xml = orvedo::test::standards_data("einvoices/factur-x/BASIC_Einfach.xml");
    // The same invoice as XML. The message says it is already there, yet it is still taken in, so
    // the inbox goes to 3.
    told = add_file(xml, "message_ok", [&] { import_einvoices(window_, &host_); });
    EXPECT_TRUE(told.contains("Schon vorhanden")) << told.toStdString();
    EXPECT_TRUE(shows(*host_.inbox, 3));
}

TEST_F(ReceiptsView, APdfThatWasNoEInvoiceBecomesAReceiptUnasked)
{
    const auto pdf = orvedo::test::standards_data("zugferd/pdf/Aufmass.pdf");
    if (pdf.empty())
        GTEST_SKIP() << "no standards data";
    // The import counts the PDF as skipped but keeps it in the inbox, which now has 2 rows.
    const auto told = add_file(pdf, "message_ok", [&] { import_einvoices(window_, &host_); });
    EXPECT_TRUE(told.contains("übersprungen: 1")) << told.toStdString();
    EXPECT_TRUE(shows(*host_.inbox, 2));
    // Adding it as a receipt afterwards asks nothing and moves the existing document: the books go
    // to 3 and the inbox back to 1. A third attempt does ask, because it is a receipt by then.
    EXPECT_EQ(add_file(pdf), "");
    EXPECT_TRUE(shows(*host_.books, 3));
    EXPECT_TRUE(shows(*host_.inbox, 1)) << "the tax adviser gets it once";
    EXPECT_TRUE(add_file(pdf, "message_cancel").contains("bereits als Beleg hinzugefügt"));
}

TEST_F(ReceiptsView, AnInvoiceThatWasAlsoSentAsXmlIsNamedOnceItIsTyped)
{
    // Uses the id of the fixture's XML invoice again, giving that document a number, date and
    // amount to compare with.
    documents_.upsert_incoming_document({{"id", "xr"}, {"source_type", "EINV_XML"}, {"invoice_number", "7"},
        {"invoice_date", "2026-04-03"}, {"amount_gross", 119.0}});
    // add_file serves here just to collect messages: the command opens no file dialog, so the
    // empty path is not used. Each call opens a new editor on the scan as stored at that moment.
    const auto save = [&](const char* field, const char* value) {
        return add_file({}, "message_ok", [&] {
            auto* editor = new MetadataEditor(
                window_, documents_.get_incoming_document("scan").value(), "Scan.pdf", host_.books);
            // The first three fields match the XML invoice apart from its number; the last pair is
            // what each call adds.
            for (const auto& [name, text] : {std::pair("vendor_name_raw", "Holz AG"),
                     {"invoice_date", "2026-04-03"}, {"amount_gross", "119"}, {field, value}}) {
                // The second call finds the fields filled by the first, and typing without
                // clearing would append to them.
                child<QLineEdit>(*editor, name)->clear();
                QTest::keyClicks(child<QLineEdit>(*editor, name), text);
            }
            child<QPushButton>(*editor, "save")->click();
        });
    };
    EXPECT_TRUE(save("invoice_number", "7").contains("Rechnung 7 von Holz AG"));
    // The same document saved again with a due date brings no second message.
    EXPECT_EQ(save("due_date", "2026-05-03"), "");
}

TEST_F(ReceiptsView, TheInboxSelectsWhatWasDecidedElsewhere)
{
    // A second row gives the inbox something else to have selected when the news of "xr" arrives.
    documents_.upsert_incoming_document({{"id", "other"}, {"source_type", "EINV_XML"}});
    host_.inbox->enter();
    ASSERT_TRUE(shows(*host_.inbox, 2));
    select(*host_.inbox, "other");
    // The change is reported while the page is hidden, so the page has to remember it and select
    // the document once it is shown again.
    host_.inbox->hide();
    host_.on_received_document_changed("xr");
    host_.inbox->show();
    EXPECT_TRUE(QTest::qWaitFor([&] { return selected(*host_.inbox) == "xr"; }));
}

TEST_F(ReceiptsView, AFileIsNotAddedTwiceUnasked)
{
    const auto scan = data_.scratch() / "scan.pdf";
    orvedo::test::write_text(scan, "%PDF");
    // The first time nothing is asked; the second time the same file brings the question. Cancel
    // must add nothing, so the books have 3 rows, not 4.
    EXPECT_EQ(add_file(scan), "");
    EXPECT_TRUE(add_file(scan, "message_cancel").contains("bereits als Beleg hinzugefügt"));
    EXPECT_TRUE(shows(*host_.books, 3));

    const auto photo = data_.scratch() / "photo.png";
    orvedo::test::write_text(photo, "PNG");
    EXPECT_EQ(add_file(photo), "");
    // An image can be a receipt but not an e-invoice, so the import counts it as neither XML nor
    // PDF and imports nothing.
    const auto told = add_file(photo, "message_ok", [&] { import_einvoices(window_, &host_); });
    EXPECT_TRUE(told.startsWith("XML importiert: 0")) << told.toStdString();
    EXPECT_TRUE(told.contains("Weder XML noch PDF: 1")) << told.toStdString();
}
