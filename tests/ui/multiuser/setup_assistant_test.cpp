/*
 * Clicks through the dialogs for joining and creating a team database and checks what is left on
 * disk. Each dialog blocks until it closes, so the clicks are queued on a timer before it opens.
 * The callback passed to the opening function sets a flag where a test needs to know whether the
 * change went through.
 */
#include "ui/multiuser/setup_assistant.h"

#include "sales/files/artifact_store.h"
#include "sales/store/sales_repository.h"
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
        // A click on a disabled button does nothing, so it is enabled by hand to reach the check
        // made when connecting.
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
        // A folder is entered, not a file, and the database is created inside it under a fixed
        // name. The document already there must survive.
        child<QLineEdit>(dialog, "path")->setText(to_qt(folder));
        next->click();
        next->click();
    });
    open_team_creation(nullptr, [] {});
    EXPECT_TRUE(std::filesystem::exists(folder / "Orvedo_Shared_DB.db"));
    EXPECT_TRUE(std::filesystem::exists(folder / "Angebot.docx"));
}

TEST_F(TeamJoin, EnterKeepsTheLocalDatabaseWhenFilesWereNotCopied)
{
    const auto share = data_.scratch() / "Firma";
    orvedo::test::write_text(data_.scratch() / "RE-1.pdf", "%PDF");
    const sales::SalesRepository local;
    ASSERT_TRUE(sales::register_artifact("v", sales::KIND_PDF, "INVOICE", data_.scratch() / "RE-1.pdf").ok);
    // A plain file occupies the name the artifacts folder needs, so copying the one registered PDF
    // fails and the question counts 1 file.
    orvedo::test::write_text(share / "artifacts", "no folder");

    QString question;
    QTimer answer;
    // The question opens inside the click on "next", which returns only once it is answered. A
    // repeating timer therefore polls until a dialog with a cancel button of that name is on top,
    // and stops before answering.
    QObject::connect(&answer, &QTimer::timeout, &answer, [&] {
        auto* dialog = QApplication::activeModalWidget();
        if (!dialog || !dialog->findChild<QPushButton*>("message_cancel"))
            return;
        answer.stop();
        for (const auto* label : dialog->findChildren<QLabel*>())
            question += label->text();
        // Return triggers the default button, which has to be the one that declines: the callback
        // is not called and no team database remains.
        QTest::keyClick(dialog, Qt::Key_Return);
    });
    QTimer::singleShot(0, [&] {
        auto& dialog = *QApplication::activeModalWidget();
        auto* next = child<QPushButton>(dialog, "next");
        // The creation option is not clicked here, so the preset choice applies, the one that
        // copies the registered files.
        next->click();
        child<QLineEdit>(dialog, "path")->setText(to_qt(share / "team.db"));
        answer.start(10);
        next->click();
        child<QPushButton>(dialog, "cancel")->click();
    });
    bool moved = false;
    open_team_creation(nullptr, [&] { moved = true; });
    EXPECT_TRUE(question.contains("1 Dateien konnten nicht kopiert werden. Der Ordner ist keiner."))
        << question.toStdString();
    EXPECT_FALSE(moved);
    EXPECT_FALSE(std::filesystem::exists(share / "team.db"));
}
