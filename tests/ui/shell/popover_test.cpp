/*
 * Opens a popup menu below a plain widget and checks how it is painted and sized: it must fill its
 * own ground with the card colour of the theme, and a heading must get the height its text needs,
 * also when that text changes between two openings.
 */
#include "ui/widgets/application.h"

#include "ui/shell/popover.h"
#include "ui/widgets/look/qt_text.h"

#include <QLabel>
#include <QPushButton>

using namespace orvedo::ui;

class PopoverTest : public test::WidgetTest { };

TEST_F(PopoverTest, HasAGroundOfItsOwn)
{
    QWidget chip;
    Popover menu("menu", &chip);
    menu.add_action("log_out", "Abmelden", [] {});
    menu.open_below(&chip);
    const auto picture = menu.grab().toImage();
    // Four pixels from the left at half height, so the sample meets the menu's ground and not its
    // button.
    const auto beside_the_button = picture.pixelColor(4, picture.height() / 2);
    EXPECT_EQ(beside_the_button, QColor(to_qt(applied_theme().color("card"))));
}

TEST_F(PopoverTest, GrowsWithItsHeading)
{
    QWidget chip;
    Popover menu("menu", &chip);
    menu.add_action("log_out", "Abmelden", [] {});
    auto* heading = menu.add_heading("Kurz");
    heading->setFixedWidth(100);
    for (const char* text : {"Kurz", "Ein langer Satz, der sich auf viele schmale Zeilen verteilt"}) {
        menu.hide();
        heading->setText(text);
        menu.open_below(&chip);
        QApplication::processEvents();
        EXPECT_GE(heading->height(), heading->heightForWidth(100)) << text;
    }
}
