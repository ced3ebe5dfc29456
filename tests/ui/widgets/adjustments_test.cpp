/*
 * Reads stored allowances and charges into the texts of an entry, writes them back, and works the
 * two dialogs through their widgets. What an entry cannot show as a number must survive the way
 * there and back. The dialogs block while they are open, so each test queues its clicks with a
 * timer before it opens one.
 */
#include "application.h"

#include "foundation/json_access.h"
#include "ui/widgets/positions/allowance_dialog.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

TEST(AdjustmentItem, KeepsWhatItDoesNotShow)
{
    // Amounts turn into German text, 1234.5 into 1.234,50, and reason code 9 into 95. An item with
    // a percentage shows no amount, even if one is stored, and category K counts 0 % although 7 is
    // stored.
    const struct {
        Json item;
        const char* amount;
        const char* rate;
        const char* code;
    } cases[] = {
        {{{"amount", 1234.5}, {"tax_rate", 7.0}, {"reason_code", "9"}}, "1.234,50", "7", "95"},
        {{{"percentage", 10}, {"tax_category", "K"}, {"tax_rate", 7.0}, {"reason_code", "XY"}}, "", "0",
            "XY"},
        {{{"amount", 0}, {"reason_code", "10"}}, "0,00", "0", "10"}, // without a rate it counts 0 %
        {{{"amount", 10}, {"percent", 10}, {"base_amount", 100}, {"tax_rate", 19}}, "", "19", ""},
        {{{"amount", 0}, {"unreadable_amount", "95,-"}, {"tax_rate", 19}}, "95,-", "19", ""},
    };
    for (const auto& [item, amount, rate, code] : cases) {
        const AdjustmentEntry entry = read_adjustment(item, AdjustmentKind::allowance);
        EXPECT_EQ(entry.amount, amount) << item;
        EXPECT_EQ(entry.tax_rate, rate) << item;
        EXPECT_EQ(entry.reason_code, code) << item;
    }
    // The percentage is read from one key and written under another, percent, and the old key must
    // not stay beside it.
    const Json stored{{"percentage", 10}, {"base_amount", 200}};
    const Json written = write_adjustment(read_adjustment(stored, AdjustmentKind::charge));
    EXPECT_EQ(written["percent"], 10.0);
    EXPECT_EQ(written["base_amount"], 200);
    EXPECT_EQ(written["type"], "CHARGE");
    EXPECT_FALSE(written.contains("percentage"));
    // Text that is no amount is kept under a key of its own instead of being lost.
    EXPECT_EQ(write_adjustment({.amount = "95,-"})["unreadable_amount"], "95,-");
}

namespace {

class AdjustmentDialog : public orvedo::ui::test::WidgetTest { };

}

TEST_F(AdjustmentDialog, StaysOpenUntilEachEntryHasAReason)
{
    RabatteZuschlaegeDialog dialog({});
    // Fires once the dialog runs its event loop in show_and_get_result().
    QTimer::singleShot(0, &dialog, [&] {
        auto* ok = child<QPushButton>(dialog, "ok");
        child<QPushButton>(dialog, "add_charge")->click(); // blank: dropped without a word
        child<QPushButton>(dialog, "add_allowance")->click();
        // The blank charge has a field of this name too. The allowance was added last, so its
        // field is the last.
        auto* amount = dialog.findChildren<QLineEdit*>(QStringLiteral("amount")).last();
        amount->setText(QStringLiteral("12,5"));
        ok->click();
        EXPECT_TRUE(dialog.isVisible());
        EXPECT_TRUE(child<QLabel>(dialog, "error")->isVisible());
        // Sent by hand, as a user's choice would do it. Entry 1 gives reason code 95.
        emit dialog.findChildren<QComboBox*>(QStringLiteral("reason_code")).last()->activated(1);
        ok->click();
    });
    const auto result = dialog.show_and_get_result();
    ASSERT_TRUE(result);
    EXPECT_TRUE(result->charges.empty());
    ASSERT_EQ(result->allowances.size(), 1);
    EXPECT_EQ(result->allowances[0]["amount"], 12.5);
    EXPECT_EQ(result->allowances[0]["reason_code"], "95");
    // The test enters no rate, so 19 is what a new entry starts with.
    EXPECT_EQ(result->allowances[0]["tax_rate"], 19.0);
}

TEST_F(AdjustmentDialog, CancellingKeepsTheItemsOfALine)
{
    sales::PositionRow row;
    row.line_charges = Json::array({{{"amount", 5}}});
    // Closing the window counts as cancelling. The charge of 5 must come back, not an empty list.
    QTimer::singleShot(0, [] { QApplication::activeModalWidget()->close(); });
    const Adjustments kept = LineAllowanceChargeDialog().edit_line_allowances_charges(0, std::vector{row});
    EXPECT_EQ(kept.charges, row.line_charges);
}
