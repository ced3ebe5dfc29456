/*
 * Checks how findings about a document are shown: the mark on a field, the short form of a place,
 * the rows of the list and the dialog with its actions. The dialog tests queue a key with a zero
 * timer before the blocking call, so that it arrives when the dialog is the active modal widget.
 * The last one also reads the log that is written while an environment variable is set.
 */
#include "application.h"

#include "foundation/paths.h"
#include "platform/identity.h"
#include "ui/widgets/dialogs/findings_dialog.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/findings_list.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/marked_field.h"

#include <QLineEdit>
#include <QPushButton>
#include <QTimer>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

class FindingWidgets : public ui::test::WidgetTest { };

}

TEST_F(FindingWidgets, AMarkFramesAWrongFieldAndSaysWhy)
{
    QLineEdit field;
    FieldMark mark(&field);
    mark.set(Mark::wrong, "Telefonnummer fehlt");
    EXPECT_TRUE(is_invalid(&field));
    EXPECT_EQ(field.accessibleDescription(), "Telefonnummer fehlt");
    // Going back to ok has to take away both the frame and the tooltip.
    mark.set(Mark::ok);
    EXPECT_FALSE(is_invalid(&field));
    EXPECT_EQ(mark.toolTip(), "");
}

TEST_F(FindingWidgets, PlacesInXmlAreShownAsElementNames)
{
    // Namespace tests and the index [1] are dropped, another index such as [3] stays, and what is
    // no path is left alone. A longer path keeps its last two steps behind an ellipsis, so
    // InvoiceLine[2] goes with the front part.
    const std::pair<const char*, const char*> cases[] = {
        {"lines[0].Itemname", "lines[0].Itemname"},
        {"/*:Invoice[namespace-uri()='urn:a/b'][1]/*:InvoiceLine[namespace-uri()='urn:a/b'][3]",
            "/Invoice/InvoiceLine[3]"},
        {"/ubl:Invoice[1]/cac:InvoiceLine[2]/cac:Price[1]/cbc:PriceAmount[1]", "…/Price/PriceAmount"},
    };
    for (const auto& [place, shown] : cases)
        EXPECT_EQ(short_place(place), shown);
}

TEST_F(FindingWidgets, RowsGrowWithTheirTexts)
{
    FindingsList list;
    list.resize(640, 300);
    list.show();
    list.show_findings({{.rule = "BR-02", .message = "Kurz"},
        {.rule = "BR-CO-15",
            .message = std::string(8, 'x') + std::string(40, ' ')
                + "Der Rechnungsbetrag muss der Summe aus "
                  "Nettobetrag und Umsatzsteuer entsprechen, wie sie in den Summen des Dokuments stehen."}});
    EXPECT_GT(list.rowHeight(1), list.rowHeight(0));
}

TEST_F(FindingWidgets, ReturnChoosesTheFirstActionAndEscapeTheLast)
{
    const FindingsReport report{.title = "ZUGFeRD",
        .verdict = "STATUS: UNGÜLTIG",
        .groups = {{.heading = "FEHLER", .lines = {"Betrag fehlt"}, .left_out = 2}}};
    for (const auto& [key, action] :
        {std::pair(Qt::Key_Return, "open"), std::pair(Qt::Key_Escape, "close")}) {
        QTimer::singleShot(0, qApp, [key = key] { QTest::keyClick(QApplication::activeModalWidget(), key); });
        EXPECT_EQ(
            show_findings_dialog(nullptr, report, {{"open", "Öffnen"}, {"close", "Schließen"}}), action);
    }
}

TEST_F(FindingWidgets, NoDialogWaitsOverAMinimisedWindow)
{
    const orvedo::test::TemporaryAppData data;
    QWidget window;
    window.showMinimized();
    // Set for the two dialogs and unset before the log is checked, so that it does not reach other
    // tests.
    platform::set_environment("ORVEDO_DIAG_FULLSCREEN", "1");
    const auto press = [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Return); };
    QTimer::singleShot(0, qApp, press);
    // The window has to be brought back, as the dialog would otherwise wait out of sight. The log
    // gets iconic and the action open from this call, and the result true from the question after
    // it.
    show_findings_dialog(&window, {.title = "ZUGFeRD"}, {{"open", "Öffnen"}});
    EXPECT_FALSE(window.isMinimized());
    QTimer::singleShot(0, qApp, press);
    notify_confirm("ZUGFeRD", "Öffnen?", &window);
    platform::unset_environment("ORVEDO_DIAG_FULLSCREEN");
    EXPECT_THAT(orvedo::test::read_text(get_logs_root() / "fullscreen_diag.log"),
        testing::AllOf(testing::HasSubstr("\"before\": \"iconic\""), testing::HasSubstr("\"action\": \"open\""),
            testing::ContainsRegex("\"dialog_id\": [0-9]"), testing::HasSubstr("\"result\": true")));
}
