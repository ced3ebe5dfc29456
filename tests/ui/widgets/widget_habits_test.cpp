#include "application.h"

#include "ui/widgets/look/widget_habits.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QHelpEvent>
#include <QLabel>
#include <QSignalSpy>
#include <QTableWidget>
#include <QTextDocument>
#include <QToolTip>

using namespace orvedo::ui;

class WidgetHabits : public test::WidgetTest { };

TEST_F(WidgetHabits, AChoiceWithConsequencesIsNeverMadeInPassing)
{
    install_widget_habits();
    QComboBox status;
    status.addItems({"Entwurf", "Final", "Archiviert"});
    open_before_choosing(&status);
    const QSignalSpy chosen(&status, &QComboBox::activated);
    status.show();
    for (const auto key : {Qt::Key_Down, Qt::Key_F}) {
        QTest::keyClick(&status, key);
        EXPECT_TRUE(status.view()->isVisible());
        EXPECT_EQ(chosen.count(), 0);
        EXPECT_EQ(status.currentText(), "Entwurf");
        status.hidePopup();
    }
    status.showPopup();
    QTest::keyClick(status.view(), Qt::Key_Down);
    QTest::keyClick(status.view(), Qt::Key_Return);
    EXPECT_EQ(chosen.count(), 1);
    EXPECT_EQ(status.currentText(), "Final");
}

TEST_F(WidgetHabits, ToolTipsShowTheirTextAsItStands)
{
    install_widget_habits();
    const auto ask = [](QWidget& widget, const QPoint& place) {
        QHelpEvent event(QEvent::ToolTip, place, widget.mapToGlobal(place));
        QApplication::sendEvent(&widget, &event);
        QTextDocument shown;
        shown.setHtml(QToolTip::text());
        return shown.toPlainText();
    };
    QLabel field;
    const QString text
        = "Müller & Sohn <b>GmbH</b>\nLange Straße 12, hinter der alten Druckerei, dritter Hof links, "
          "bitte am Tor klingeln";
    field.setToolTip(text);
    field.show();
    EXPECT_EQ(ask(field, {}), text);

    QTableWidget list(1, 1);
    auto* cell = new QTableWidgetItem("BR-CO-16");
    cell->setToolTip("<img src='file:///x'>");
    list.setItem(0, 0, cell);
    list.show();
    EXPECT_EQ(ask(*list.viewport(), list.visualItemRect(cell).center()), cell->toolTip());
}
