/*
 * Checks that a jump from one part of the window to another shows exactly the promised rows, and
 * that the user afterwards finds the search and filter he had left there. A View names a list and
 * the way to it; leave_choices() sets a filter and a search that matches nothing, a jump is made
 * with real buttons and menus, shows() compares the ids, and finds_his_own() comes back by hand.
 * The later tests cover jumps that are left early, that last while documents are looked at, and
 * the way back. Lists fill late, so most steps poll or wait.
 */
#include "../../src/tabs.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/json_access.h"
#include "foundation/time.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/contacts_access.h"
#include "ui/contracts/finance_access.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/lists/document_list_view.h"

#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTabBar>
#include <QTimer>
#include <set>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// Typed as the user's search. No row contains it, so a jump that kept this search would show an
// empty list.
constexpr const char* NOWHERE = "nirgends";

using Ids = std::set<std::string>;

// A list that jumps lead to, and what the user has left there.
struct View {
    const char* tab;
    const char* list;
    // Null if the tab itself is searched. Otherwise it narrows the search for children, as names
    // such as "receipts" occur in more than one view.
    const char* page; // within the tab
    // Ordered from the outside in, because an inner bar can be clicked only when the outer one
    // shows it.
    std::vector<std::pair<const char*, const char*>> way; // the bars above it
    const char* filter;
    const char* choice;
};
const View WORKFLOW{"Workflow", "documents", nullptr, {}, "filter_status", "Versendet"};
const View INBOX{"E-Rechnung", "receipts", "einvoice_inbox",
    {{"outer_tabs", "Eingangsrechnungen"}, {"views", "Inbox"}}, "finance_code", "Abgelehnt"};
const View MATCHING{"Finanzen", "queue", "matching",
    {{"finance_areas", "Zahlungen"}, {"payment_views", "Abgleich"}}, "status", "Ignoriert"};
const View OPEN_ITEMS{"Finanzen", "open_items", "open_items_view",
    {{"finance_areas", "Zahlungen"}, {"payment_views", "Offene Posten"}}, "filter_status", "Bezahlt"};
const View DUNNING{
    "Finanzen", "dunning_list", "dunning", {{"finance_areas", "Mahnwesen"}}, "filter_mode", "In Mahnung"};
const View BOOKS{
    "Finanzen", "receipts", "receipts_page", {{"finance_areas", "Belege"}}, "linked", "Verknüpft"};

class Jumps : public ui::test::WindowTest {
protected:
    // The store is filled before the window is built. RE-1 and RE-2 are final and due since 2020,
    // so both are expected among the reminders; RE-3 is a draft due today and is not. The vendor's
    // number is also his IBAN, by which the bookings refer to him.
    Jumps()
    {
        sales::SalesRepository documents;
        const database::SQLiteStore store(documents.db_path());
        for (const char* customer : {"K1", "K2"})
            parties::Customers(store).upsert_customer({.customer_number = customer, .name = customer});
        for (const char* vendor : {"L1", "L2"})
            parties::Vendors(store).upsert_vendor({.vendor_number = vendor, .name = vendor, .iban = vendor});
        save(documents, "RE-1", "K1", "FINAL", "2020-01-01");
        save(documents, "RE-2", "K2", "FINAL", "2020-01-01");
        save(documents, "RE-3", "K2", "DRAFT", to_iso(today()));
        add_receipts(store);
        add_accounts(store);
        window_ = std::make_unique<App>(tabs());
        window_->resize(1440, 900);
        EXPECT_TRUE(QTest::qWaitFor([&] { return window_->isVisible(); }));
    }

    static void save(sales::SalesRepository& documents, const char* number, const char* customer,
        const char* status, const std::string& date)
    {
        Json document = {{"meta", {{"doc_type", "INVOICE"}, {"status", status}}},
            {"doc", {{"document_number", number}, {"document_date", date}, {"currency", "EUR"}}},
            {"invoice", {{"number", number}, {"due_date", date}}},
            {"buyer", {{"name", customer}, {"customer_number", customer}}},
            {"amounts", {{"total_gross", 119}, {"payable", 119}}}};
        documents.save_document_snapshot(document);
    }
    // The two PDFs are expected under the receipts in Finanzen and the two ZUGFeRD files in the
    // inbox. Only "empty" was validated as having no XML, so it alone is left when the inbox is
    // narrowed to that.
    static void add_receipts(const database::SQLiteStore& store)
    {
        einvoice::IncomingDocuments documents(store);
        for (const auto& [id, vendor] : {std::pair("scan", "L1"), {"photo", "L2"}})
            documents.upsert_incoming_document({{"id", id}, {"source_type", "PDF"}, {"vendor_number", vendor},
                {"vendor_name_raw", vendor}, {"amount_gross", 20}});
        for (const auto& [id, validation] : {std::pair("green", "GREEN"), {"empty", "NO_XML_ATTACHMENT"}}) {
            documents.upsert_incoming_document({{"id", id}, {"source_type", "ZUGFERD_PDF"}});
            documents.append_incoming_document_event(id, "validated", {{"status", validation}});
        }
    }
    static void add_accounts(const database::SQLiteStore& store)
    {
        for (const auto& [name, vendor] : {std::pair("Giro", "L1"), {"Zweites", "L2"}}) {
            // name is a character pointer, so one side must be a std::string for the contents to
            // be compared and not the addresses.
            const auto account = finance::BankImports(store).upsert_bank_profile(
                {{"profile_name", name}, {"is_default", name == std::string("Giro")}});
            finance::BankTransactions(store).upsert_bank_transaction({{"bank_profile_id", account},
                {"tx_fingerprint", name}, {"booking_date", "2026-01-31"}, {"amount", -20.0},
                {"direction", "DEBIT"}, {"counterparty_iban", vendor}, {"purpose", vendor}});
        }
    }

    QWidget& tab(const char* label) { return *window_->tab_widget(label); }
    QWidget& page(const View& view) { return view.page ? *child(tab(view.tab), view.page) : tab(view.tab); }
    DocumentListView& list(const View& view) { return *child<DocumentListView>(page(view), view.list); }

    // Goes to another tab first, so that the view is really entered anew even if its tab was
    // already the current one.
    void come_by_himself(const View& view)
    {
        window_->select_tab("Archiv");
        window_->select_tab(view.tab);
        QTest::qWait(20);
        click_bars(view);
    }
    void click_bars(const View& view)
    {
        for (const auto& [name, label] : view.way) {
            auto* bar = child<QTabBar>(tab(view.tab), name);
            int place = 0;
            while (place < bar->count() && bar->tabText(place) != label)
                ++place;
            // A real click, which QTabBar reports even on the tab that is already current; setting
            // the index would do nothing there.
            QTest::mouseClick(bar, Qt::LeftButton, {}, bar->tabRect(place).center());
        }
    }
    static void choose(QComboBox& box, const QString& text)
    {
        // The entries may arrive late. On failure the assertion leaves only this method, and the
        // caller continues.
        ASSERT_TRUE(QTest::qWaitFor([&] { return box.findText(text) >= 0; })) << text.toStdString();
        box.setCurrentText(text);
        // Setting the text does not emit activated(), which Qt keeps for choices of the user.
        emit box.activated(box.currentIndex());
    }
    // Workflow has its search field on the page, the other views have it within the list.
    QLineEdit& search(const View& view)
    {
        return &view == &WORKFLOW ? *child<QLineEdit>(page(view), "filter_search")
                                  : *child<QLineEdit>(list(view), "search");
    }
    // Of "Abgleich"; that of "Feed" comes before.
    QComboBox& account() { return *tab("Finanzen").findChildren<QComboBox*>("bank_account").back(); }

    // Sets everything a jump has to put aside for its own rows. The view must be on screen first,
    // and the field is cleared because keyClicks() adds to what is there. Matching also gets the
    // second account, which would hide the booking of the first if it stayed in force.
    void leave_choices(const View& view)
    {
        come_by_himself(view);
        choose(*child<QComboBox>(page(view), view.filter), view.choice);
        search(view).clear();
        QTest::keyClicks(&search(view), NOWHERE);
        if (&view == &MATCHING)
            choose(account(), "Zweites");
        ASSERT_TRUE(shows(view, {}));
    }
    // The counterpart to leave_choices(): the same filter, search and account must be back, and
    // the list empty again.
    void finds_his_own(const View& view)
    {
        come_by_himself(view);
        EXPECT_TRUE(QTest::qWaitFor([&] { return search(view).text() == NOWHERE; }));
        EXPECT_EQ(child<QComboBox>(page(view), view.filter)->currentText(), view.choice);
        if (&view == &MATCHING) {
            EXPECT_EQ(account().currentText(), "Zweites");
        }
        EXPECT_TRUE(shows(view, {}));
    }

    // Polls for up to three seconds until the ids are exactly the wanted ones. Too many rows fail
    // as well as too few; their order does not matter, as both sides are sets. as_text() is used
    // so that an id which is not a string can be compared too.
    bool shows(const View& view, const Ids& wanted)
    {
        return QTest::qWaitFor(
            [&] {
                Ids shown;
                for (const auto& row : list(view).get_all_filtered())
                    shown.insert(as_text(get(row, "id")));
                return shown == wanted;
            },
            3000);
    }

    void press(const char* tab_label, const char* button)
    {
        auto* found = tab(tab_label).findChild<QPushButton*>(button);
        // Looks the button up again on each try, so one that is created or replaced in the
        // meantime is found, and waits until it is enabled.
        ASSERT_TRUE(QTest::qWaitFor([&] {
            found = tab(tab_label).findChild<QPushButton*>(button);
            return found && found->isEnabled();
        })) << button;
        found->click();
    }
    void press_for_contact(const char* type, const char* number, const char* button)
    {
        window_->select_tab("Kontakte");
        // The type comes first, so that the contact is looked for among customers or vendors only,
        // and by "number" instead of "id".
        choose(*child<QComboBox>(tab("Kontakte"), "filter_type"), type);
        select(*child<DocumentListView>(tab("Kontakte"), "contacts"), number, "number");
        press("Kontakte", button);
    }
    static void select(DocumentListView& rows, const std::string& id, const char* member = "id")
    {
        ASSERT_TRUE(QTest::qWaitFor([&] {
            return rows.select_where([&](const Json& row) { return text_at(row, member) == id; });
        })) << id;
        // Lets the window react to the selection before a button that depends on it is pressed.
        QTest::qWait(20);
    }
    void press_in_menu(const char* tab_label, const char* menu, const QString& entry)
    {
        // Works only if press() does not return until the menu has closed, since the clock ends
        // with this method. While the menu is open its event loop lets the clock fire, and that
        // finds the popup, triggers the entry and closes it.
        QTimer clock; // until the menu is open
        QObject::connect(&clock, &QTimer::timeout, [&] {
            if (auto* popup = qobject_cast<QMenu*>(QApplication::activePopupWidget())) {
                // Stopped before the entry is triggered, because the action may run events itself
                // and the clock would then fire again.
                clock.stop();
                for (auto* action : popup->actions())
                    if (action->text() == entry)
                        action->trigger();
                // Needed also when no entry matches, or the menu would stay open and press() would
                // not come back.
                popup->close();
            }
        });
        clock.start(1);
        press(tab_label, menu);
    }
    // From one customer's invoices.
    void press_for_invoice(const View& view, const char* way, const std::function<void()>& next)
    {
        press_for_contact("Kunden", "K1", way);
        ASSERT_TRUE(shows(view, {"RE-1"}));
        select(list(view), "RE-1");
        next();
    }
    void press_on_dashboard(const char* button)
    {
        window_->select_tab("Dashboard");
        press("Dashboard", button);
    }

    // A pointer, because the constructor has to fill the store before the window is built.
    std::unique_ptr<App> window_;
};

}

TEST_F(Jumps, ShowWhatTheyPromisedAndLeaveTheUserHisOwnSearchAndFilters)
{
    // The view is kept as a reference, so comparing addresses still works. Jumps for one customer
    // or vendor expect only his rows, while those for a single invoice or receipt expect the full
    // list.
    const struct {
        const char* name;
        const View& view;
        std::function<void()> jump;
        Ids shown;
    } jumps[] = {
        {"drafts", WORKFLOW, [&] { press_on_dashboard("todo_drafts"); }, {"RE-3"}},
        {"customer's invoices", WORKFLOW, [&] { press_for_contact("Kunden", "K1", "documents"); }, {"RE-1"}},
        {"inbox", INBOX, [&] { press_on_dashboard("todo_inbox"); }, {"green", "empty"}},
        {"inbox without XML", INBOX, [&] { press_on_dashboard("todo_inbox_without_xml"); }, {"empty"}},
        {"receipts", BOOKS, [&] { press_on_dashboard("todo_receipts"); }, {"scan", "photo"}},
        {"vendor's receipts", BOOKS, [&] { press_for_contact("Lieferanten", "L1", "vendor_documents"); },
            {"scan"}},
        {"payments", MATCHING, [&] { press_on_dashboard("todo_matching"); }, {"1", "2"}},
        {"vendor's payments", MATCHING, [&] { press_for_contact("Lieferanten", "L1", "reconcile"); }, {"1"}},
        {"customer's open items", OPEN_ITEMS, [&] { press_for_contact("Kunden", "K1", "open_items"); },
            {"RE-1"}},
        {"reminders", DUNNING, [&] { press_on_dashboard("todo_dunning"); }, {"RE-1", "RE-2"}},
        {"an invoice's payment", MATCHING,
            [&] { press_for_invoice(OPEN_ITEMS, "open_items", [&] { press("Finanzen", "match_payment"); }); },
            {"1", "2"}},
        {"an invoice's payment, from Workflow", MATCHING,
            [&] {
                // The first jump opens Workflow with the customer's invoices, the second leads on
                // from the selected one to matching, where both bookings are expected.
                press_for_invoice(WORKFLOW, "documents",
                    [&] { press_in_menu("Workflow", "more_menu", "Zu Finanzen wechseln"); });
            },
            {"1", "2"}},
        {"a receipt's payment", MATCHING,
            [&] {
                press_for_contact("Lieferanten", "L1", "vendor_documents");
                // The vendor's receipts are in the same tab as the matching view, so this jump
                // changes the page and not the tab.
                select(list(BOOKS), "scan");
                press("Finanzen", "link_payment");
            },
            {"1", "2"}},
        {"an invoice's reminder", DUNNING,
            [&] {
                press_for_invoice(OPEN_ITEMS, "open_items", [&] { press("Finanzen", "create_reminder"); });
            },
            {"RE-1", "RE-2"}},
        {"an invoice's reminder, from the archive", DUNNING,
            [&] {
                window_->select_tab("Archiv");
                select(*child<DocumentListView>(tab("Archiv"), "invoices"), "RE-1");
                press_in_menu("Archiv", "way_menu", "Zu Finanzen: Mahnwesen");
            },
            {"RE-1", "RE-2"}},
        {"customer's reminders", DUNNING, [&] { press_for_contact("Kunden", "K2", "dunning"); }, {"RE-2"}},
    };
    for (const auto& each : jumps) {
        SCOPED_TRACE(each.name);
        // Repeated for each jump, as all of them share one window and the previous one may have
        // changed the view.
        leave_choices(each.view);
        each.jump();
        EXPECT_TRUE(shows(each.view, each.shown));
        finds_his_own(each.view);
    }
}

TEST_F(Jumps, AreForgottenWhenTheUserLeavesBeforeTheyArrive)
{
    leave_choices(OPEN_ITEMS);
    window_->select_tab("Archiv");
    window_->neighbour<FinanceAccess>()->open({.view = FinanceView::open_items, .customer_number = "K1"});
    // Follows open() without a wait. Letting events run in between would give the jump time to
    // arrive, and the case would no longer be tested.
    window_->select_tab("Dashboard");
    QTest::qWait(20);
    window_->select_tab("Finanzen");
    QTest::qWait(20);
    // A jump that was merely delayed would have replaced this search on the return to the tab.
    EXPECT_EQ(search(OPEN_ITEMS).text(), NOWHERE);
}

TEST_F(Jumps, LastWhileTheUserGoesThroughTheirDocuments)
{
    const auto go_back = [&](const View& view) { child<QPushButton>(tab(view.tab), "go_back")->click(); };

    leave_choices(WORKFLOW);
    press_for_contact("Kunden", "K2", "documents");
    const Ids invoices = {"RE-2", "RE-3"};
    ASSERT_TRUE(shows(WORKFLOW, invoices));
    select(list(WORKFLOW), "RE-3");
    press("Workflow", "open_document");
    EXPECT_EQ(window_->current_tab(), "Dokumenteditor");
    // Returning from the document that was opened out of the list keeps the rows of the jump.
    // finds_his_own() below comes from Archiv instead, and there the user's own choices are
    // expected.
    window_->select_tab("Workflow");
    QTest::qWait(100);
    EXPECT_TRUE(shows(WORKFLOW, invoices)) << "after a look at one of them";
    press_in_menu("Workflow", "more_menu", "Zu Finanzen wechseln");
    QTest::qWait(100);
    // Only the tab of the view counts here: the button belongs to Finanzen, where the menu entry
    // has led.
    go_back(MATCHING);
    QTest::qWait(100);
    EXPECT_TRUE(shows(WORKFLOW, invoices)) << "on the way back";
    finds_his_own(WORKFLOW);

    leave_choices(INBOX);
    press_on_dashboard("todo_inbox");
    const Ids received = {"green", "empty"};
    ASSERT_TRUE(shows(INBOX, received));
    // Both ways out of the details, the button and a click on the bars, must lead back to the rows
    // of the jump.
    for (const bool by_button : {true, false}) {
        select(list(INBOX), "green");
        press_in_menu("E-Rechnung", "more_actions", "Im Detail prüfen");
        // Makes sure that the details have taken the place of the list; otherwise the check for
        // visibility below would prove nothing.
        ASSERT_FALSE(page(INBOX).isVisible());
        if (by_button)
            go_back(INBOX);
        else
            click_bars(INBOX);
        QTest::qWait(100);
        EXPECT_TRUE(page(INBOX).isVisible());
        EXPECT_TRUE(shows(INBOX, received)) << by_button;
    }
    finds_his_own(INBOX);
}

TEST_F(Jumps, LeaveTheOwnViewOfContactsAndArchive)
{
    // Hides the fixture's method of the same name, since these two tabs have no View.
    const auto search = [&](const char* label) { return child<QLineEdit>(tab(label), "search"); };
    const auto come_back_to = [&](const char* label) {
        window_->select_tab("Dashboard");
        window_->select_tab(label);
        QTest::qWait(20);
    };

    window_->select_tab("Kontakte");
    QTest::keyClicks(search("Kontakte"), NOWHERE);
    window_->neighbour<ContactsAccess>()->show_contact(parties::ContactType::vendor, "L1");
    const auto& contacts = *child<DocumentListView>(tab("Kontakte"), "contacts");
    // The typed search would hide vendor L1, so he can be selected only if the jump puts it aside.
    EXPECT_TRUE(QTest::qWaitFor([&] { return contacts.get_selected().size() == 1; }));
    come_back_to("Kontakte");
    EXPECT_EQ(search("Kontakte")->text(), NOWHERE);

    window_->select_tab("Archiv");
    search("Archiv")->setText("RE-1");
    select(*child<DocumentListView>(tab("Archiv"), "invoices"), "RE-1");
    press_in_menu("Archiv", "way_menu", "Zu Finanzen: Mahnwesen");
    come_back_to("Archiv");
    // Changes the user's search after the jump has left Archiv with "RE-1", so the two states can
    // be told apart. Going back by the button must restore "RE-1", the search at the time of the
    // jump, while coming by himself must bring back this later one.
    search("Archiv")->setText(NOWHERE);
    window_->select_tab("Finanzen");
    child<QPushButton>(tab("Finanzen"), "go_back")->click();
    QTest::qWait(100);
    EXPECT_EQ(window_->current_tab(), "Archiv");
    EXPECT_EQ(search("Archiv")->text(), "RE-1");
    // The restored search must not have replaced his own for good.
    come_back_to("Archiv");
    EXPECT_EQ(search("Archiv")->text(), NOWHERE);
}
