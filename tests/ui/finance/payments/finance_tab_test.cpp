/*
 * Tests the finance tab in a whole window, from the jumps that open it to the links it writes
 * between payments and invoices. The fixture saves two overdue invoices, book adds payments, and
 * finance_.open jumps to a view as other parts of the program would. The lists are filled after a
 * while, so the helpers shows and selects wait for a state before the test clicks. Messages are
 * answered by a timer that must be set up before the click. Results are read from the lists and,
 * where links or bookings are written, from the store as well.
 */
#include "ui/finance/payments/finance_tab.h"

#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/json_access.h"
#include "sales/store/sales_repository.h"
#include "ui/finance/payments/feed/import_texts.h"
#include "ui/finance/payments/feed/statement_import.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/qt_text.h"

#include <QDialogButtonBox>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTabBar>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// The window is shown by the constructor, but no view of the tab is opened; each test does that
// itself once its bookings are stored.
class Finance : public ui::test::WindowTest {
protected:
    Finance()
    {
        // Both buyers are called Sandkamp and differ in the customer number, so a filter by
        // customer has to go by the number.
        save("RE-1", "K-1", 100);
        save("RE-2", "K-2", 200);
        window_.resize(1280, 720);
        window_.show();
    }

    // With a due date in 2020 each of these invoices counts as overdue as soon as it is saved.
    void save(const char* number, const char* customer, double gross)
    {
        Json document = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_number", number}}}, {"invoice", {{"due_date", "2020-01-31"}}},
            {"buyer", {{"name", "Sandkamp"}, {"customer_number", customer}}},
            {"amounts", {{"total_gross", gross}, {"payable", gross}}}};
        window_.repositories().sales_repo()->save_document_snapshot(document);
    }
    // Returns the id of the first listed booking, taken to be the one just stored. The fingerprint
    // is made from the amount alone, so use a different amount for each booking within a test.
    long long book(double amount, const char* currency = "EUR", const char* purpose = "")
    {
        const auto store = window_.repositories().repo();
        finance::BankImports imports(*store);
        // The booking needs an account, so the default profile has to exist before the first
        // profile is read below.
        imports.init_default_profile();
        finance::BankTransactions transactions(*store);
        // The direction follows from the sign: -5 becomes a DEBIT, 150 a CREDIT.
        transactions.upsert_bank_transaction({{"bank_profile_id", get(imports.get_bank_profiles()[0], "id")},
            {"tx_fingerprint", std::to_string(amount)}, {"booking_date", "2026-01-31"}, {"amount", amount},
            {"direction", amount < 0 ? "DEBIT" : "CREDIT"}, {"currency", currency}, {"purpose", purpose}});
        return get(transactions.list_bank_transactions().front(), "id").get<long long>();
    }
    DocumentListView& list(const char* name) { return *child<DocumentListView>(tab_, name); }
    static bool shows(const DocumentListView& list, int count)
    {
        return QTest::qWaitFor([&] { return list.shown_count() == count; });
    }
    // Requires exactly one selected row, so a selection of several that includes the wanted one
    // does not count.
    static bool selects(const DocumentListView& list, const std::string& id)
    {
        return QTest::qWaitFor([&] {
            const auto rows = list.get_selected();
            return rows.size() == 1 && text_at(rows[0], "id") == id;
        });
    }

    // Clicks that button of the next message.
    void answer(const char* button, const char* expected)
    {
        // Stays at 1 while the message is still to come and is set to 0 once it has been found.
        awaited_ = 1;
        // The two texts are held as pointers until the timer fires, long after this call has
        // returned, so they have to be string literals. With the window as context the timer is
        // dropped if the window is destroyed first.
        QTimer::singleShot(10, &window_, [this, button, expected] {
            auto* dialog = QApplication::activeModalWidget();
            // Another modal window may be in front, for example one shown during reading. A window
            // without the message label is left alone and looked at again later.
            auto* text = dialog ? dialog->findChild<QLabel*>("message_text") : nullptr;
            if (!text) // something is still being read
                return answer(button, expected);
            awaited_ = 0;
            EXPECT_TRUE(text->text().contains(expected)) << text->text().toStdString();
            child<QPushButton>(*dialog, button)->click();
        });
    }

    // The tab and the access below are taken from this window, so it has to stay the first of the
    // three.
    App window_{
        {{"Finanzen", [](AppContext& app, QWidget* parent) { return new FinanceTab(app, {}, parent); }}}};
    QWidget& tab_ = *window_.tab_widget("Finanzen");
    // The jumps go through this interface, found by the window, and not through the tab's own
    // class.
    FinanceAccess& finance_ = *window_.neighbour<FinanceAccess>();
};

TEST_F(Finance, AJumpFindsItsInvoiceEachTime)
{
    auto& items = list("open_items");
    finance_.open({.view = FinanceView::open_items, .invoice_number = "RE-1"});
    EXPECT_EQ(window_.current_tab(), "Finanzen");
    EXPECT_TRUE(selects(items, "RE-1"));
    // Filter and search together hide each row, so the second jump succeeds only if it gets past
    // both.
    items.set_filter("filter_status", "Bezahlt");
    items.set_search_text("nirgends");
    EXPECT_EQ(items.shown_count(), 0);
    // The first jump names the invoice by its number, this one by its id; both have to work.
    finance_.open({.view = FinanceView::open_items, .invoice_id = "RE-2"});
    EXPECT_TRUE(selects(items, "RE-2"));
}

TEST_F(Finance, AStatementGoesIntoTheDatabaseThatIsOpenWhenItsFileIsChosen)
{
    // The test fills in Qt's own file dialog through its child widgets, which a dialog of the
    // platform would not have.
    QApplication::setAttribute(Qt::AA_DontUseNativeDialogs);
    const auto file = data_.scratch() / "konto.csv";
    orvedo::test::write_text(file, sample_statement_csv());
    // Keeps the writable store open while the window is bound to others, and is handed back to it
    // in the second run.
    const auto writable = window_.repositories().repo();
    const auto account = finance::BankImports(*writable).upsert_bank_profile({{"profile_name", "Giro"}});
    const auto import = [&](std::shared_ptr<database::SQLiteStore> open_by_then) {
        // The window starts with a read-only store on the same file, so the import can succeed
        // only if it uses the store that is bound when the dialog closes.
        window_.repositories().rebind(std::make_shared<database::SQLiteStore>(
                                          writable->db_path(), database::StoreOptions{.read_only = true}),
            nullptr);
        // Runs while import_statement waits in its file dialog. The captured references stay valid
        // because that call has not returned yet.
        QTimer::singleShot(50, &window_, [&] {
            auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            // Changes the database while the dialog is open, just before the file is chosen.
            window_.repositories().rebind(std::move(open_by_then), nullptr);
            dialog->findChild<QLineEdit*>("fileNameEdit")->setText(to_qt(file));
            dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
        });
        return import_statement(window_, account, finance::StatementFormat::csv, &window_);
    };
    // In the other database the chosen account is not the same, so the import must refuse with a
    // message and return false.
    answer("message_ok", "andere Datenbank");
    EXPECT_FALSE(import(std::make_shared<database::SQLiteStore>(data_.scratch() / "other.db")));
    answer("message_ok", "importiert");
    // This time the store is the same file, now writable, so the account still fits and the
    // bookings go in.
    EXPECT_TRUE(import(writable));
    EXPECT_FALSE(finance::BankTransactions(*writable).list_bank_transactions().empty());
}

TEST_F(Finance, AClickOfTheUserDropsTheFilterOfAJump)
{
    auto& items = list("open_items");
    finance_.open({.view = FinanceView::open_items, .customer_number = "K-2"});
    EXPECT_TRUE(shows(items, 1));
    auto* views = child<QTabBar>(tab_, "payment_views");
    // Clicks the view that is already current. The index does not change, so the view has to react
    // to the click itself to drop the filter of the jump.
    QTest::mouseClick(views, Qt::LeftButton, {}, views->tabRect(views->currentIndex()).center());
    EXPECT_TRUE(shows(items, 2));
}

TEST_F(Finance, LinksTheChosenPaymentToTheChosenInvoice)
{
    // 150 for an invoice of 200, so the link can take the whole payment and leaves 50 open.
    const auto payment = book(150);
    finance_.open({.view = FinanceView::matching, .invoice_id = "RE-2"});
    ASSERT_TRUE(selects(list("invoice_candidates"), "RE-2"));
    auto* link_all = child<QPushButton>(tab_, "link_all");
    // An invoice alone is not enough; the button waits for a payment as well.
    EXPECT_FALSE(link_all->isEnabled());
    list("queue").select_by_index(0);
    ASSERT_TRUE(QTest::qWaitFor([&] { return link_all->isEnabled(); }));
    // Choosing the payment may fill the candidates anew, but the invoice of the jump has to stay
    // selected.
    EXPECT_TRUE(selects(list("invoice_candidates"), "RE-2"));
    // Gives the button the focus first, so the next check proves that linking moved it to the
    // queue.
    link_all->setFocus();
    link_all->click();
    EXPECT_TRUE(list("queue").isAncestorOf(window_.focusWidget())) << "where the next payment is chosen";
    const auto store = window_.repositories().repo();
    const auto links = finance::BankLinks(*store).get_links_for_bank_tx(payment);
    ASSERT_EQ(links.size(), 1u);
    EXPECT_EQ(text_at(links[0], "target_id"), "RE-2");
    EXPECT_EQ(number_at(links[0], "mapped_amount"), 150);

    auto* unlink = child<QPushButton>(tab_, "unlink");
    ASSERT_TRUE(QTest::qWaitFor([&] { return unlink->isEnabled(); }));

    // A returned payment is sought among the invoices that were paid.
    book(-150);
    finance_.open({.view = FinanceView::matching});
    ASSERT_TRUE(shows(list("queue"), 2));
    // The returned payment comes first in the queue. Only RE-2 has a payment that could be
    // returned, so it is the one candidate.
    list("queue").select_by_index(0);
    EXPECT_TRUE(shows(list("invoice_candidates"), 1));
    EXPECT_FALSE(link_all->isEnabled()) << "the other payment's invoice is not chosen for it";
}

TEST_F(Finance, OfManyInvoicesPaidAtOnceEachIsProposedLessItsDiscount)
{
    const auto repository = window_.repositories().sales_repo();
    // Each invoice of 100 allows 3 percent within 14 days, which makes 97, and the payment of 194
    // is 2 × 97. It is booked on 31 January, 11 days after the date of the invoices and so within
    // the time.
    for (const char* number : {"RE-2031", "RE-2032"}) {
        Json document = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_number", number}, {"document_date", "2026-01-20"}}},
            {"payment", {{"terms_text", "#SKONTO#TAGE=14#PROZENT=3.00#"}}},
            {"amounts", {{"total_gross", 100}, {"payable", 100}}}};
        repository->save_document_snapshot(document);
    }
    book(194, "EUR", "RE-2031, RE-2032");
    finance_.open({.view = FinanceView::matching, .invoice_id = "RE-2031"});
    ASSERT_TRUE(selects(list("invoice_candidates"), "RE-2031"));
    list("queue").select_by_index(0);
    auto* link_part = child<QPushButton>(tab_, "link_part");
    ASSERT_TRUE(QTest::qWaitFor([&] { return link_part->isEnabled(); }));
    // The text of the button writes the amount with a dot, while the input field checked below has
    // the German comma.
    EXPECT_TRUE(child<QPushButton>(tab_, "take_proposal")->accessibleName().contains("97.00 EUR"));
    QString proposed;
    // Queued before the click, because link_part blocks until its dialog is closed. Closing it
    // leaves the payment unlinked.
    QTimer::singleShot(0, [&] {
        auto* dialog = QApplication::activeModalWidget();
        proposed = child<QLineEdit>(*dialog, "part_amount")->text();
        dialog->close();
    });
    link_part->click();
    EXPECT_EQ(proposed, "97,00");
}

TEST_F(Finance, APaidInvoiceTakesAnotherPaymentWhenTheUserNamesIt)
{
    const auto store = window_.repositories().repo();
    // RE-1 is settled in full by this link and would not usually need another payment. The jump
    // names it, so it has to be offered all the same.
    finance::BankLinks(*store).create_bank_tx_link(book(100), "RE-1", 100);
    // Half a unit more than the first payment, so that its fingerprint differs.
    book(100.5);
    finance_.open({.view = FinanceView::matching, .invoice_id = "RE-1"});
    ASSERT_TRUE(selects(list("invoice_candidates"), "RE-1"));
    // Two payments are in the queue; the status picks the one that is still without a link.
    ASSERT_TRUE(
        list("queue").select_where([](const Json& row) { return text_at(row, "status") == "Unzugeordnet"; }));
    auto* link_all = child<QPushButton>(tab_, "link_all");
    EXPECT_TRUE(QTest::qWaitFor([&] { return link_all->isEnabled(); }));
}

TEST_F(Finance, AsksBeforeAnInvoiceGetsMoreThanItLeavesOpen)
{
    const finance::BankLinks links(*window_.repositories().repo());
    struct {
        const char* currency;
        const char* question;
    } const cases[] = {{"EUR", "weniger offen"}, {"CHF", "Mit ihrem ganzen Betrag begleicht sie den Beleg"}};
    // Raised before each use, so the payments are 251 EUR and 252 CHF, both above the 200 that
    // RE-2 leaves open. The foreign currency needs a question of its own, as its amount cannot be
    // set against the open euros.
    double amount = 250;
    for (const auto& [currency, question] : cases) {
        const auto payment = book(++amount, currency);
        finance_.open({.view = FinanceView::matching, .invoice_id = "RE-2"});
        auto* link_all = child<QPushButton>(tab_, "link_all");
        // In the second round a pair was chosen before. The jump has to clear it at once, or the
        // old payment could be linked again.
        EXPECT_FALSE(link_all->isEnabled()) << "the former pair is gone";
        ASSERT_TRUE(selects(list("invoice_candidates"), "RE-2"));
        ASSERT_TRUE(list("queue").select_where([&](const Json& row) { return get(row, "id") == payment; }));
        ASSERT_TRUE(QTest::qWaitFor([&] { return link_all->isEnabled(); }));
        // Set up before the click, which returns once the message is closed. The links can
        // therefore be checked right after it.
        answer("message_cancel", question);
        link_all->click();
        EXPECT_TRUE(links.get_links_for_bank_tx(payment).empty());
        answer("message_ok", question);
        link_all->click();
        EXPECT_EQ(links.get_links_for_bank_tx(payment).size(), 1u);
        // Takes the link away again, so RE-2 is fully open for the next case.
        links.delete_links_of_bank_tx(payment);
    }
}

TEST_F(Finance, AJumpShowsWhatTheDashboardHasCounted)
{
    const finance::BankLinks links(*window_.repositories().repo());
    // 100 of 150 are linked, which leaves 50 waiting. The 200 are linked in full, and the -5 has
    // no link at all, so two of the three payments wait.
    links.create_bank_tx_link(book(150), "RE-1", 100);
    links.create_bank_tx_link(book(200), "RE-2", 200);
    book(-5);
    finance_.open({.view = FinanceView::matching});
    ASSERT_TRUE(shows(list("queue"), 3));
    // No payment here is ignored, so this filter of the user would leave the queue empty.
    list("queue").set_filter("status", "Ignoriert");
    // A jump that asks for the waiting payments sets the user's filter aside, but must not
    // overwrite it, as the last jump shows.
    finance_.open({.view = FinanceView::matching, .filter = FinanceFilter::waiting});
    EXPECT_TRUE(shows(list("queue"), 2));
    finance_.open({.view = FinanceView::matching});
    EXPECT_TRUE(shows(list("queue"), 0)) << "it names nothing: the user finds his own filter";
}

TEST_F(Finance, OverdueInvoicesAreOpenOrPartlyPaidToo)
{
    const finance::BankLinks links(*window_.repositories().repo());
    // 50 of 200 paid: RE-2 is partly paid and overdue at the same time.
    links.create_bank_tx_link(book(50), "RE-2", 50);
    save("RE-3", "K-2", 300);
    // Cancels RE-3 by naming it as the preceding invoice, with the amount reversed.
    Json cancellation
        = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}}, {"doc", {{"document_number", "ST-3"}}},
            {"invoice", {{"invoice_variant", "CANCELLATION_INVOICE"}, {"preceding_number", "RE-3"}}},
            {"buyer", {{"name", "Sandkamp"}, {"customer_number", "K-2"}}},
            {"amounts", {{"total_gross", -300}, {"payable", -300}}}};
    window_.repositories().sales_repo()->save_document_snapshot(cancellation);
    finance_.open({.view = FinanceView::open_items});
    auto& items = list("open_items");
    // Four documents are saved but three are listed: the cancellation has no row of its own.
    ASSERT_TRUE(shows(items, 3));
    // Filter on the left, rows on the right. An overdue invoice must be found under its payment
    // status too, while the cancelled RE-3 is shown under "Bezahlt" and not as overdue.
    const std::map<std::string, std::vector<std::string>> wanted
        = {{"Offen", {"RE-1 Überfällig"}}, {"Teilbezahlt", {"RE-2 Überfällig"}},
            {"Überfällig", {"RE-1 Überfällig", "RE-2 Überfällig"}}, {"Bezahlt", {"RE-3 Storniert"}}};
    for (const auto& [status, expected] : wanted) {
        items.set_filter("filter_status", status);
        items.refresh();
        std::vector<std::string> shown;
        for (const auto& row : items.get_all_filtered())
            shown.push_back(text_at(row, "number") + " " + text_at(row, "status_display"));
        // The order of the list is not tested here, so the rows are sorted before they are
        // compared.
        std::ranges::sort(shown);
        EXPECT_EQ(shown, expected) << status;
    }
}

TEST_F(Finance, ListsTheBookingsOfTheFirstAccount)
{
    book(-49.9, "CHF");
    // Opens the tab by its name without a jump and without choosing an account; the booking,
    // stored under the first profile, must appear by itself.
    window_.select_tab("Finanzen");
    auto& transactions = list("transactions");
    ASSERT_TRUE(shows(transactions, 1));
    const auto row = transactions.get_all_filtered().front();
    // The amount is shown in the currency of the booking and with two decimals, so -49.9 becomes
    // "-49.90 CHF".
    EXPECT_EQ(text_at(row, "amount"), "-49.90 CHF");
    EXPECT_EQ(text_at(row, "status_display"), "Unzugeordnet");
}

}
