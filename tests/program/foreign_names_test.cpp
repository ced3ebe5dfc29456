/*
 * Stores parties, documents, bookings and receipts whose names contain an image tag that points to
 * a bait file, and then shows them all over the window. If a widget read such a name as markup, Qt
 * would load the image and so open the file, which an inotify watch notices. The test walks
 * through tabs and lists, requires plain text of the labels that carry the name, asks for the tool
 * tips and looks at the watch last. The bait has to be written before the watch is set, and the
 * data stored before the window opens.
 */
#include "../../src/tabs.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/file_uri.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "sales/related/series.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/widget_habits.h"

#include <QHelpEvent>
#include <QLabel>
#include <QTabBar>
#include <QTabWidget>
#include <sys/inotify.h>
#include <unistd.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

// Notices whoever opens the file.
class OpenWatch {
public:
    // Non-blocking, so that was_opened() returns at once when there is no event, where read()
    // would otherwise wait for one.
    explicit OpenWatch(const std::filesystem::path& file) : queue_(::inotify_init1(IN_NONBLOCK))
    {
        EXPECT_GE(::inotify_add_watch(queue_, file.c_str(), IN_OPEN), 0);
    }
    ~OpenWatch() { ::close(queue_); }
    // The destructor closes the descriptor, so a copy would close it a second time.
    OpenWatch(const OpenWatch&) = delete;
    OpenWatch& operator=(const OpenWatch&) = delete;

    // Reading takes the events out of the queue: a second call is true only if more events are
    // left or the file was opened again. With an empty queue read() gives -1, which counts as not
    // opened.
    bool was_opened() const
    {
        char events[4096];
        return ::read(queue_, events, sizeof events) > 0;
    }

private:
    int queue_;
};

class ForeignNames : public ui::test::WindowTest {
protected:
    ForeignNames()
    {
        // The file must exist before inotify can watch it, and before it is attached to the
        // documents.
        orvedo::test::write_text(bait_, "no picture");
        install_widget_habits();
        sales::SalesRepository documents;
        const database::SQLiteStore store(documents.db_path());
        add_parties(store);
        add_documents(documents, store);
        add_bookings(store);
    }

    void add_parties(const database::SQLiteStore& store) const
    {
        parties::Companies(store).upsert_company({.name = name_, .profile_name = name_});
        parties::Customers(store).upsert_customer({.customer_number = "K1", .name = name_, .city = name_});
        parties::Vendors(store).upsert_vendor({.vendor_number = "L1", .name = name_, .city = name_});
    }
    void add_documents(sales::SalesRepository& documents, const database::SQLiteStore& store) const
    {
        // One draft and one final invoice, so that lists which show only one of the two states
        // have a row as well.
        for (const auto* status : {"DRAFT", "FINAL"}) {
            const auto number = std::string("RE-") + status;
            Json invoice = {{"meta", {{"doc_type", "INVOICE"}, {"status", status}}},
                {"doc", {{"document_number", number}, {"document_date", "2026-03-01"}, {"currency", "EUR"}}},
                {"invoice", {{"number", number}, {"due_date", "2026-03-15"}}}, {"seller", {{"name", name_}}},
                {"buyer", {{"name", name_}, {"customer_number", "K1"}}},
                {"amounts", {{"total_gross", 119}, {"payable", 119}}}};
            documents.save_document_snapshot(invoice);
            documents.add_document_attachment("INVOICE", number, bait_, {.display_filename = name_});
        }
        sales::Series(store).upsert_series_template(
            {{"source_doc_id", "RE-FINAL"}, {"next_due_date", "2026-03-01"}, {"start_date", "2026-03-01"}});
    }
    void add_bookings(const database::SQLiteStore& store) const
    {
        const auto profile = finance::BankImports(store).upsert_bank_profile({{"profile_name", name_}});
        Json booking = {{"bank_profile_id", profile}, {"tx_fingerprint", "1"}, {"booking_date", "2026-03-20"},
            {"amount", 119}, {"counterparty_name", name_}, {"purpose", name_}};
        finance::BankTransactions(store).upsert_bank_transaction(booking);
        // The type serves as the id too, which gives three separate receipts.
        for (const auto* type : {"PDF", "EINV_XML", "ZUGFERD_PDF"})
            einvoice::IncomingDocuments(store).upsert_incoming_document({{"id", type}, {"source_type", type},
                {"source_filename", name_}, {"vendor_name_raw", name_}, {"note", name_}});
    }

    // Every page of every tab, with the first row of each list selected.
    static void walk_through(App& window)
    {
        // Selecting a row matters as much as showing the list, since details of the selected entry
        // are further places where the name can appear. The waits let the event loop run, so that
        // rows can arrive and be painted.
        auto* tabs = ui::test::child<QTabBar>(window, "main_tabs");
        for (int tab = 0; tab < tabs->count(); ++tab) {
            tabs->setCurrentIndex(tab);
            QTest::qWait(200);
            for (auto* pages : window.findChildren<QTabWidget*>())
                for (int page = 0; pages->isVisible() && page < pages->count(); ++page) {
                    pages->setCurrentIndex(page);
                    for (auto* list : pages->findChildren<DocumentListView*>())
                        list->select_by_index(0);
                    QTest::qWait(50);
                }
            // Reaches lists that lie outside a tab widget, which the loop above does not touch.
            for (auto* list : window.findChildren<DocumentListView*>())
                if (list->isVisible())
                    list->select_by_index(0);
            QTest::qWait(200);
        }
    }
    static std::vector<const QLabel*> labels_with_the_name()
    {
        std::vector<const QLabel*> labels;
        // text() returns what was set, whatever the label makes of it, so the raw tag is found in
        // plain and in rich labels alike. A name that was escaped first has no "<img" and is not
        // collected.
        for (const auto* widget : QApplication::allWidgets())
            if (const auto* label = qobject_cast<const QLabel*>(widget);
                label && label->text().contains("<img"))
                labels.push_back(label);
        return labels;
    }
    static void ask_for_tool_tips()
    {
        for (auto* widget : QApplication::allWidgets())
            if (!widget->toolTip().isEmpty()) {
                // Sends the event that hovering would cause, so no mouse has to rest on each
                // widget. allWidgets() returned a list of its own, so tool tips that appear
                // meanwhile do not disturb the loop.
                QHelpEvent event(QEvent::ToolTip, {}, widget->mapToGlobal(QPoint()));
                QApplication::sendEvent(widget, &event);
            }
    }

    // Must stay declared before name_, which is built from it.
    std::filesystem::path bait_ = data_.scratch() / "bait.png";
    std::string name_ = "Fa <img src=\"" + to_file_uri(bait_) + "\">";
};

}

TEST_F(ForeignNames, AreNeverReadAsMarkup)
{
    App window(tabs());
    // Set after the fixture has written and attached the bait, so those accesses do not count.
    const OpenWatch watch(bait_);
    // On a busy computer the lists are still being read when they are passed.
    for (int walk = 0; walk < 5 && labels_with_the_name().size() <= 5; ++walk)
        walk_through(window);
    const auto labels = labels_with_the_name();
    // Without a minimum the loop below would pass if no label showed the name at all.
    EXPECT_GT(labels.size(), 5);
    // The default of QLabel is to guess the format from the text, and a tag makes it choose rich
    // text. Only an explicit PlainText rules that out.
    for (const auto* label : labels)
        EXPECT_EQ(label->textFormat(), Qt::PlainText) << label->objectName().toStdString();
    // Comes after the labels are collected; what the tool tips do is judged by the watch alone.
    ask_for_tool_tips();
    EXPECT_FALSE(watch.was_opened());
}
