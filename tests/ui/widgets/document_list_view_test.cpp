/*
 * Checks the list of documents as a user meets it: searching, sorting, filtering, selecting,
 * opening and copying rows. The shared fixture shows two rows, RE-2 before RE-1, and notes the
 * size of each selection it is told of. Data from set_data is followed by a refresh, while
 * show_rows needs no further call. Two tests build a list of their own, because the columns matter
 * there.
 */
#include "application.h"

#include "foundation/json_access.h"
#include "ui/widgets/lists/document_list_view.h"

#include <QClipboard>
#include <QComboBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QTableView>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

class ListView : public orvedo::ui::test::WidgetTest {
protected:
    ListView()
        : list_({{.id = "number", .label = "Nummer"}, {.id = "name", .label = "Kunde", .stretch = true}},
            {.multi_select = true,
                .search_debounce_ms = 0,
                .filter_defs
                = {{"status", "Status:", FilterDef::Kind::dropdown, {{"", "Alle"}, {"FINAL", "Final"}}}}})
    {
        list_.on_select = [this](const std::vector<Json>& rows) { selected_.push_back(rows.size()); };
        // The numbers are in falling order, so an ascending sort is seen to change the rows. The
        // status is filtered by but has no column.
        list_.set_data({{{"number", "RE-2"}, {"name", "Müller"}, {"status", "FINAL"}},
            {{"number", "RE-1"}, {"name", "Maier"}, {"status", "DRAFT"}}});
        list_.refresh();
        list_.resize(600, 300);
        list_.show();
        QApplication::processEvents();
    }

    QTableView& table() { return *child<QTableView>(list_, "rows"); }
    std::string first_number()
    {
        return list_.shown_count() ? text_at(list_.get_all_filtered()[0], "number") : "";
    }

    DocumentListView list_;
    std::vector<size_t> selected_;
};

}

TEST_F(ListView, TypingSearchesAndTheStatusLineCounts)
{
    // Even without a delay the search may come a turn of the event loop later, hence the wait.
    QTest::keyClicks(child<QLineEdit>(list_, "search"), QStringLiteral("maier"));
    EXPECT_TRUE(QTest::qWaitFor([this] { return list_.shown_count() == 1; }, 2000));
    EXPECT_TRUE(child<QLabel>(list_, "status")->text().startsWith(QStringLiteral("1 von 2 Einträgen")));
    // Escape in the table empties the search as well, and at once.
    QTest::keyClick(&table(), Qt::Key_Escape);
    EXPECT_EQ(list_.shown_count(), 2);
}

TEST_F(ListView, TheSelectionFollowsItsRowThroughASort)
{
    EXPECT_TRUE(list_.select_where([](const Json& row) { return text_at(row, "name") == "Maier"; }));
    // The point lies in the first column. The sort moves Maier from the second row to the first,
    // and the selection has to go with the row, not stay with the index.
    QTest::mouseClick(table().horizontalHeader()->viewport(), Qt::LeftButton, {}, {20, 10});
    QApplication::processEvents();
    EXPECT_EQ(first_number(), "RE-1");
    EXPECT_EQ(table().model()->headerData(0, Qt::Horizontal).toString(), QStringLiteral("Nummer ▲"));
    ASSERT_EQ(list_.get_selected().size(), 1);
    EXPECT_EQ(text_at(list_.get_selected()[0], "name"), "Maier");
    list_.set_data({});
    list_.refresh();
    QApplication::processEvents();
    EXPECT_EQ(selected_.back(), 0);
}

TEST_F(ListView, AColumnThatIsDraggedWiderStaysWhereItIs)
{
    DocumentListView list(
        {{.id = "type", .label = "Typ"}, {.id = "number", .label = "Nummer", .is_main = true}});
    list.resize(400, 300);
    list.show();
    auto& header = *child<QTableView>(list, "rows")->horizontalHeader();
    // Takes 390 of a list 400 wide. A width that was set by hand has to survive the refresh, and
    // the column must not move to the front for it.
    header.resizeSection(1, 390);
    list.refresh();
    EXPECT_EQ(header.visualIndex(1), 1);
    EXPECT_EQ(header.sectionSize(1), 390);
}

TEST_F(ListView, ANameTooLongForAnyListLeavesTheOthersInSight)
{
    DocumentListView list({{.id = "name", .label = "Kunde", .stretch = true, .is_main = true},
        {.id = "paid", .label = "Bezahlt"}});
    list.resize(470, 300);
    // The name alone is far wider than the list, so its column has to be cut for both to fit
    // without scrolling sideways.
    list.show_rows({{{"name", std::string(200, 'm')}, {"paid", "724.87 EUR"}}});
    list.show();
    QApplication::processEvents();
    auto& rows = *child<QTableView>(list, "rows");
    EXPECT_LE(rows.horizontalHeader()->length(), rows.viewport()->width());
}

TEST_F(ListView, AllSelectedRowsStaySelectedWhenTheListIsReadAnew)
{
    const Json other = {{"id", "b"}};
    const Json order = {{"id", "2027-1"}, {"doc_type", "OC"}};
    const Json invoice = {{"id", "2027-1"}, {"doc_type", "INVOICE"}};
    list_.show_rows({order, other});
    table().selectAll();
    // The order and the invoice share the id 2027-1, so doc_type is needed to tell them apart. The
    // selected rows come back as they stand in the new list, other before order.
    list_.show_rows({{{"id", "c"}}, other, invoice, order});
    EXPECT_EQ(list_.get_selected(), (std::vector<Json>{other, order}));
}

TEST_F(ListView, AFilterLeavesTheListToAnOwnerWhoDealsWithIt)
{
    auto* choices = child<QComboBox>(list_, "status");
    FilterState heard;
    bool handled = true;
    // True says that the owner has dealt with the filter, and both rows stay. False lets the list
    // filter by itself, which leaves the one row with FINAL.
    list_.on_filters_changed = [&](const FilterState& filters, const std::string&) {
        heard = filters;
        return handled;
    };
    choices->setCurrentIndex(1);
    emit choices->activated(1);
    EXPECT_EQ(heard["status"], "FINAL");
    EXPECT_EQ(list_.shown_count(), 2);
    handled = false;
    emit choices->activated(1);
    EXPECT_EQ(list_.shown_count(), 1);
    list_.set_filter("status", "");
    list_.refresh();
    EXPECT_EQ(choices->currentIndex(), 0);
    EXPECT_EQ(list_.shown_count(), 2);
}

TEST_F(ListView, KeysOpenAndCopyRows)
{
    std::string opened;
    list_.on_double_click = [&](const Json& row) {
        opened = text_at(row, "number");
        // An exception from the owner has to end in the list and not pass through Qt's event
        // handling.
        throw std::runtime_error("goes no further");
    };
    // There is no index 7 among two rows, so this has to be ignored.
    list_.select_by_index(7);
    list_.select_by_index(0);
    QTest::keyClick(&table(), Qt::Key_Return);
    EXPECT_EQ(opened, "RE-2");
    QTest::keyClick(&table(), Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text(), QStringLiteral("Nummer: RE-2 | Kunde: Müller"));
}

TEST_F(ListView, WhoComesByTheKeyboardIsInTheFirstRow)
{
    ASSERT_TRUE(QTest::qWaitForWindowActive(&list_));
    // With nothing selected, focus by Tab selects the first row and makes it the current one, so
    // Down goes on from there to RE-1.
    table().setFocus(Qt::TabFocusReason);
    ASSERT_EQ(list_.get_selected().size(), 1);
    EXPECT_EQ(text_at(list_.get_selected()[0], "number"), "RE-2");
    QTest::keyClick(&table(), Qt::Key_Down);
    EXPECT_EQ(text_at(list_.get_selected()[0], "number"), "RE-1");
}
