/*
 * Drives the dunning view inside a whole application window whose store the tests fill themselves.
 * Invoices, bookings and customers are saved first, then a jump with enter_at picks an invoice,
 * and the test reads back which row is selected and whether a reminder may be sent. Reading is
 * awaited after a jump, because the list does not have to be ready when enter_at returns. Letters
 * open modal dialogs that block the clicking code, so a timer set up before the click reads and
 * closes them. The questions before a letter are answered with cancel, and two tests check that no
 * reminder was recorded then.
 */
#include "ui/finance/dunning/dunning_view.h"

#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "finance/dunning/dunning_events.h"
#include "foundation/json_access.h"
#include "parties/customers.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"
#include "ui/widgets/lists/document_list_view.h"

#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

class Dunning : public ui::test::WindowTest {
protected:
    // The members are initialised before this body runs, so the window and its store already exist
    // when the invoices are saved.
    Dunning()
    {
        // Only the first element names std::pair; the braces after it take their type from it.
        // With a payable amount of 0, RE-PAID is overdue by its date but has nothing left to
        // demand.
        for (const auto& [number, gross] : {std::pair("RE-1", 100.0), {"RE-2", 200.0}, {"RE-PAID", 0.0}}) {
            Json document = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
                {"doc", {{"document_number", number}}}, {"invoice", {{"due_date", "2020-01-31"}}},
                {"amounts", {{"total_gross", gross}, {"payable", gross}}}};
            window_.repositories().sales_repo()->save_document_snapshot(document);
        }
        window_.show();
    }

    // Gives an empty string when no row is selected, so a test can wait for a selection or check
    // that there is none.
    std::string selected() const
    {
        const auto rows = list_.get_selected();
        return rows.empty() ? "" : text_at(rows.front(), "id");
    }
    bool may_remind() const { return child<QPushButton>(view_, "standard_letter")->isEnabled(); }
    // What is asked before a letter; the answer is no.
    QString ask_to_remind(const std::string& invoice)
    {
        // The jump has to select the invoice and enable the button before the click further down,
        // since a click on a disabled button does nothing and no question would be asked.
        view_.enter_at({.view = FinanceView::dunning, .invoice_id = invoice});
        EXPECT_TRUE(QTest::qWaitFor([&] { return selected() == invoice && may_remind(); }));
        QString asked;
        // The click below does not return while the message is open. The timer keeps firing in the
        // message's own event loop, which is the one chance to read and close it.
        QTimer clock;
        QObject::connect(&clock, &QTimer::timeout, [&] {
            // Ticks before the message is up, or with another window in front, are passed over and
            // the next tick looks again.
            auto* message = QApplication::activeModalWidget();
            if (!message || message->objectName() != "message")
                return;
            asked = child<QLabel>(*message, "message_text")->text();
            // The default button has to be looked up before the click on cancel closes the
            // message. If no button is the default, enter_ keeps its value from the call before.
            for (const auto* button : message->findChildren<QPushButton*>())
                if (button->isDefault())
                    enter_ = button->text();
            child<QPushButton>(*message, "message_cancel")->click();
        });
        clock.start(1);
        child<QPushButton>(view_, "standard_letter")->click();
        // Empty if the click led to no message, which makes the contains checks of the callers
        // fail.
        return asked;
    }
    QString enter_; // what Enter would have answered

    // Declared before the members below because they are taken from it: the view from the window's
    // tab, the list from the view. Reordering them would use a window that is not yet built.
    App window_{
        {{"Finanzen", [](AppContext& app, QWidget* parent) { return new DunningView(app, parent); }}}};
    // The cast to a reference throws if the tab holds another widget, so a wrong set-up fails here
    // and not later.
    DunningView& view_ = dynamic_cast<DunningView&>(*window_.tab_widget("Finanzen"));
    DocumentListView& list_ = *child<DocumentListView>(view_, "dunning_list");
    // Owned here and declared last, so the tools are destroyed before the window that holds their
    // view.
    std::unique_ptr<QWidget> tools_{view_.make_tools()};
};

}

TEST_F(Dunning, AJumpNeverEndsAtAnotherCustomersInvoice)
{
    view_.enter();
    // Entering without a target selects some invoice by itself, so there is an earlier selection
    // that a failed jump could leave standing.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !selected().empty() && may_remind(); }));
    // This search hides RE-2. The jump that follows has to reach its invoice in spite of what the
    // user typed.
    list_.set_search_text("RE-1");
    view_.enter_at({.view = FinanceView::dunning, .invoice_id = "RE-2"});
    EXPECT_TRUE(QTest::qWaitFor([&] { return selected() == "RE-2" && may_remind(); }));

    // With nothing to pay, RE-PAID cannot be selected. The selection must then become empty and
    // not stay on RE-2, or the button would remind the wrong customer.
    view_.enter_at({.view = FinanceView::dunning, .invoice_id = "RE-PAID"});
    // The expected result is that nothing gets selected, and no condition could be polled for that
    // without passing too early, hence a fixed time.
    QTest::qWait(300); // until the list has been read
    EXPECT_EQ(selected(), "");
    EXPECT_FALSE(may_remind());
}

TEST_F(Dunning, NobodyWhoHasPaidIsRemindedUnasked)
{
    const auto store = window_.repositories().repo();
    // The purpose names both invoices, but the booking is linked to neither yet, so RE-1 still
    // counts as unpaid.
    finance::BankTransactions(*store).upsert_bank_transaction({{"tx_fingerprint", "1"},
        {"booking_date", "2020-03-01"}, {"amount", 1300.0}, {"purpose", "RE-1 und RE-2"}});
    // Takes 200 of the 1300 for RE-2, leaving 1100 that may be meant for RE-1. The 1 is the id of
    // the booking just stored, the first in this store.
    finance::BankLinks(*store).create_bank_tx_link(1, "RE-2", 200);
    const auto asked = ask_to_remind("RE-1");
    EXPECT_TRUE(asked.contains("1.300,00 EUR, davon 1.100,00 EUR noch frei")) << asked.toStdString();
    // Cancelling the question must leave no trace of a reminder in the history.
    EXPECT_TRUE(finance::DunningEvents(*store).get_history("RE-1").empty());
}

TEST_F(Dunning, WhoGetsMoneyIsNotRemindedUnasked)
{
    // Both documents go to the same buyer, who has a name but no customer number. The credit note
    // over 23.80 covers the invoice of the same amount, so the question has to name it.
    for (const auto& [number, variant] : {std::pair("RE-3", "STANDARD"), {"GS-1", "CREDIT_NOTE"}}) {
        Json document = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_number", number}}}, {"buyer", {{"name", "Schulze"}}},
            {"invoice", {{"due_date", "2020-01-31"}, {"invoice_variant", variant}}},
            {"amounts", {{"total_gross", 23.8}, {"payable", 23.8}}}};
        window_.repositories().sales_repo()->save_document_snapshot(document);
    }
    const auto asked = ask_to_remind("RE-3");
    EXPECT_TRUE(asked.contains("GS-1 (23,80 EUR)")) << asked.toStdString();
    EXPECT_TRUE(asked.contains("Geben Sie RE-3 und GS-1")) << asked.toStdString();
}

TEST_F(Dunning, AReminderHasTheLanguageOfItsInvoice)
{
    // The language set for the window is the opposite of the invoice's in both rounds. A reminder
    // that followed the window would therefore fail twice.
    for (const auto& [number, language, of_open_letter] :
        {std::tuple("RE-3", "en", "DE"), {"RE-4", "de", "EN"}}) {
        Json document = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"settings", {{"pdf_lang", language}}}, {"doc", {{"document_number", number}}},
            {"invoice", {{"due_date", "2020-01-31"}}},
            {"amounts", {{"total_gross", 23.8}, {"payable", 23.8}}}};
        window_.repositories().sales_repo()->save_document_snapshot(document);
        window_.set_pdf_language(of_open_letter);
        view_.enter_at({.view = FinanceView::dunning, .invoice_id = number});
        ASSERT_TRUE(QTest::qWaitFor([&] { return selected() == number && may_remind(); }));
        QString closing;
        // Queued before the click, which blocks until the dialog is closed; the call runs inside
        // the dialog's event loop and fills closing by reference.
        QTimer::singleShot(0, [&] {
            auto* dialog = QApplication::activeModalWidget();
            closing = child<QPlainTextEdit>(*dialog, "closing_text")->toPlainText();
            // The letter changes its language, the dialog does not: this label is German for the
            // English invoice too.
            EXPECT_EQ(child<QLineEdit>(*dialog, "interest")->accessibleName(), "Verzugszinsen");
            dialog->close();
        });
        child<QPushButton>(view_, "adjust_letter")->click();
        // One operand is made a std::string so that the texts are compared; two char pointers
        // would compare addresses.
        EXPECT_EQ(closing.contains("Kind regards"), language == std::string("en")) << number;
    }
}

TEST_F(Dunning, WhoHasMovedIsRemindedWhereTheUserSays)
{
    // The stored street is written "Hauptstr. 1", while the invoice has "Hauptstraße" and house
    // number "1" as separate fields.
    const parties::Customer customer{
        .customer_number = "K1", .name = "Schulze", .street = "Hauptstr. 1", .city = "Kiel", .zip = "24103"};
    parties::Customers customers(*window_.repositories().repo());
    customers.upsert_customer(customer);
    Json invoice = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
        {"doc", {{"document_number", "RE-3"}}}, {"invoice", {{"due_date", "2020-01-31"}}},
        {"buyer",
            {{"name", "Schulze"}, {"customer_number", "K1"}, {"street", "Hauptstraße"}, {"house_no", "1"},
                {"postcode", "24103"}, {"city", "Kiel"}}},
        {"amounts", {{"total_gross", 23.8}, {"payable", 23.8}}}};
    // The second invoice has the same buyer but no customer number, so it can be tied to the
    // stored customer by name alone.
    auto to_a_name = invoice;
    to_a_name["doc"]["document_number"] = "RE-4";
    to_a_name["buyer"]["customer_number"] = "";
    for (auto* document : {&invoice, &to_a_name})
        window_.repositories().sales_repo()->save_document_snapshot(*document);
    // The customer moves after both invoices are saved, so the invoices keep the old address and
    // the two now differ.
    auto moved = customer;
    moved.street = "Neue Gasse 2";
    customers.upsert_customer(moved);
    const auto asked = ask_to_remind("RE-3");
    // The invoice's address comes first, put together from its separate fields, then the one
    // stored now.
    EXPECT_TRUE(asked.contains("Hauptstraße 1, 24103 Kiel\nGespeichert ist jetzt: Schulze, Neue Gasse 2"))
        << asked.toStdString();
    EXPECT_TRUE(finance::DunningEvents(*window_.repositories().repo()).get_history("RE-3").empty());
    // The customer number K1 ties the invoice to this very customer, so Enter would choose the new
    // address.
    EXPECT_EQ(enter_, "Gespeicherte Anschrift");
    EXPECT_TRUE(ask_to_remind("RE-4").contains("Neue Gasse 2"));
    EXPECT_EQ(enter_, "Wie die Rechnung") << "a namesake may live there";

    // Same customer number, other name: the question must now show the change of name as well.
    auto heirs = customer;
    heirs.name = "Erben Schulze";
    customers.upsert_customer(heirs);
    EXPECT_TRUE(ask_to_remind("RE-3").contains("ging an: Schulze\nGespeichert ist jetzt: Erben Schulze\n"));

    // The record was last called "Erben Schulze", but the message has to use the name on the
    // invoice.
    customers.delete_customer(heirs);
    EXPECT_TRUE(ask_to_remind("RE-3").contains("Der Kunde „Schulze“ ist gelöscht."));
}

TEST_F(Dunning, WhoMayBeOneOfTwoNamesakesIsNotRemindedUnasked)
{
    // The two customers share a name and have no number, and neither lives in Kiel like the buyer
    // below. Nothing on the invoice can decide between them.
    for (const char* city : {"Ulm", "Bonn"})
        parties::Customers(*window_.repositories().repo()).upsert_customer({.name = "Lang", .city = city});
    Json invoice
        = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}}, {"doc", {{"document_number", "RE-3"}}},
            {"invoice", {{"due_date", "2020-01-31"}}}, {"buyer", {{"name", "Lang"}, {"city", "Kiel"}}},
            {"amounts", {{"total_gross", 23.8}, {"payable", 23.8}}}};
    window_.repositories().sales_repo()->save_document_snapshot(invoice);
    EXPECT_TRUE(ask_to_remind("RE-3").contains("Mehrere gespeicherte Kunden heißen „Lang“"));
}
