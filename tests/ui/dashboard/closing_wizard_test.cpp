#include "ui/dashboard/closing_wizard.h"

#include "ui/contracts/export_access.h"
#include "ui/shell/fake_app.h"
#include "ui/widgets/application.h"

#include <QLabel>
#include <QPushButton>
#include <QTimer>

namespace orvedo::ui {

namespace {

struct Exports final : QWidget, ExportAccess {
    void export_contacts(ContactExport) override { }
    void open_document_package() override { }
    ExportEnd make_adviser_package(const Period&, QWidget*) override
    {
        ++packages;
        return ExportEnd::written;
    }
    int packages = 0;
};

}

using ClosingWizard = test::WidgetTest;

TEST_F(ClosingWizard, LeadsToTheExportsAndMakesThePackageForWhoeverMayWrite)
{
    for (const auto& [may_write, packages, status] :
        {std::tuple(true, 1, "Abschluss über Export-Tab gestartet"),
            {false, 0, "Reader-Modus: Preview-only. Wechsel in Export-Tab."}}) {
        Exports exports;
        test::FakeApp app(data_.scratch() / "documents.db");
        app.tabs = {{"Export", &exports}};
        app.writable = may_write;
        QTimer::singleShot(0, [&, status = status] {
            auto* wizard = QApplication::activeModalWidget();
            ASSERT_TRUE(wizard);
            test::child<QPushButton>(*wizard, "run")->click();
            EXPECT_EQ(test::child<QLabel>(*wizard, "status")->text(), status);
            EXPECT_TRUE(wizard->isVisible()) << "until the user closes it";
            wizard->close();
        });
        open_closing_wizard(app, ClosingTarget::tax, nullptr);
        EXPECT_EQ(app.shown_tab, "Export");
        EXPECT_EQ(app.notices, QStringList{"Export geöffnet"});
        EXPECT_EQ(exports.packages, packages);
    }
}

}
