#include "ui/multiuser/team_desk.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/look/qt_text.h"

#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// The window of a laptop that has a checkout of the team's database.
class LaptopWindow : public ui::test::WindowTest {
protected:
    LaptopWindow()
    {
        database::create_shared_database(db_path_);
        shared_db::UserService(db_path_).create_first_admin("petra", "Petra", PASSWORD);
        SettingsStore(get_config_path())
            .set_shared_db_settings(
                settings_.enabled, settings_.db_path, settings_.stale_minutes, settings_.mode);
        RuntimeBackends backends;
        backends.load_mode(settings_);
        backends.reconnect();
        TeamSession team(backends);
        team.open();
        team.log_in("petra", PASSWORD);
        CheckoutSession checkout(backends);
        checkout.refresh();
        EXPECT_TRUE(checkout.run(CheckoutAction::acquire).ok);
        Json invoice = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"document_number", "RE-1"}}}};
        backends.repositories().sales_repo()->save_document_snapshot(invoice);

        QObject::connect(&answers_, &QTimer::timeout, [this] { answer(); });
        answers_.start(20);
    }

    // Takes the first button of each message, and logs in where he is asked to.
    void answer()
    {
        auto* dialog = QApplication::activeModalWidget();
        if (!dialog)
            return;
        if (const auto* text = dialog->findChild<QLabel*>("message_text"))
            messages_ << text->text();
        if (auto* password = dialog->findChild<QLineEdit*>("password")) {
            dialog->findChild<QComboBox*>("username")->setEditText("petra");
            password->setText(PASSWORD);
            child<QPushButton>(*dialog, "confirm")->click();
        } else if (dialog->objectName() == "checkout_conflicts") {
            child<QRadioButton>(*dialog, "side_here")->click();
            child<QPushButton>(*dialog, "confirm")->click();
        } else if (auto* ok = dialog->findChild<QPushButton*>("message_ok")) {
            ok->click();
        }
    }

    static constexpr const char* PASSWORD = "geheim-genug";
    const std::filesystem::path db_path_ = data_.scratch() / "share" / "team.db";
    const SharedDbSettings settings_{
        .enabled = true, .db_path = from_path(db_path_), .mode = TEAM_CHECKOUT_MODE};
    QStringList messages_;
    QTimer answers_;
};

}

TEST_F(LaptopWindow, OpensWhatWaitsThereWhenTheCompanyIsOutOfReach)
{
    std::filesystem::rename(db_path_.parent_path(), data_.scratch() / "unplugged");
    App window({});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(QTest::qWaitFor([&] { return backends.mode()->auth.logged_in(); }, 20'000));
    EXPECT_TRUE(messages_.join("\n").contains("warten auf diesem PC")) << from_qt(messages_.join("\n"));
    EXPECT_TRUE(backends.mode()->team_checkout_summary.is_write_ready());
    EXPECT_TRUE(window.repositories().sales_repo()->document_exists("INVOICE", "RE-1"));

    // Back at the office, where nobody answers the message for a while
    answers_.stop();
    std::filesystem::remove_all(db_path_.parent_path());
    std::filesystem::rename(data_.scratch() / "unplugged", db_path_.parent_path());
    const auto open_messages = [] {
        return std::ranges::count_if(QApplication::topLevelWidgets(),
            [](QWidget* widget) { return qobject_cast<QDialog*>(widget) && widget->isVisible(); });
    };
    QTimer::singleShot(12'000, &window, [&] {
        EXPECT_EQ(open_messages(), 1);
        answers_.start();
    });
    ASSERT_TRUE(QTest::qWaitFor([&] { return !backends.mode()->auth.session_id.empty(); }, 20'000));
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
    EXPECT_TRUE(window.repositories().sales_repo()->document_exists("INVOICE", "RE-1"));
}

TEST_F(LaptopWindow, AsksBeforeItReplacesWhatTheFirmHasChanged)
{
    App window({});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
    const auto set_due_days = [](const std::filesystem::path& path, const char* days) {
        auto db = database::open_connection(path, database::Access::write);
        database::execute(db, "INSERT OR REPLACE INTO settings VALUES ('due_days', ?)", {days});
    };
    set_due_days(db_path_, "14");
    set_due_days(backends.database().db_path, "30");
    window.mode_control().actions()->run(MultiUserAction::commit_changes);
    auto team = database::open_connection(db_path_, database::Access::read);
    EXPECT_EQ(database::query_value(team, "SELECT value FROM settings WHERE key = 'due_days'"), "30");
    EXPECT_FALSE(backends.mode()->team_checkout_summary.is_dirty()) << from_qt(messages_.join("\n"));
}
