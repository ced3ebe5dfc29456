/*
 * Runs the archive tab inside a shown window, against a store that holds final invoices. The
 * fixture saves RE-1 before the tab is opened and waits until one row is listed, so a test begins
 * with a filled list. Rows arrive with a delay, which is why row count and selection are polled
 * and not read at once. The tests add a second invoice or steer the tab through its buttons and
 * interfaces, then look at the list again.
 */
#include "ui/archive/archive_tab.h"

#include "foundation/json_access.h"
#include "sales/rules/draft.h"
#include "support/sample_documents.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"
#include "ui/widgets/lists/document_list_view.h"

#include <QComboBox>
#include <QPlainTextEdit>
#include <QPushButton>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

class Archive : public ui::test::WindowTest {
protected:
    Archive()
    {
        save("RE-1");
        window_.resize(1280, 720);
        window_.show();
        window_.select_tab("Archiv");
        EXPECT_TRUE(shows(1));
    }

    void save(const std::string& number)
    {
        auto invoice = orvedo::test::sample_invoice();
        // Both places get the same number, and has_selected() expects the row id to equal it.
        invoice["doc"]["document_number"] = invoice["invoice"]["number"] = number;
        sales::set_status(invoice, "FINAL");
        window_.repositories().sales_repo()->save_document_snapshot(invoice);
    }

    DocumentListView& list() { return *child<DocumentListView>(tab_, "invoices"); }
    bool shows(int count)
    {
        return QTest::qWaitFor([&] { return list().shown_count() == count; });
    }
    bool has_selected(const std::string& id)
    {
        return QTest::qWaitFor([&] {
            const auto rows = list().get_selected();
            return rows.size() == 1 && text_at(rows[0], "id") == id;
        });
    }

    // Must stay declared ahead of tab_, which is initialised from it.
    App window_{{{"Archiv", [](AppContext& app, QWidget* parent) { return new ArchiveTab(app, parent); }}}};
    QWidget& tab_ = *window_.tab_widget("Archiv");
};

}

TEST_F(Archive, ShowsWhatBecameFinalAndKeepsTheSelection)
{
    EXPECT_FALSE(child<QPushButton>(tab_, "use_as_template")->isEnabled());
    list().select_by_index(0);
    auto* details = child<QPlainTextEdit>(tab_, "details");
    EXPECT_TRUE(QTest::qWaitFor([&] { return details->toPlainText().contains("RECHNUNG: RE-1"); }));
    EXPECT_TRUE(child<QPushButton>(tab_, "use_as_template")->isEnabled());

    save("RE-2");
    child<QPushButton>(tab_, "refresh")->click();
    EXPECT_TRUE(shows(2));
    EXPECT_TRUE(has_selected("RE-1"));
}

TEST_F(Archive, TheWayBackLeadsToTheSameInvoice)
{
    save("RE-2");
    dynamic_cast<NavigationTarget&>(tab_).apply_navigation_payload(
        {{"target_invoice_id", "RE-2"}, {"year", "2026"}, {"status", "FINAL"}, {"search", "RE-2"}});
    EXPECT_TRUE(shows(1));
    EXPECT_TRUE(has_selected("RE-2"));
    EXPECT_EQ(child<QComboBox>(tab_, "year")->currentText(), "2026");
}

TEST_F(Archive, AnotherDatabaseLeavesNothingToActUpon)
{
    list().select_by_index(0);
    ASSERT_TRUE(has_selected("RE-1"));
    dynamic_cast<RuntimeRepoConsumer&>(tab_).on_runtime_repo_rebind();
    // Read without waiting: the old rows must be gone by the time the call returns. After that,
    // polling sees the one row come back, with nothing selected.
    EXPECT_EQ(list().shown_count(), 0);
    EXPECT_TRUE(shows(1));
    EXPECT_TRUE(list().get_selected().empty());
}
