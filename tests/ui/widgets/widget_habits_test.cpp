#include "application.h"

#include "ui/widgets/look/widget_habits.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QHelpEvent>
#include <QLabel>
#include <QSignalSpy>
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
    QLabel field;
    const QString text
        = "Müller & Sohn <b>GmbH</b>\nLange Straße 12, hinter der alten Druckerei, dritter Hof links, "
          "bitte am Tor klingeln";
    field.setToolTip(text);
    field.show();
    QHelpEvent event(QEvent::ToolTip, {}, field.mapToGlobal(QPoint()));
    QApplication::sendEvent(&field, &event);
    QTextDocument shown;
    shown.setHtml(QToolTip::text());
    EXPECT_EQ(shown.toPlainText(), text);
}
