/*
 * Runs the modal wizard once for each case against a fake app and checks its status line, the tab
 * it leads to and the notices. The clicks are queued before open_closing_wizard is called, as that
 * returns only after the wizard has been closed.
 */
#include "ui/dashboard/closing_wizard.h"

#include "ui/contracts/export_access.h"
#include "ui/shell/fake_app.h"
#include "ui/widgets/application.h"

#include <QLabel>
#include <QPushButton>
#include <QTimer>

namespace orvedo::ui {

namespace {

// Takes the place of the export tab: a widget that can be shown as a tab and whose package ends as
// the case wants it, by a result or an exception.
struct Exports final : QWidget, ExportAccess {
    void export_contacts(ContactExport) override { }
    void open_document_package() override { }
    ExportEnd make_adviser_package(const Period&, QWidget*) override { return make(); }
    std::function<ExportEnd()> make;
};

}

using ClosingWizard = test::WidgetTest;

TEST_F(ClosingWizard, LeadsToTheExportsAndMakesThePackageForWhoeverMayWrite)
{
    const auto written = [] { return ExportEnd::written; };
    // Needs its return type written out: a body that only throws would give void, which does not
    // fit the function in the table.
    const auto fails = []() -> ExportEnd { throw std::runtime_error("no settings"); };
    const struct {
        std::function<ExportEnd()> make;
        bool may_write;
        const char* status;
        QStringList notices;
    } cases[] = {{written, true, "Abschluss über Export-Tab gestartet", {"Export geöffnet"}},
        {fails, false, "Reader-Modus: Preview-only. Wechsel in Export-Tab.", {"Export geöffnet"}},
        {fails, true, "Ausführung fehlgeschlagen - Preview bleibt verfügbar",
            {"Export geöffnet", "Ausführung fehlgeschlagen"}}};
    for (const auto& each : cases) {
        // Declared before the app, which holds a pointer to it, and so destroyed after it.
        Exports exports;
        exports.make = each.make;
        test::FakeApp app(data_.scratch() / "documents.db");
        app.tabs = {{"Export", &exports}};
        app.writable = each.may_write;
        QTimer::singleShot(0, [&] {
            auto* wizard = QApplication::activeModalWidget();
            ASSERT_TRUE(wizard);
            test::child<QPushButton>(*wizard, "run")->click();
            EXPECT_EQ(test::child<QLabel>(*wizard, "status")->text(), each.status);
            EXPECT_TRUE(wizard->isVisible()) << "until the user closes it";
            wizard->close();
        });
        open_closing_wizard(app, ClosingTarget::tax, nullptr);
        EXPECT_EQ(app.shown_tab, "Export");
        EXPECT_EQ(app.notices, each.notices);
    }
}

}
