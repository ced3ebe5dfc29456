/*
 * Runs a whole application window with its team desk against a shared database in a scratch
 * folder, and checks what the user is asked, what is refused and what reaches the database. The
 * fixture creates the database and its administrator, stores the settings, and then plays the user
 * by a timer that answers the active modal dialog and collects the message texts. Tests steer this
 * player through the shared answer fields, or stop or replace it. Its ticks need a running event
 * loop, so dialogs are answered only while a test waits or while a modal dialog blocks inside a
 * call.
 */
#include "ui/multiuser/team_desk.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "database/store.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "sales/store/document_copies.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/startup_consumer.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/multiuser/user_admin.h"
#include "ui/shell/idle_editor.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/look/qt_text.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>
#include <QTimer>
#include <future>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// A workstation of a team, whose user is there.
class TeamWindow : public ui::test::WindowTest {
protected:
    // The settings take their path from db_path_, which works because db_path_ is declared before
    // settings_ and so is initialised first, whatever the order in this list.
    explicit TeamWindow(const char* mode)
        : settings_{.enabled = true, .db_path = from_path(db_path_), .mode = mode}
    {
        // The order matters: the account goes into a database that has to exist, and the settings
        // are on disk before a test builds its window, which is given none of them.
        database::create_shared_database(db_path_);
        shared_db::UserService(db_path_).create_first_admin("petra", "Petra", PASSWORD);
        SettingsStore(get_config_path())
            .set_shared_db_settings(
                settings_.enabled, settings_.db_path, settings_.stale_minutes, settings_.mode);
        // The timer is a member and so dies with the fixture, which keeps the captured pointer
        // valid. Tests that want other answers call disconnect() on the timer: it goes on ticking,
        // but without this handler.
        QObject::connect(&answers_, &QTimer::timeout, [this] { answer(); });
        answers_.start(20);
    }

    // Takes the first button of each message, and logs in where he is asked to.
    void answer()
    {
        // Most ticks find no dialog and do nothing. A message that opens on top of another dialog
        // is the active one and gets its answer first.
        auto* dialog = QApplication::activeModalWidget();
        if (!dialog)
            return;
        // The text is recorded at each tick that finds the dialog still open. A message that has
        // no button named button_ stays open and is recorded again 20 ms later, so tests that
        // count messages must choose a button that exists.
        if (const auto* text = dialog->findChild<QLabel*>("message_text"))
            messages_ << text->text();
        // A password field marks the login, whatever button_ says. The name is typed into an
        // editable combo box, so user_ need not be in its list.
        if (auto* password = dialog->findChild<QLineEdit*>("password")) {
            dialog->findChild<QComboBox*>("username")->setEditText(user_);
            password->setText(PASSWORD);
            child<QPushButton>(*dialog, "confirm")->click();
        } else if (dialog->objectName() == "checkout_conflicts") {
            // In a conflict the value of this PC wins. AsksBeforeItReplacesWhatTheFirmHasChanged
            // relies on it: 30 from the working copy beats 14 from the team.
            child<QRadioButton>(*dialog, "side_here")->click();
            child<QPushButton>(*dialog, "confirm")->click();
        } else if (auto* button = dialog->findChild<QPushButton*>(button_)) {
            // Dialogs without such a button are left alone, so a test can keep its own form or the
            // user administration open while the timer runs.
            button->click();
        }
    }

    static bool gets_login(App& window)
    {
        // Waiting this way runs the event loop, in which the timer fills in the login. It returns
        // at once if somebody is logged in already, and gives up after 20 seconds.
        return QTest::qWaitFor(
            [&] { return window.mode_control().backends().mode()->auth.logged_in(); }, 20'000);
    }

    // The accounts in these tests are created with this one password, so a test changes the person
    // who logs in by setting user_ alone.
    static constexpr const char* PASSWORD = "geheim-genug";
    const std::filesystem::path db_path_ = data_.scratch() / "share" / "team.db";
    const SharedDbSettings settings_;
    // Both fields are read anew at each tick, so a change counts from the next dialog on.
    const char* user_ = "petra";
    const char* button_ = "message_ok";
    QStringList messages_;
    QTimer answers_;
};

class OfficeWindow : public TeamWindow {
protected:
    // Here the right to write is a lock that is taken when something is about to be saved, not a
    // working copy.
    OfficeWindow() : TeamWindow(SHARED_TEAM) { }
};

class CheckoutWindow : public TeamWindow {
protected:
    // Same mode as LaptopWindow, but nobody has a checkout when the test begins.
    CheckoutWindow() : TeamWindow(TEAM_CHECKOUT_MODE) { }
};

// Plays an editor with one document that is open and unsaved exactly while is_typed is set.
// Dropping the document clears the flag, so a test can tell afterwards whether the text survived.
class TypedDocument final : public ui::test::IdleEditor {
public:
    using IdleEditor::IdleEditor;

    bool has_active_document() const override { return is_typed; }
    bool has_unsaved_changes() const override { return is_typed; }
    void drop_document() override { is_typed = false; }

    bool is_typed = false;
};

// Saves what is typed as soon as it is asked.
class TypedSettings final : public QWidget, public UnsavedWork {
public:
    TypedSettings(AppContext& app, QWidget* parent) : QWidget(parent), app_(app) { }
    bool confirm_leaving(const QString&) override
    {
        // Each call stores another value, 15 at the first and 16 at the next, so being asked
        // really changes the database and never repeats what is there.
        app_.repositories().repo()->set_setting("due_days", std::to_string(++due_days_));
        return true;
    }

private:
    AppContext& app_;
    int due_days_ = 14;
};

// Asks something as soon as the start is over, as the editor does about an auto-save.
class AskingTab final : public QWidget, public StartupConsumer {
public:
    using QWidget::QWidget;
    void on_started() override { has_asked = true; }

    // Static because the window creates the tab and the test holds no pointer to it. It is not
    // reset, which is enough while a single test uses it.
    static inline bool has_asked = false;
};

// It has a checkout of the team's database.
class LaptopWindow : public TeamWindow {
protected:
    LaptopWindow() : TeamWindow(TEAM_CHECKOUT_MODE)
    {
        // Works with the classes below the window, as an earlier run of the program would have.
        // They end with this constructor, so a window built later has to find the checkout on
        // disk.
        RuntimeBackends backends;
        backends.load_mode(settings_);
        backends.reconnect();
        TeamSession team(backends);
        team.open();
        team.log_in("petra", PASSWORD);
        CheckoutSession checkout(backends);
        checkout.refresh();
        // An EXPECT, because the ASSERT macros return from the function and cannot be used in a
        // constructor.
        EXPECT_TRUE(checkout.run(CheckoutAction::acquire).ok);
        Json invoice = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"document_number", "RE-1"}}}};
        // After the acquire this goes into the working copy. The team's database does not have
        // RE-1 until a commit, so each of these tests starts with a change that waits.
        backends.repositories().sales_repo()->save_document_snapshot(invoice);
    }
};

}

TEST_F(LaptopWindow, OpensWhatWaitsThereWhenTheCompanyIsOutOfReach)
{
    // Moving the whole folder away plays the lost connection. The copy in the application data
    // stays where it is.
    std::filesystem::rename(db_path_.parent_path(), data_.scratch() / "unplugged");
    App window({});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(gets_login(window));
    EXPECT_TRUE(messages_.join("\n").contains("warten auf diesem PC")) << from_qt(messages_.join("\n"));
    const auto way_home = "wieder unter dem früheren Pfad erreichbar";
    EXPECT_TRUE(messages_.join("\n").contains(way_home));
    // The change that waits must be reachable and the copy writable, although the share is gone.
    EXPECT_TRUE(backends.mode()->team_checkout_summary.is_write_ready());
    EXPECT_TRUE(window.repositories().sales_repo()->document_exists("INVOICE", "RE-1"));
    window.team()->open_user_administration(&window);
    EXPECT_TRUE(messages_.last().contains("nur mit Verbindung zur Firma")) << "it would change a copy";
    // Joining another team would abandon what still waits for this one, so the refusal has to name
    // the path where the changes belong.
    window.team()->open_assistant(&window, AssistantStart::join_team);
    EXPECT_TRUE(messages_.last().contains(way_home)) << from_qt(messages_.last());
    EXPECT_TRUE(messages_.last().contains(to_qt(db_path_)));

    // Back at the office, which has a new PC by now, and where nobody answers the message for a while
    answers_.stop();
    const auto new_pc = data_.scratch() / "unplugged";
    // Without this file the team's side no longer shows that the checkout is out, so the working
    // copy has to find its way back without it.
    std::filesystem::remove(new_pc / "team.db.checkout_lock");
    // Whatever has come into being at the old path must go first, because a link cannot be created
    // over an existing name.
    std::filesystem::remove_all(db_path_.parent_path());
    // The old path leads to the database again, but its real place is another folder now.
    std::filesystem::create_directory_symlink(new_pc, db_path_.parent_path());
    const auto open_messages = [] {
        return std::ranges::count_if(QApplication::topLevelWidgets(),
            [](QWidget* widget) { return qobject_cast<QDialog*>(widget) && widget->isVisible(); });
    };
    // Fires inside the wait below. For twelve seconds nobody clicks, which gives further messages
    // the time to pile up, and exactly one may be open. Only then does the player go on; of the 20
    // seconds below about eight are left for the login.
    QTimer::singleShot(12'000, &window, [&] {
        EXPECT_EQ(open_messages(), 1);
        answers_.start();
    });
    // The login without the company counted as logged in already, so that would prove nothing
    // here. The session id serves as the sign of a login at the team's database.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !backends.mode()->auth.session_id.empty(); }, 20'000));
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
    window.mode_control().actions()->run(MultiUserAction::commit_changes);
    // Asks a new repository at the real folder, past the link and past the working copy, so RE-1
    // can only have come there by the commit.
    EXPECT_TRUE(sales::SalesRepository({.db_path = new_pc / "team.db", .shared_mode = true})
                    .document_exists("INVOICE", "RE-1"));
}

TEST_F(LaptopWindow, AsksBeforeItReplacesWhatTheFirmHasChanged)
{
    App window({});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
    // Writes by plain SQL, past the window and its locks, as a change that the open window knows
    // nothing of.
    const auto set_due_days = [](const std::filesystem::path& path, const char* days) {
        auto db = database::open_connection(path, database::Access::write);
        database::execute(db, "INSERT OR REPLACE INTO settings VALUES ('due_days', ?)", {days});
    };
    // The same setting now differs on both sides since the checkout, which is what makes the
    // commit ask instead of simply copying.
    set_due_days(db_path_, "14");
    set_due_days(backends.database().db_path, "30");
    window.mode_control().actions()->run(MultiUserAction::commit_changes);
    auto team = database::open_connection(db_path_, database::Access::read);
    EXPECT_EQ(database::query_value(team, "SELECT value FROM settings WHERE key = 'due_days'"), "30");
    // The chosen side must also settle the matter: a copy that stayed dirty would ask again at the
    // next commit.
    EXPECT_FALSE(backends.mode()->team_checkout_summary.is_dirty()) << from_qt(messages_.join("\n"));
}

// Two windows follow each other on one PC. The inner block ends the first before the share goes
// away, as closing the program at the office does.
TEST_F(LaptopWindow, TakesAnUnchangedWorkingCopyAlong)
{
    {
        App office({});
        install_team_desk(office);
        const auto& backends = office.mode_control().backends();
        ASSERT_TRUE(
            QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
        // The copy stays checked out but has nothing left to bring back, which is the case in
        // question: a clean copy could just as well be given up on closing.
        office.mode_control().actions()->run(MultiUserAction::commit_changes);
        ASSERT_FALSE(backends.mode()->team_checkout_summary.is_dirty());
        // Cleared so that the question found below can only come from closing the window.
        messages_.clear();
        EXPECT_TRUE(office.close());
        EXPECT_TRUE(messages_.join("\n").contains("mitnehmen")) << from_qt(messages_.join("\n"));
    }
    // The second window starts without the share, so being ready to write can only rest on the
    // copy that was taken along.
    std::filesystem::rename(db_path_.parent_path(), data_.scratch() / "unplugged");
    App window({});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
    const auto repository = window.repositories().sales_repo();
    auto draft = *repository->load_document("INVOICE", "RE-1");
    draft["buyer"]["name"] = "Lund";
    // Changing a document that was written back before must work too, not just reading it.
    EXPECT_NO_THROW(repository->save_document_snapshot(draft));
}

TEST_F(LaptopWindow, AsksOnceAboutADocumentThatIsGivenUp)
{
    // It never stops being unsaved, even after the user has given the document up. A second check
    // on the way out would therefore ask again and be counted.
    class UnsavedEditor final : public ui::test::IdleEditor {
    public:
        using IdleEditor::IdleEditor;
        bool has_active_document() const override { return true; }
        bool has_unsaved_changes() const override { return true; }
    };
    App window({{"Dokumenteditor", [](AppContext&, QWidget* parent) { return new UnsavedEditor(parent); }}});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
    messages_.clear();
    // The handler is replaced but the timer keeps running. The new one only picks the button for
    // the dialog at hand and leaves the rest to answer().
    answers_.disconnect();
    QObject::connect(&answers_, &QTimer::timeout, [this] {
        auto* dialog = QApplication::activeModalWidget();
        const auto* text = dialog ? dialog->findChild<QLabel*>("message_text") : nullptr;
        const bool writes_back = text && text->text().contains("Was soll mit den Änderungen geschehen?");
        // The answer is no wherever a dialog offers it, which gives the document up. OK is taken
        // for the question about the changes of the working copy, and for messages that have no
        // such button, which would otherwise stay open for good.
        button_ = writes_back || (dialog && !dialog->findChild<QPushButton*>("message_no")) ? "message_ok"
                                                                                            : "message_no";
        answer();
    });
    EXPECT_TRUE(window.close());
    // Closing also asks about RE-1, which still waits, so only the messages about unsaved work are
    // counted.
    EXPECT_EQ(messages_.filter("ungespeicherte Änderungen").size(), 1) << from_qt(messages_.join("\n"));
}

TEST_F(LaptopWindow, TakesAWorkingCopyForWhatIsTypedAlready)
{
    App window({{"Dokumenteditor", [](AppContext&, QWidget* parent) { return new TypedDocument(parent); }}});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
    auto* actions = window.mode_control().actions();
    // RE-1 is brought back before the release, so giving up the copy leaves nothing behind and the
    // window can only read.
    actions->run(MultiUserAction::commit_changes);
    actions->run(MultiUserAction::release_checkout);
    ASSERT_FALSE(window.may_write());

    // The cast to a reference throws if the window holds another editor, so the test fails here
    // and not by a stray pointer.
    auto& document = dynamic_cast<TypedDocument&>(*window.document_editor());
    document.is_typed = true;
    // Whoever is asked whether to give up the typed text says no. The checkout must come all the
    // same, and with the text intact.
    button_ = "message_no";
    actions->run(MultiUserAction::request_checkout);
    EXPECT_TRUE(window.may_write());
    EXPECT_TRUE(document.is_typed);
}

TEST_F(LaptopWindow, KeepsItsModeForWhatHasJustBeenSaved)
{
    App window(
        {{"Einstellungen", [](AppContext& app, QWidget* parent) { return new TypedSettings(app, parent); }}});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return backends.mode()->team_checkout_summary.is_write_ready(); }, 20'000));
    // The copy is clean when the assistant is called. The change arises only when TypedSettings is
    // asked to leave and stores 15, so a check made before that question would miss it.
    window.mode_control().actions()->run(MultiUserAction::commit_changes);
    ASSERT_FALSE(backends.mode()->team_checkout_summary.is_dirty());
    // Closes the assistant itself, recognised by its lack of a message text, should it open after
    // all. Otherwise its modal loop would block the test instead of letting it fail.
    QTimer assistant;
    QObject::connect(&assistant, &QTimer::timeout, [] {
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            dialog && !dialog->findChild<QLabel*>("message_text"))
            dialog->reject();
    });
    assistant.start(500);
    messages_.clear();
    window.team()->open_assistant(&window, AssistantStart::local);
    // Must stop here if nothing was said, because last() may not be called on an empty list.
    ASSERT_FALSE(messages_.isEmpty());
    EXPECT_TRUE(messages_.last().contains("warten noch Änderungen")) << from_qt(messages_.join("\n"));
}

TEST_F(OfficeWindow, AsksNothingMoreOnceTheLoginIsCancelled)
{
    answers_.disconnect();
    // Cancels the login and touches nothing else. A question from AskingTab would thus stay
    // unanswered, as it would on a real desk.
    QObject::connect(&answers_, &QTimer::timeout, [] {
        if (auto* dialog = QApplication::activeModalWidget(); dialog && dialog->objectName() == "login")
            child<QPushButton>(*dialog, "cancel")->click();
    });
    App window({{"Workflow", [](AppContext&, QWidget* parent) { return new AskingTab(parent); }}});
    install_team_desk(window);
    // The window has to be seen first: without this wait the next one would succeed before the
    // window had ever opened.
    ASSERT_TRUE(QTest::qWaitFor([&] { return window.isVisible(); }));
    ASSERT_TRUE(QTest::qWaitFor([&] { return !window.isVisible(); }, 20'000));
    EXPECT_FALSE(AskingTab::has_asked) << "its question would keep the program alive";
}

TEST_F(OfficeWindow, GivesTheRightToWriteWhereItIsNeeded)
{
    App window({});
    install_team_desk(window);
    ASSERT_TRUE(gets_login(window));
    shared_db::SharedDbLockManager colleague(db_path_);
    // The lock alone plays the colleague. The refusal has to name its holder, followed by his
    // workstation.
    ASSERT_TRUE(colleague.acquire("Jonas Berg").acquired);
    EXPECT_FALSE(window.ensure_shared_db_write_allowed("Kunde speichern", nullptr));
    EXPECT_TRUE(messages_.last().contains("Jonas Berg an ")) << from_qt(messages_.last());

    colleague.release();
    // A modal form blocks the main window, so the question for the right has to work on top of the
    // form. It is opened with show(), which returns at once and lets the test go on.
    QDialog form(&window);
    form.setModal(true);
    form.show();
    EXPECT_TRUE(window.ensure_shared_db_write_allowed("Kunde speichern", &form));
    // Both sides must agree: the lock belongs to this process, and the repository has been
    // switched from reading to writing.
    EXPECT_TRUE(shared_db::is_writer(db_path_));
    EXPECT_FALSE(window.repositories().sales_repo()->read_only());
}

TEST_F(OfficeWindow, OpensTheLoginWhereTheLastOneHasEnded)
{
    App window({});
    install_team_desk(window);
    ASSERT_TRUE(gets_login(window));
    shared_db::UserService(db_path_).set_password(1, PASSWORD); // which ends his logins
    // The attempt itself is refused even though a new login follows. The caller has to try again,
    // as the last line does.
    EXPECT_FALSE(window.ensure_shared_db_write_allowed("Kunde speichern", &window));
    EXPECT_TRUE(messages_.last().contains("Bitte melden Sie sich erneut an")) << from_qt(messages_.last());
    EXPECT_TRUE(gets_login(window));
    EXPECT_TRUE(window.ensure_shared_db_write_allowed("Kunde speichern", &window));
}

TEST_F(OfficeWindow, ShowsTheRoleThatAColleagueHasGiven)
{
    App window({});
    install_team_desk(window);
    const auto& backends = window.mode_control().backends();
    ASSERT_TRUE(gets_login(window));
    shared_db::UserService users(db_path_);
    // A second administrator, so that one remains when petra loses the role below.
    users.create_user("jonas", "Jonas", "admin", PASSWORD);
    window.team()->open_user_administration(&window);
    // The role changes in the database while the dialog is open. The window still shows the old
    // one.
    users.set_role(1, "viewer");
    std::string shown;
    // Connected only now, so shown stays empty until a change is announced after this point.
    // Closing the dialog has to bring it about.
    QObject::connect(&window.mode_control(), &ModeControl::context_changed, &window,
        [&] { shown = backends.mode()->auth.role; });
    QApplication::activeModalWidget()->close();
    EXPECT_TRUE(QTest::qWaitFor([&] { return shown == "viewer"; }));
}

TEST_F(OfficeWindow, WhoIsNoAdministratorAnyMoreGivesNoRights)
{
    RuntimeBackends backends;
    backends.load_mode(settings_);
    auto team = std::make_shared<TeamSession>(backends);
    team->open();
    ASSERT_TRUE(team->log_in("petra", PASSWORD).ok);
    shared_db::UserService users(db_path_);
    users.create_user("jonas", "Jonas", "admin", PASSWORD);
    UserAdminDialog dialog(nullptr, team); // it may stay open for days
    // The dialog lives on the stack, and Qt would otherwise delete it when it closes.
    dialog.setAttribute(Qt::WA_DeleteOnClose, false);
    // The list is sorted by name: row 0 is jonas, row 1 is petra herself.
    child<QListWidget>(dialog, "users")->setCurrentRow(1);
    // The player would take the dialog for the new password for a login and type the old one.
    answers_.stop();
    // Has to be set up before the click, which blocks in the dialog it opens. The shot fires in
    // that dialog's own event loop and fills each of its fields alike, so a repeated password
    // matches.
    QTimer::singleShot(0, &dialog, [] {
        auto* own = QApplication::activeModalWidget();
        for (auto* field : own->findChildren<QLineEdit*>())
            field->setText("noch-geheimer");
        child<QPushButton>(*own, "confirm")->click();
    });
    child<QPushButton>(dialog, "reset_password")->click();
    answers_.start();
    EXPECT_TRUE(users.authenticate("petra", "noch-geheimer"));
    EXPECT_NO_THROW(team->users_to_manage()) << "his own password does not put him out";

    // From here on the open dialog belongs to somebody who may no longer manage users. Trying to
    // give herself the role back must change nothing.
    users.set_role(1, "viewer");
    child<QPushButton>(dialog, "refresh")->click();
    child<QComboBox>(dialog, "role")->setCurrentText("admin");
    child<QPushButton>(dialog, "set_role")->click();
    EXPECT_EQ(users.get_user(1)->role, "viewer") << from_qt(messages_.join("\n"));
    // The reason is long enough, so only the role can be the cause of the refusal.
    EXPECT_FALSE(team->force_write("Jonas ist im Urlaub").ok);
    EXPECT_FALSE(shared_db::is_writer(db_path_));
}

TEST_F(OfficeWindow, AnAdministratorDecidesAboutLostInvoicesAndTheTrailNamesThem)
{
    const sales::SalesBinding team{.db_path = db_path_,
        .shared_mode = true,
        .auth = database::AuthContext{.user_id = "1", .role = "admin"}};
    sales::SalesRepository documents(team);
    sales::accept_team_database(documents);
    // Taken before the invoice exists, so copying it back later makes exactly RE-1 disappear, as
    // restoring an old backup would.
    const auto backup = data_.scratch() / "backup.db";
    std::filesystem::copy_file(db_path_, backup);
    Json invoice
        = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}}, {"doc", {{"document_number", "RE-1"}}}};
    documents.save_document_snapshot(invoice);
    std::filesystem::copy_file(backup, db_path_, std::filesystem::copy_options::overwrite_existing);

    answers_.disconnect();
    // Says no wherever it can, so the lost invoice is not put back but left out on purpose.
    QObject::connect(&answers_, &QTimer::timeout, [this] {
        const auto* dialog = QApplication::activeModalWidget();
        button_ = dialog && dialog->findChild<QPushButton*>("message_no") ? "message_no" : "message_ok";
        answer();
    });
    {
        // Created after the backup was copied back, which would have wiped the account out. A
        // viewer may not decide and is sent to an administrator.
        shared_db::UserService(db_path_).create_user("vera", "Vera", "viewer", PASSWORD);
        user_ = "vera";
        App window({});
        install_team_desk(window);
        EXPECT_TRUE(QTest::qWaitFor([&] { return messages_.join("").contains("Administrator"); }, 20'000));
        // Set back before the next window opens, whose login reads it.
        user_ = "petra";
    }
    App window({});
    install_team_desk(window);
    // Opens a new connection at each poll and looks into the file, so it sees the entry once the
    // window has committed it.
    const auto left_out = [&] {
        auto db = database::open_connection(db_path_, database::Access::read);
        return database::query_value(
            db, "SELECT entity_id FROM audit_events WHERE action = 'invoice_left_out'");
    };
    EXPECT_TRUE(QTest::qWaitFor([&] { return left_out() == "RE-1"; }, 20'000))
        << from_qt(messages_.join("\n"));
}

// Here the player agrees with OK, so the invoice is restored. In this mode that needs a working
// copy, which the window has to take first.
TEST_F(CheckoutWindow, TakesAWorkingCopyForLostInvoices)
{
    sales::SalesRepository documents({.db_path = db_path_,
        .shared_mode = true,
        .auth = database::AuthContext{.user_id = "1", .role = "admin"}});
    sales::accept_team_database(documents);
    const auto backup = data_.scratch() / "backup.db";
    std::filesystem::copy_file(db_path_, backup);
    Json invoice
        = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}}, {"doc", {{"document_number", "RE-1"}}}};
    documents.save_document_snapshot(invoice);
    std::filesystem::copy_file(backup, db_path_, std::filesystem::copy_options::overwrite_existing);

    App window({});
    install_team_desk(window);
    ASSERT_TRUE(
        QTest::qWaitFor([&] { return messages_.join("").contains("wieder in der Datenbank"); }, 20'000))
        << from_qt(messages_.join("\n"));
    auto* actions = window.mode_control().actions();
    // This repository reads the team's database, where RE-1 is still missing: so far it is back in
    // the working copy alone. It may count as found only after the commit.
    EXPECT_EQ(sales::find_lost_invoices(documents).size(), 1u) << "the working copy may be given up";
    actions->run(MultiUserAction::commit_changes);
    EXPECT_TRUE(documents.document_exists("INVOICE", "RE-1"));
    EXPECT_TRUE(sales::find_lost_invoices(documents).empty());
}

TEST_F(OfficeWindow, DoesNotWaitForAShareThatGivesNoAnswer)
{
    App window({});
    install_team_desk(window);
    auto& backends = window.mode_control().backends();
    ASSERT_TRUE(gets_login(window));
    const auto ask = [&] { database::open_connection(db_path_, database::Access::read); };
    EXPECT_NO_THROW(ask());
    // Set by hand while the file is perfectly reachable, so the exception can only come from this
    // flag and not from the disk.
    backends.change([](RuntimeMode& mode) { mode.shared_db_answers = false; });
    EXPECT_THROW(ask(), SQLite::Exception);
    // The flag protects the thread of the window from waiting. std::launch::async forces another
    // thread, and get() would pass on its exception.
    EXPECT_NO_THROW(std::async(std::launch::async, ask).get()) << "a worker keeps nobody";
}

TEST_F(OfficeWindow, LosesNothingThatWasChosenForAnAccount)
{
    shared_db::UserService users(db_path_);
    const auto id = users.create_user("jonas", "Jonas", "editor", PASSWORD);
    RuntimeBackends backends;
    backends.load_mode(settings_);
    backends.reconnect();
    auto team = std::make_shared<TeamSession>(backends);
    team->open();
    ASSERT_TRUE(team->log_in("petra", PASSWORD).ok);
    UserAdminDialog dialog(nullptr, team);
    dialog.setAttribute(Qt::WA_DeleteOnClose, false);
    auto* list = child<QListWidget>(dialog, "users"); // jonas, petra
    list->setCurrentRow(0);
    // Two choices that are not saved yet. They must survive the refresh, which reloads the
    // accounts, and it may not ask about them.
    child<QCheckBox>(dialog, "active")->setChecked(false);
    child<QComboBox>(dialog, "role")->setCurrentText("viewer");
    child<QPushButton>(dialog, "refresh")->click();
    EXPECT_TRUE(messages_.isEmpty());

    button_ = "message_cancel";
    // Cancelling must undo the move as well: the list returns to row 0, or the choices would seem
    // to belong to petra.
    list->setCurrentRow(1);
    EXPECT_EQ(messages_.size(), 1);
    EXPECT_EQ(list->currentRow(), 0);
    button_ = "message_ok";
    // The second question is answered with OK, which saves both choices. That they arrive shows
    // that neither the refresh nor the cancelled move has dropped them.
    child<QPushButton>(dialog, "close")->click();
    EXPECT_EQ(messages_.size(), 2);
    EXPECT_EQ(users.get_user(id)->role, "viewer");
    EXPECT_FALSE(users.get_user(id)->is_active);
}
