/*
 * Drives a PositionsTable through its own widgets with keys, clicks and choices, then compares
 * get_data() and the displayed texts. The fixture shows one table, counts its change calls and
 * finds a line by the number it displays, so a lookup gives the row that stands there now. Tests
 * of the tab order into neighbouring fields and of the heading on a scrolled page build their own
 * surroundings.
 */
#include "application.h"

#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/scroll_page.h"
#include "ui/widgets/positions/position_line.h"
#include "ui/widgets/positions/positions_table.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollBar>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::sales::PositionRow;
using orvedo::ui::test::child;

namespace {

PositionRow position(const char* description, double quantity, double price)
{
    PositionRow row;
    row.description = description;
    row.quantity = quantity;
    row.unit_price = price;
    return row;
}

class Positions : public orvedo::ui::test::WidgetTest {
protected:
    Positions()
    {
        table_.on_change = [this] { ++changes_; };
        table_.resize(940, 400);
        table_.show();
        QApplication::processEvents();
    }

    // The line on the screen at that place.
    QWidget& line(int index)
    {
        // The order of findChildren need not be the order of the rows, and hidden lines may still
        // be children of the table. That is why the visible number decides: index 0 looks for "1".
        for (auto* line : table_.findChildren<PositionLine*>()) {
            if (!line->isHidden() && child<QLabel>(*line, "number")->text() == QString::number(index + 1))
                return *line;
        }
        throw std::out_of_range("no such line");
    }
    QString total(int index) { return child<QLabel>(line(index), "total")->text(); }
    void type(int index, const char* field, const char* text)
    {
        auto* edit = child<QLineEdit>(line(index), field);
        // With everything selected, the first key replaces the old content instead of adding to
        // it.
        edit->selectAll();
        QTest::keyClicks(edit, QString::fromUtf8(text));
    }
    void choose(QWidget& parent, const char* box, const char* entry)
    {
        auto* choices = child<QComboBox>(parent, box);
        select_entry(choices, QString::fromUtf8(entry));
        // QComboBox sends activated only when the user picks an entry, not when code sets it, so
        // the signal is sent by hand.
        emit choices->activated(choices->currentIndex());
    }

    PositionsTable table_;
    int changes_ = 0;
};

// Takes the place of the editor for allowances and charges. It notes the index it was called with
// and the description found there, so a test can tell whether index and positions fit together.
struct Recorder final : LineAdjustmentEditor {
    Adjustments edit_line_allowances_charges(int line_index, std::span<const PositionRow> positions) override
    {
        asked = line_index;
        described = positions[line_index].description;
        return {};
    }
    int asked = -1;
    std::string described;
};

}

TEST_F(Positions, StartsWithOneEmptyRowAndNeverHasNone)
{
    ASSERT_EQ(table_.row_count(), 1);
    EXPECT_EQ(table_.get_data()[0], PositionRow());
    EXPECT_EQ(total(0), QStringLiteral("0,00"));
    // Deleting the only row leaves an empty one in its place, and setting no data does the same.
    table_.delete_row(0);
    EXPECT_EQ(table_.row_count(), 1);
    EXPECT_GT(changes_, 0);
    table_.set_data({});
    EXPECT_EQ(table_.row_count(), 1);
}

TEST_F(Positions, TotalsFollowTheKeyboard)
{
    type(0, "quantity", "12,5");
    type(0, "unit_price", "1.234,50");
    // 12.5 times 1234.50 is 15431.25, which also shows that the point in the typed price separates
    // thousands.
    EXPECT_EQ(total(0), QStringLiteral("15.431,25"));
    type(0, "unit_price", "x");
    // A price that cannot be read counts as zero in the total, and the field is marked through its
    // property.
    EXPECT_EQ(total(0), QStringLiteral("0,00"));
    EXPECT_TRUE(child<QLineEdit>(line(0), "unit_price")->property("invalid").toBool());
    choose(line(0), "tax_rate", "7");
    choose(line(0), "unit", "Std");
    const PositionRow row = table_.get_data()[0];
    EXPECT_EQ(row.tax_rate, 7.0);
    // The box shows "Std", but the row holds the unit code.
    EXPECT_EQ(row.unit_code, "HUR");
}

TEST_F(Positions, AFieldShowsWhatItHolds)
{
    table_.set_data({position("Diesel", 100, 1.789)});
    // A third decimal is kept, while 1234.5 below is filled up to two. A quantity of 1 gets no
    // decimals at all.
    EXPECT_EQ(child<QLineEdit>(line(0), "unit_price")->text(), QStringLiteral("1,789"));
    table_.set_data({position("Arbeit", 1, 1234.5)});
    EXPECT_EQ(child<QLineEdit>(line(0), "unit_price")->text(), QStringLiteral("1.234,50"));
    EXPECT_EQ(child<QLineEdit>(line(0), "quantity")->text(), QStringLiteral("1"));
}

TEST_F(Positions, AUnitIsChosenByTypingIt)
{
    // "m" is also how "Mo" begins if case is ignored, so typing it must still end at its own
    // entry. Each round sets new data, so no earlier choice carries over.
    for (const auto& [typed, code] : {std::pair("kWh", "KWH"), {"m", "MTR"}, {"km", "KMT"}, {"Mo", "MON"}}) {
        table_.set_data({position("Strom", 1, 1)});
        QTest::keyClicks(child<QComboBox>(line(0), "unit"), typed);
        EXPECT_EQ(table_.get_data()[0].unit_code, code) << typed;
    }
}

TEST_F(Positions, ControlsActOnTheRowWhereItStandsNow)
{
    table_.set_data({position("A", 1, 1), position("B", 1, 2), position("C", 1, 3)});
    Recorder editor;
    table_.set_rabatte_zuschlage_tab(&editor);
    // The reference stays with this widget while its row moves. After move_up it stands at index
    // 1, and its buttons must act there and not at the index 2 where it began.
    QWidget& c = line(2);
    child<QPushButton>(c, "toggle_details")->click();
    child<QPushButton>(c, "move_up")->click();
    child<QPushButton>(c, "line_adjustments")->click();
    EXPECT_EQ(editor.asked, 1);
    EXPECT_EQ(editor.described, "C");
    choose(c, "vat_category", "K");
    // Choosing this category also sets the rate to zero and brings up the field for the reason,
    // which goes away again with "S".
    EXPECT_EQ(table_.get_data()[1].tax_rate, 0.0);
    EXPECT_TRUE(child<QLineEdit>(c, "exempt_reason")->isVisible());
    choose(c, "vat_category", "S");
    EXPECT_FALSE(child<QLineEdit>(c, "exempt_reason")->isVisible());
    child<QPushButton>(c, "delete_row")->click();
    // The rows were A, C, B after the move, so deleting C brings B back to index 1 with its total
    // of 2,00.
    EXPECT_EQ(table_.get_data()[1].description, "B");
    EXPECT_EQ(total(1), QStringLiteral("2,00"));
}

TEST_F(Positions, CopiesStandAtTheEndAndForThemselves)
{
    PositionRow row = position("A", 2, 50);
    row.line_allowances = Json::array({{{"percent", 10}}});
    table_.set_data({row, position("B", 1, 1)});
    table_.copy_row(0);
    // The allowance is removed from the original after the copy was taken. The original then
    // totals 2 times 50, or 100, while the pasted row keeps its ten percent and comes to 90.
    table_.update_line_allowances_charges(0, Json::array(), Json::array());
    table_.paste_row(1);
    EXPECT_EQ(total(0), QStringLiteral("100,00"));
    EXPECT_EQ(total(2), QStringLiteral("90,00"));
}

TEST_F(Positions, TabComesInAndGoesOnToWhatFollows)
{
    QWidget window;
    QVBoxLayout column(&window);
    QLineEdit before;
    PositionsTable table;
    QLineEdit after;
    for (QWidget* widget : std::initializer_list<QWidget*>{&before, &table, &after})
        column.addWidget(widget);
    table.set_data({position("A", 1, 1), position("B", 1, 1)}); // its lines are younger than the last field
    window.show();
    // Keys are sent to the focused widget, and QApplication reports one only while a window of the
    // application is active.
    QApplication::setActiveWindow(&window);
    before.setFocus();
    const auto press = [](Qt::Key key, int times) {
        for (int i = 0; i < times; ++i)
            QTest::keyClick(QApplication::focusWidget(), key);
    };
    // Each line has seven stops. Two lines make fourteen, and one more press leaves the table for
    // the field after it.
    press(Qt::Key_Tab, 2 * 7 + 1);
    EXPECT_EQ(QApplication::focusWidget(), &after);
    press(Qt::Key_Backtab, 1);
    EXPECT_TRUE(table.isAncestorOf(QApplication::focusWidget()));
    // The first step back already stands on the last stop of the table, so fourteen more lead out
    // to the field before it.
    press(Qt::Key_Backtab, 2 * 7);
    EXPECT_EQ(QApplication::focusWidget(), &before);

    auto* description = child<QPlainTextEdit>(table, "description");
    // In a QPlainTextEdit the mouse events arrive at the viewport, while the focus belongs to the
    // edit itself.
    QTest::mouseClick(description->viewport(), Qt::LeftButton);
    EXPECT_EQ(QApplication::focusWidget(), description);
}

TEST_F(Positions, TabWalksThroughTheRowsInTheirOrder)
{
    table_.set_data(std::vector<PositionRow>(60, position("A", 1, 1)));
    line(0);
    child<QPlainTextEdit>(line(0), "description")->setFocus();
    // Seven stops for each of 59 rows make 413 steps, which lead from the first description to the
    // same field in the last row.
    for (int step = 0; step < 7 * 59; ++step)
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    EXPECT_TRUE(line(59).isAncestorOf(QApplication::focusWidget()));
    EXPECT_EQ(QApplication::focusWidget()->objectName(), QStringLiteral("description"));
}

TEST_F(Positions, TheirHeadingStaysAboveThemWhenThePageChanges)
{
    ScrollPage page;
    auto* above = new QWidget;
    above->setFixedHeight(100);
    auto* table = new PositionsTable;
    page.column()->addWidget(above);
    page.column()->addWidget(table);
    table->set_data(std::vector<PositionRow>(9, position("A", 1, 1)));
    page.resize(900, 300);
    page.show();
    QApplication::processEvents();
    const auto* heading = child<QWidget>(*table, "heading");
    // This is the place inside the table, not on the screen. To stay in sight while the page
    // scrolls, the heading has to move down within its table.
    const int place = heading->y();
    page.verticalScrollBar()->setValue(200);
    EXPECT_GT(heading->y(), place) << "it stays in sight";
    // Now the table begins at 400, below the scroll position of 200, so the heading must return to
    // its first place. The layout follows the new height only as events are handled, hence the
    // wait.
    above->setFixedHeight(400);
    EXPECT_TRUE(QTest::qWaitFor([&] { return heading->y() == place; }));
}

TEST_F(Positions, ALoadedDescriptionShowsAllItsLinesAtAnyWidth)
{
    const auto text = "Fassadengerüst aufstellen, vorhalten und abbauen, Standzeit vier Wochen,\n"
                      "einschließlich Schutznetz und Bodenschutz für die Pflanzbeete an der Südseite";
    for (const int width : {940, 760, 1600}) {
        table_.resize(width, 400);
        table_.set_data({position(text, 1, 1), position("B", 1, 1)});
        table_.grab(); // only now Qt wraps the text itself
        const auto* box = child<QPlainTextEdit>(line(0), "description");
        // The document of a QPlainTextEdit gives its height in lines, not in pixels.
        const int lines = static_cast<int>(box->document()->size().height());
        // Wrapped lines count as well, so the height depends on the width. With a line spacing of
        // 17, three lines would need 3 * 17 + 10 = 61, while one line would stay at the minimum of
        // 42.
        EXPECT_EQ(box->height(), std::max(42, lines * box->fontMetrics().lineSpacing() + 10)) << width;
        // The next line must begin below the grown box, or the two would overlap.
        EXPECT_GE(line(1).y(), line(0).y() + box->height()) << width;
    }
}
