/*
 * Leaves a dashboard open while the local day changes and checks that it reads its figures again
 * then, and not before. The day is moved by switching the time zone of the process, so the fixture
 * sets the zone back at the end.
 */
#include "ui/dashboard/dashboard_tab.h"

#include "parties/customers.h"
#include "ui/shell/fake_app.h"
#include "ui/widgets/application.h"

#include <QLabel>
#include <cstdlib>
#include <ctime>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

class DashboardTabTest : public ui::test::WidgetTest {
protected:
    ~DashboardTabTest() override { set_zone(""); }

    static void set_zone(const char* zone)
    {
        ::setenv("TZ", zone, 1);
        ::tzset();
    }

    ui::test::FakeApp app_{data_.scratch() / "orvedo.db"};
};

TEST_F(DashboardTabTest, LeftOpenItFollowsTheDay)
{
    // In this notation the sign is reversed: EAST-14 is 14 hours ahead of UTC and WEST+12 is 12
    // hours behind. They lie 26 hours apart, so the date differs at whatever time the test runs.
    set_zone("EAST-14");
    DashboardTab tab(app_);
    tab.show();
    const auto* customers = child<QLabel>(tab, "customers");
    ASSERT_TRUE(QTest::qWaitFor([&] { return customers->text() == "0"; }));

    parties::Customers(*app_.store).upsert_customer({.customer_number = "K1", .name = "Löb"});
    auto* minutes = tab.findChild<QTimer*>("minutes");
    // A tick each millisecond instead of the usual interval, so that 300 ms hold many checks of
    // the day.
    minutes->start(1);
    QTest::qWait(300);
    EXPECT_EQ(customers->text(), "0") << "nothing is read as long as the day lasts";
    set_zone("WEST+12"); // more than a day away
    EXPECT_TRUE(QTest::qWaitFor([&] { return customers->text() == "1"; }));
}
