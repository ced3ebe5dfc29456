/*
 * Answers the conflict dialog by clicking its buttons and checks the sides it returns. The dialog
 * is modal and blocks its caller, so the answer is queued on a timer beforehand and runs inside
 * the dialog's own event loop. The result holds one side per conflict, in the order the conflicts
 * were given.
 */
#include "ui/multiuser/conflict_dialog.h"

#include "ui/shell/window_test.h"

#include <QDialog>
#include <QPushButton>
#include <QRadioButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;
using team_checkout::Side;

namespace {

class ConflictDialog : public ui::test::WindowTest {
protected:
    std::optional<std::vector<Side>> ask(const std::function<void(QDialog& dialog)>& answer) const
    {
        QTimer::singleShot(0, [&] {
            auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            answer(*dialog);
        });
        return ask_sides(nullptr, conflicts_);
    }

    // Two fields differ in the first conflict and three in the second, yet a side is chosen per
    // conflict: the test expects two pairs of radio buttons, not five.
    const std::vector<team_checkout::OpenConflict> conflicts_
        = {{"Kunde 10002", {{"Telefon", "0731 4711", "0171 123456"}, {"Ort", "Ulm", "Neu-Ulm"}}},
            {"Rechnung RE-2026-0042",
                {{"Summe", "1.284,61 EUR", "1.404,61 EUR"},
                    {"Positionen", "2. 3 Std Montage zu 80,00",
                        "2. 4 Std Montage zu 80,00\n3. 1 Stk Dübel zu 5,00"},
                    {"Einleitung", "Vielen Dank für Ihren Auftrag.",
                        "Vielen Dank für Ihren Auftrag und das freundliche Gespräch auf der Baustelle."}}}};
};

}

TEST_F(ConflictDialog, TakesOneSideForEach)
{
    const auto sides = ask([](QDialog& dialog) {
        auto* confirm = child<QPushButton>(dialog, "confirm");
        const auto here = dialog.findChildren<QRadioButton*>("side_here");
        const auto there = dialog.findChildren<QRadioButton*>("side_team");
        ASSERT_EQ(here.size(), 2);
        EXPECT_FALSE(here[0]->isChecked() || there[0]->isChecked()) << "none is chosen beforehand";
        there[0]->click();
        // One conflict is still undecided here, so confirming has to stay blocked until the second
        // choice is made.
        EXPECT_FALSE(confirm->isEnabled());
        here[1]->click();
        if (const QString folder = qEnvironmentVariable("ORVEDO_GALLERY"); !folder.isEmpty())
            dialog.grab().save(folder + "/conflicts.png");
        confirm->click();
    });
    EXPECT_EQ(sides, (std::vector{Side::team, Side::here}));
    // Putting the decision off yields an empty optional rather than a list of sides.
    EXPECT_FALSE(ask([](QDialog& dialog) { child<QPushButton>(dialog, "later")->click(); }));
}
