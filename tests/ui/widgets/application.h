#pragma once

#include "support/app_data.h"
#include "ui/widgets/look/theme_style.h"

#include <QApplication>
#include <QTest>
#include <gtest/gtest.h>

namespace orvedo::ui::test {

// One QApplication for the process; each test gets an application-data folder of its own.
class WidgetTest : public ::testing::Test {
protected:
    WidgetTest()
    {
        static int argc = 1;
        static char name[] = "test";
        static char* argv[] = {name, nullptr};
        static QApplication* application = new QApplication(argc, argv);
        (void)application;
        apply_theme("default");
    }
    void TearDown() override { EXPECT_EQ(awaited_, 0) << "dialogs that never came"; }

    int awaited_ = 0; // dialogs that a test still has answers for
    orvedo::test::TemporaryAppData data_;
};

template <class Widget = QWidget>
Widget* child(const QWidget& parent, const char* name)
{
    auto* found = parent.findChild<Widget*>(QLatin1String(name));
    EXPECT_TRUE(found) << name;
    return found;
}

}
