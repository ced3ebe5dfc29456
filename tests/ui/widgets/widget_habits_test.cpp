#include "application.h"

#include "ui/widgets/look/widget_habits.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QSignalSpy>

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
