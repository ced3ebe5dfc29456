#include "ui/multiuser/setup_assistant.h"

#include "ui/widgets/application.h"
#include "ui/widgets/look/qt_text.h"

#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

using TeamJoin = ui::test::WidgetTest;

TEST_F(TeamJoin, CreatesNoDatabaseWhereTheChosenOneHasGone)
{
    const auto path = data_.scratch() / "team.db";
    QString hint;
    QTimer::singleShot(0, [&] {
        auto& dialog = *QApplication::activeModalWidget();
        child<QLineEdit>(dialog, "path")->setText(to_qt(path)); // chosen a moment ago
        auto* connect = child<QPushButton>(dialog, "connect");
        connect->setEnabled(true);
        connect->click();
        hint = child<QLabel>(dialog, "hint")->text();
        child<QPushButton>(dialog, "cancel")->click();
    });
    bool joined = false;
    open_team_join(nullptr, [&] { joined = true; });
    EXPECT_EQ(hint, "Die ausgewählte Datei existiert nicht.");
    EXPECT_FALSE(joined);
    EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(TeamJoin, TheNewDatabaseLiesInTheFolderThatIsNamed)
{
    const auto folder = data_.scratch() / "Firma";
    orvedo::test::write_text(folder / "Angebot.docx", "von gestern");
    QTimer::singleShot(0, [&] {
        auto& dialog = *QApplication::activeModalWidget();
        auto* next = child<QPushButton>(dialog, "next");
        child<QRadioButton>(dialog, "create")->click();
        next->click();
        child<QLineEdit>(dialog, "path")->setText(to_qt(folder));
        next->click();
        next->click();
    });
    open_team_creation(nullptr, [] {});
    EXPECT_TRUE(std::filesystem::exists(folder / "Orvedo_Shared_DB.db"));
    EXPECT_TRUE(std::filesystem::exists(folder / "Angebot.docx"));
}
