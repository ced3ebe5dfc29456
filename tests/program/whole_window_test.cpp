/*
 * Fills a database with a small business, opens the whole application on it and checks what a user
 * would see. Two tests walk through the tabs and their inner pages at fixed window sizes and
 * measure whether texts are cut or pages scroll sideways; two others press buttons on the
 * dashboard and check where they lead or what they leave unchanged. The constructor only stores
 * data, and the window comes with open(), so a test adds its own records before that call.
 * visit_pages() does the walking and hands the name of each view to a function that takes pictures
 * or measures.
 */
#include "../../src/tabs.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/json_access.h"
#include "foundation/time.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "sales/related/series.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/theme_style.h"

#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QTabBar>
#include <QTabWidget>
#include <QTableView>
#include <QTimer>
#include <fmt/format.h>
#include <functional>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

// The last name has 58 letters, more than HALF_A_NARROW_LIST, so cut_cells() lets it be shortened
// in a window of 1280 pixels or less. The others are shorter and have to fit there too.
constexpr const char* CUSTOMERS[] = {"Lüttmoor Bäckerei KG", "Malerbetrieb Sonnenschein & Söhne GmbH",
    "Hausverwaltung Am Stadtpark GmbH", "Dr. Annemarie Freifrau von Wallenstein", "Stadtwerke Möhnesee AöR",
    "Autohaus Brückner GmbH & Co. KG", "Kita Regenbogen e. V.", "Zimmerei Oberhuber",
    "Müller & Söhne Gerüstbau und Fassadentechnik GmbH & Co. KG"};
constexpr double AMOUNTS[] = {99999.99, 119, 10482.5, 1284.61, 48201.07, 76.16};

// A business with names, numbers and amounts as they are.
class WholeWindow : public ui::test::WindowTest {
protected:
    WholeWindow()
    {
        const database::SQLiteStore store(documents_.db_path());
        parties::Companies(store).upsert_company({.name = "Druckerei Sandkuhl & Töchter GmbH",
            .profile_name = "Druckerei Sandkuhl & Töchter GmbH"});
        int number = 10041;
        // The customers get the numbers 10042 to 10050. Of their first invoices, those with a
        // number divisible by four, 10044 and 10048, are archived and the others are final.
        for (const auto* customer : CUSTOMERS) {
            const auto id = std::to_string(++number);
            parties::Customers(store).upsert_customer({.customer_number = id,
                .name = customer,
                .city = "Bad Neuenahr-Ahrweiler",
                .email = "rechnung@" + id + ".example"});
            add_document("OFFER", "AN-2026-" + id + "-T1-01", "SENT", customer, number);
            add_document("OC", "CO-2026-" + id + "-T1-01", "FINAL", customer, number);
            add_document(
                "INVOICE", "RE-2026-" + id + "-T1-01", number % 4 ? "FINAL" : "ARCHIVED", customer, number);
            // The seed is one higher than for the invoice above, which gives the draft another
            // amount and date.
            add_document("INVOICE", "RE-2026-" + id + "-T1-02", "DRAFT", customer, number + 1);
        }
        parties::Vendors(store).upsert_vendor(
            {.vendor_number = "70001", .name = "Papiergroßhandel Nord GmbH"});
        add_bookings(store);
    }

    void add_document(const char* type, const std::string& number, const char* status, const char* customer,
        int seed, std::string date = {})
    {
        // The seed picks amount and date, so the data are the same in each run. Seed 10042 leaves
        // 4 when divided by 6 and takes 48201.07.
        const double amount = AMOUNTS[seed % std::size(AMOUNTS)];
        // The month runs from 1 to 9 and the day from 10 to 19, so the result is a real date with
        // two digits in each place. Seed 10042 gives 2026-08-12.
        if (date.empty())
            date = fmt::format("2026-0{}-1{}", 1 + seed % 9, seed % 10);
        Json document = {{"meta", {{"doc_type", type}, {"status", status}}},
            {"doc", {{"document_number", number}, {"document_date", date}, {"currency", "EUR"}}},
            {"invoice", {{"number", number}, {"due_date", date}}},
            {"buyer", {{"name", customer}, {"customer_number", std::to_string(seed)}}},
            {"amounts", {{"total_gross", amount}, {"payable", amount}}}};
        documents_.save_document_snapshot(document);
    }

    static void add_bookings(const database::SQLiteStore& store)
    {
        const auto profile = finance::BankImports(store).upsert_bank_profile(
            {{"profile_name", "Sparkasse Giro"}, {"is_default", true}});
        int count = 0;
        for (const auto* customer : CUSTOMERS) {
            // Counts along with the constructor: the first customer gets 10042 again, so the
            // purpose of the booking names an invoice that is stored for the same customer.
            const auto number = fmt::format("RE-2026-{}-T1-01", 10042 + count);
            // Bookings 0, 3 and 6 are negative and become debits, so the list also has amounts
            // with a minus sign.
            const double amount = AMOUNTS[count % std::size(AMOUNTS)] * (count % 3 ? 1 : -1);
            // count goes up in the middle of this record. The amount above still uses the old
            // value, the incoming document below the new one: the first customer has a booking of
            // -99999.99 with fingerprint "1" and an incoming EINV_XML of 119.
            Json booking = {{"bank_profile_id", profile}, {"tx_fingerprint", std::to_string(++count)},
                {"booking_date", "2026-03-20"}, {"amount", amount},
                {"direction", amount < 0 ? "DEBIT" : "CREDIT"}, {"counterparty_name", customer},
                {"purpose", "Rechnung " + number + " vom 12.03.2026"}};
            finance::BankTransactions(store).upsert_bank_transaction(booking);
            // The id differs from customer to customer, which keeps the records apart although
            // they share one invoice number.
            einvoice::IncomingDocuments(store).upsert_incoming_document({{"id", number},
                {"source_type", count % 2 ? "EINV_XML" : "PDF"}, {"source_filename", number + ".xml"},
                {"vendor_name_raw", "Papiergroßhandel Nord GmbH"}, {"invoice_number", "2026/104482"},
                {"invoice_date", "2026-03-02"}, {"amount_gross", AMOUNTS[count % std::size(AMOUNTS)]}});
        }
    }

    void open()
    {
        window_ = std::make_unique<App>(tabs());
        // Waits until the window is visible, since hidden widgets would be passed over by the
        // checks. A failed ASSERT leaves open() but not the test that called it.
        ASSERT_TRUE(QTest::qWaitFor([&] { return window_->isVisible(); }));
    }

    // Shows each page of each tab in each of the sizes; its name is "4-Workflow" or "6-Finanzen-Belege".
    void visit_pages(std::initializer_list<QSize> sizes, const std::function<void(const QString& name)>& look)
    {
        const auto look_at = [&](const QString& name) {
            for (const auto& size : sizes) {
                window_->resize(size);
                // Gives the layout time to settle after the new size; the widths are measured
                // right after this.
                QTest::qWait(60);
                // The size is put in front, as in "1280x720-4-Workflow", so pictures of one page
                // in several sizes do not overwrite each other.
                look(QString("%1x%2-%3").arg(size.width()).arg(size.height()).arg(name));
            }
        };
        auto* tabs = ui::test::child<QTabBar>(*window_, "main_tabs");
        const auto* pages = ui::test::child<QWidget>(*window_, "main_pages");
        for (int tab = 0; tab < tabs->count(); ++tab) {
            tabs->setCurrentIndex(tab);
            const auto name = QString("%1-%2").arg(tab).arg(tabs->tabText(tab));
            QTest::qWait(300);
            look_at(name);
            // The search finds the inner tab bars of the other main tabs as well, so visibility
            // decides which belong to the page on show. Counting starts at 1 because the view that
            // the main tab opens with has been looked at above.
            for (auto* bar : pages->findChildren<QTabBar*>())
                for (int page = 1; bar->isVisible() && page < bar->count(); ++page) {
                    bar->setCurrentIndex(page);
                    QTest::qWait(100);
                    // The name becomes part of a file name, where a slash would mean a folder. "A
                    // / B" turns into "A B", as simplified() also joins the two spaces that are
                    // left.
                    look_at(QString("%1-%2").arg(name, bar->tabText(page).remove('/').simplified()));
                }
        }
    }

    // For the eye: set ORVEDO_GALLERY to a folder.
    void save_picture(const QString& name) const
    {
        // Without the variable nothing is written. The folder has to exist, because saving a
        // picture does not create it.
        const auto folder = qEnvironmentVariable("ORVEDO_GALLERY");
        if (!folder.isEmpty())
            window_->grab().save(folder + "/" + name + ".png");
    }

    sales::SalesRepository documents_;
    std::unique_ptr<App> window_;
};

constexpr int NARROW_WINDOW = 1280;
constexpr int HALF_A_NARROW_LIST = 50; // letters
// Pixels that a button must have beyond the width of its text.
constexpr int BORDER = 4;

// Texts of the columns that a list is there for which its cells cut. In the smallest window a name may end in
// "…" when it would take more than half of the list.
QStringList cut_cells(const QTableView& table)
{
    // Columns are picked by the heading on show. A heading that is renamed in the program has to
    // be renamed here, or its column drops out of the check without a failure.
    static const QStringList HEADINGS = {"Nummer", "Rechnung", "Kunde", "Betrag", "Offen", "Status", "Brutto",
        "Lieferant", "Gegenpartei", "Beleg-Nr.", "Name", "Zahlung", "Mahnstufe"};
    QStringList cut;
    const auto& model = *table.model();
    for (int column = 0; column < model.columnCount(); ++column) {
        const auto heading = model.headerData(column, Qt::Horizontal).toString();
        if (!HEADINGS.contains(heading))
            continue;
        // The position counts from the visible left edge. A right edge beyond the viewport means
        // that part of the column can be seen only by scrolling.
        const int right = table.columnViewportPosition(column) + table.columnWidth(column);
        for (int row = 0; row < model.rowCount(); ++row) {
            const auto text = model.index(row, column).data().toString();
            if (table.window()->width() <= NARROW_WINDOW && text.size() > HALF_A_NARROW_LIST)
                continue;
            // A cell needs 16 pixels besides its text: a text of 100 pixels counts as cut in a
            // column of 110.
            if (right > table.viewport()->width()
                || table.fontMetrics().horizontalAdvance(text) + 16 > table.columnWidth(column)) {
                cut << heading + ": " + text;
                // One example for each column is enough for the message.
                break;
            }
        }
    }
    return cut;
}

}

TEST_F(WholeWindow, ListsShowNumberCustomerAmountAndStatusWhole)
{
    open();
    visit_pages({{1280, 720}, {1440, 900}, {1920, 1080}}, [&](const QString& page) {
        save_picture(page);
        for (const auto* table : window_->findChildren<QTableView*>("rows"))
            if (table->isVisible()) {
                // Comparing the joined texts with an empty one makes a failure print the cells
                // that are cut.
                EXPECT_EQ(cut_cells(*table).join(" | ").toStdString(), "") << page.toStdString();
            }
    });
}

TEST_F(WholeWindow, ASmallWindowCutsNoTitleAndScrollsNoPageSideways)
{
    open();
    visit_pages({{850, 500}}, [&](const QString& page) {
        save_picture(page);
        for (const auto* area : window_->findChildren<QScrollArea*>())
            if (area->isVisible()) {
                // A maximum of 0 means that there is nothing to scroll to.
                EXPECT_EQ(area->horizontalScrollBar()->maximum(), 0) << page.toStdString();
            }
        // Buttons with a single character or none are left out.
        for (const auto* button : window_->findChildren<QPushButton*>())
            if (button->isVisible() && button->text().size() > 1) {
                EXPECT_GE(button->width(), button->fontMetrics().horizontalAdvance(button->text()) + BORDER)
                    << page.toStdString() << ": " << button->text().toStdString();
            }
        for (const auto* bar : window_->findChildren<QTabBar*>())
            if (bar->isVisible()) {
                // Below its preferred width a tab bar would have to shorten its titles or show
                // arrows for scrolling.
                EXPECT_GE(bar->width(), bar->sizeHint().width()) << page.toStdString();
            }
        // Labels that wrap are left out, because they may be narrower than their preferred width
        // and still show the whole text.
        for (const auto* label : window_->findChildren<QLabel*>())
            if (label->isVisible() && label->property("role").toString().endsWith("_title")
                && !label->wordWrap()) {
                EXPECT_GE(label->width(), label->sizeHint().width())
                    << page.toStdString() << ": " << label->text().toStdString();
            }
    });
}

TEST_F(WholeWindow, AClickOnTheDashboardLeadsToExactlyWhatWasClicked)
{
    // Offer and invoice share the number 2026-7, so a click that looked up the number alone could
    // select the wrong one. The type is checked for that reason.
    add_document("OFFER", "2026-7", "SENT", "Angebotskunde", 1);
    add_document("INVOICE", "2026-7", "FINAL", "Rechnungskunde", 1);
    add_document("INVOICE", "2026-8", "DRAFT", "Neukunde", 1, to_iso(today()));
    open();
    auto& list = *ui::test::child<DocumentListView>(*window_, "documents");
    const auto click = [&](const char* name, const QString& text) {
        window_->select_tab("Dashboard");
        QPushButton* found = nullptr;
        // The search is repeated because the button may appear some time after the tab is chosen.
        // If it does not come, the expectation fails and the click is left out, so no null pointer
        // is used.
        EXPECT_TRUE(QTest::qWaitFor([&] {
            for (auto* button : window_->findChildren<QPushButton*>(name))
                if ((button->accessibleName() + button->text()).contains(text))
                    found = button;
            return found != nullptr;
        })) << name;
        if (found)
            found->click();
    };
    for (const auto& [customer, type] :
        {std::pair("Angebotskunde", "OFFER"), {"Rechnungskunde", "INVOICE"}}) {
        click("recent_document", customer);
        EXPECT_TRUE(QTest::qWaitFor([&] {
            const auto selected = list.get_selected();
            return !selected.empty() && text_at(selected[0], "customer") == customer
                && text_at(selected[0], "doc_type") == type;
        })) << customer;
        // Selecting a row can make a table scroll sideways to the current cell, which would push
        // the first column out of view.
        EXPECT_EQ(ui::test::child<QTableView>(list, "rows")->horizontalScrollBar()->value(), 0)
            << "its number is in sight";
    }
    click("todo_drafts", "Entwürfe");
    EXPECT_TRUE(QTest::qWaitFor([&] { return list.shown_count() == 1; })) << "only those of this month";
}

TEST_F(WholeWindow, EnterPassesNoDueDateOfASeriesOver)
{
    const database::SQLiteStore store(documents_.db_path());
    sales::Series series(store);
    const auto id = series.upsert_series_template({{"source_doc_id", "RE-1"}, {"start_date", "2026-04-01"}});
    open();
    window_->select_tab("Dashboard");
    QPushButton* skip = nullptr;
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return (skip = window_->findChild<QPushButton*>("skip_series")) != nullptr; }));
    bool was_asked = false;
    // Has to be set before the click, which does not return while the question is open. The timer
    // fires within the event loop of the dialog and presses Return there.
    QTimer::singleShot(50, [&] {
        was_asked = true;
        QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Return);
    });
    skip->click();
    EXPECT_TRUE(was_asked);
    // The date is still that of the start, so Return has to stand for the answer that changes
    // nothing.
    EXPECT_EQ(text_at(*series.get_series_template(id), "next_due_date"), "2026-04-01");
}

// The dark theme has the same measures: only for the eye.
TEST_F(WholeWindow, ShowsItselfInTheDark)
{
    // Nothing is measured here, so without a folder for the pictures the long walk would be of no
    // use.
    if (qEnvironmentVariableIsEmpty("ORVEDO_GALLERY"))
        GTEST_SKIP();
    apply_theme("dark");
    open();
    // The ending keeps these pictures apart from the light ones, which the tests above save under
    // the same names and sizes.
    visit_pages({{850, 500}, {1280, 720}, {1440, 900}, {1920, 1080}},
        [&](const QString& page) { save_picture(page + "-dark"); });
}
