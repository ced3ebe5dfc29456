/*
 * Runs the real main window with fake tabs and checks what only the whole shows: start, change of
 * tabs, questions before work is lost, binding of local and shared databases, and the end. The
 * factories are set before open(), which builds the window from them. Modal dialogs block their
 * caller, so each answer is queued or polled by a timer before the step that raises the dialog.
 * Fakes record calls in public members, and what comes from workers or timers is awaited with
 * qWaitFor.
 */
#include "ui/shell/idle_editor.h"
#include "ui/widgets/application.h"

#include "database/backups.h"
#include "database/schema_gate.h"
#include "database/store.h"
#include "database/upkeep/admin.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "ui/contracts/einvoice_access.h"
#include "ui/contracts/mode/shared_services.h"
#include "ui/contracts/startup_consumer.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/shell/application.h"
#include "ui/shell/keys.h"
#include "ui/shell/main_window.h"
#include "ui/shell/mode_control.h"
#include "ui/shell/start/error_capture.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/qt_text.h"

#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTabBar>
#include <QTimer>
#include <QVBoxLayout>
#include <cstdlib>
#include <ctime>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

// An editor whose state is set by the test and which counts what the window asks of it.
// new_document() keeps the type just as it arrives, so a test can see how the window spells it.
class FakeEditor final : public ui::test::IdleEditor {
public:
    using IdleEditor::IdleEditor;

    bool has_active_document() const override { return is_open; }
    bool has_unsaved_changes() const override { return unsaved; }
    void new_document(const QString& doc_type) override
    {
        is_open = true;
        shown.current_doc_type = doc_type.toStdString();
    }
    bool open_snapshot(const Json&) override { return true; }
    void generate_pdf() override { ++pdfs; }
    void close_document() override { is_open = false; }
    // Unlike close_document() this also clears unsaved, so no question about lost work follows.
    void drop_document() override { is_open = unsaved = false; }
    void reload_default_texts() override { ++text_loads; }
    std::string keep_for_next_start() override
    {
        is_kept = true;
        return {};
    }

    bool is_open = false;
    bool unsaved = false;
    bool is_kept = false;
    int pdfs = 0;
    int text_loads = 0;
};

// Takes part in all the contracts through which the window reaches a tab and notes each call, so
// that a test can tell whether and how often it was informed.
class FakeWorkflow final : public QWidget,
                           public NavigationTarget,
                           public ActivationConsumer,
                           public RuntimeRepoConsumer,
                           public StartupConsumer {
public:
    using QWidget::QWidget;

    void on_tab_activated() override { ++activations; }
    void apply_navigation_payload(const NavigationPayload& applied) override { payload = applied; }
    void on_runtime_repo_rebind() override { ++rebinds; }
    void on_started() override { has_started = true; }

    NavigationPayload payload;
    int activations = 0;
    int rebinds = 0;
    bool has_started = false;
};

// Puts something in order when it goes.
class TidyTab final : public QWidget {
public:
    TidyTab(AppContext& app, QWidget* parent) : QWidget(parent), app_(app)
    {
        app_.navigation().add_listener(this, [] {});
    }
    ~TidyTab() override
    {
        // The destructor still needs navigation and repositories, so the window has to destroy its
        // tabs before either of them.
        app_.navigation().remove_listener(this);
        found_services = app_.repositories().repo() != nullptr;
    }

    // Static, because the tab itself is gone by the time the test looks.
    static inline bool found_services = false;

private:
    AppContext& app_;
};

class FakeEInvoices final : public QWidget, public EInvoiceAccess {
public:
    using QWidget::QWidget;

    void open_view(EInvoiceView opened) override { view = opened; }
    std::string subtab() const override { return std::string(einvoice_view_name(view)); }
    void validate_file(const std::filesystem::path&, bool) override { }
    void show_findings(const einvoice::ZugferdFindings&) override { }
    bool open_received(const std::string&) override { return false; }
    void open_bundle_window() override { }
    void open_pack_window() override { }

    EInvoiceView view = EInvoiceView::zugferd;
};

class MainWindow : public ui::test::WindowTest {
protected:
    void open()
    {
        // Changes to factories_ after this point have no effect on the window that was built.
        window_ = std::make_unique<App>(factories_);
        // Being visible is accepted too, for platforms that do not report a window as exposed.
        ASSERT_TRUE(QTest::qWaitForWindowExposed(window_.get())
            || QTest::qWaitFor([&] { return window_->isVisible(); }));
    }

    template <class Tab>
    static TabFactory make()
    {
        return [](AppContext&, QWidget* parent) { return new Tab(parent); };
    }

    // The cast to a reference throws if the window holds another editor, instead of going on with
    // a null pointer.
    FakeEditor& editor() { return dynamic_cast<FakeEditor&>(*window_->document_editor()); }
    QString current_tab()
    {
        const auto* bar = child<QTabBar>(*window_, "main_tabs");
        return bar->tabText(bar->currentIndex());
    }
    QString shown_status()
    {
        return child<QLabel>(*window_, "toolbar_doc_status_label")->text()
            + child<QLabel>(*window_, "toolbar_doc_state_label")->text();
    }
    // Presses a button in the next modal dialog. It has to be called before the step that opens
    // the dialog, since that step does not return until it is answered; the click then runs in the
    // dialog's event loop. It serves one dialog, so each further question needs its own call.
    void answer(const char* button)
    {
        QTimer::singleShot(0, window_.get(), [button] {
            auto* dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            child<QPushButton>(*dialog, button)->click();
        });
    }

    TabFactories factories_{{"Dokumenteditor", make<FakeEditor>()}, {"Workflow", make<FakeWorkflow>()}};
    std::unique_ptr<App> window_;
};

}

// The fixture names two factories and the bar still has ten tabs: a tab without a factory keeps
// its place.
TEST_F(MainWindow, StartsWithTenTabsOnTheLocalDatabase)
{
    open();
    EXPECT_EQ(child<QTabBar>(*window_, "main_tabs")->count(), 10);
    EXPECT_EQ(current_tab(), "Dashboard");
    EXPECT_TRUE(window_->repositories().repo());
    EXPECT_TRUE(window_->ensure_startup_warmup());
    EXPECT_TRUE(window_->ensure_shared_db_write_allowed("Speichern", nullptr));
    EXPECT_EQ(child<QPushButton>(*window_, "shared_db_status_label")->text(), "Lokal");
}

TEST_F(MainWindow, WritesAgainAsSoonAsTheDatabaseCanBeWritten)
{
    open();
    window_->mode_control().backends().change(
        [](RuntimeMode& mode) { mode.local_db_read_only = "Kein Platz"; }); // at the start
    // may_write() goes by the noted reason alone. The other call is made when something is really
    // to be written and finds that the database can be written after all.
    EXPECT_FALSE(window_->may_write());
    EXPECT_TRUE(window_->ensure_shared_db_write_allowed("Speichern", nullptr));
}

TEST_F(MainWindow, LeftOpenOverMidnightTheTabOnDisplayIsReadAnew)
{
    const auto set_zone = [](const char* zone) {
        ::setenv("TZ", zone, 1);
        ::tzset();
    };
    // POSIX zones count westwards, so EAST-14 is 14 hours ahead of UTC and WEST+12 is 12 hours
    // behind. The 26 hours between them change the date at any time of day: noon UTC on the 2nd is
    // 02:00 on the 3rd in one and 00:00 on the 2nd in the other.
    set_zone("EAST-14");
    open();
    window_->select_tab("Workflow");
    const auto& tab = dynamic_cast<FakeWorkflow&>(*window_->tab_widget("Workflow"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return tab.activations == 1; }));
    // The window's own minute timer is made to fire every millisecond. In the next 50 ms it may
    // tick many times, but on the same day the tab must not be read again.
    window_->findChild<QTimer*>("minutes")->start(1);
    QTest::qWait(50);
    EXPECT_EQ(tab.activations, 1) << "the day lasts";
    set_zone("WEST+12"); // more than a day away
    EXPECT_TRUE(QTest::qWaitFor([&] { return tab.activations == 2; }));
    set_zone("");
}

TEST_F(MainWindow, SurvivesATabThatCannotBeBuilt)
{
    const TabFactory failing = [](AppContext&, QWidget*) -> QWidget* { throw std::runtime_error("kaputt"); };
    factories_["Finanzen"] = failing;
    open();
    EXPECT_FALSE(window_->tab_widget("Finanzen"));
    // The broken tab has no widget but can still be selected, and the label is found with its
    // symbol in front.
    EXPECT_TRUE(window_->select_tab("💶 Finanzen"));
    window_.reset();

    // This tab is not optional, so the exception leaves the constructor of the window.
    factories_["Workflow"] = failing;
    EXPECT_THROW(App{factories_}, std::runtime_error) << "the program is of no use without it";
    EXPECT_FALSE(qApp->styleSheet().isEmpty()) << "the message about it looks like all others";
}

TEST_F(MainWindow, AStartThatFailsLeavesItsReason)
{
    install_error_capture();
    factories_["Workflow"] = [](AppContext&, QWidget*) -> QWidget* { throw std::runtime_error("kaputt"); };
    QString told;
    QTimer reader;
    QObject::connect(&reader, &QTimer::timeout, [&told] {
        if (const auto* message = QApplication::activeModalWidget()) {
            told = child<QLabel>(*message, "message_text")->text();
            child<QPushButton>(*message, "message_ok")->click();
        }
    });
    // run() blocks while the message is open, so the timer must already be going. It reads the
    // text first and then closes the message; in the other order there would be nothing left to
    // read.
    reader.start(20);
    run(factories_, {});
    EXPECT_EQ(told, "Anwendung konnte nicht gestartet werden:\nkaputt");
    EXPECT_NE(orvedo::test::read_text(get_logs_root() / "crash_last.log").find("kaputt"), std::string::npos);
}

TEST_F(MainWindow, TheLogNamesWhereAChangeOfTabsBeganAndEnded)
{
    factories_["E-Rechnung"] = make<FakeEInvoices>();
    open();
    const auto warnings = data_.scratch() / "warnings.log";
    // A second log that takes warnings and nothing below, for counting them at the end.
    add_log_file(warnings, LogLevel::warning);
    platform::set_environment("ORVEDO_DIAG_FULLSCREEN", "1");
    for (const char* view : {"validator", "unbekannt", "auch unbekannt"})
        window_->open_erechnung_tab(view);
    platform::unset_environment("ORVEDO_DIAG_FULLSCREEN");
    close_log_files();

    std::vector<Json> ends;
    // Each line of the log is a JSON object of its own. Lines that do not parse, such as the empty
    // rest after the last line break, are skipped.
    for (const auto& line : split(orvedo::test::read_text(get_logs_root() / "fullscreen_diag.log"), "\n"))
        if (const auto event = parse_json(line); event && text_at(*event, "event") == "TAB_SWITCH_END")
            ends.push_back(*event);
    // Three calls give four ends: the change from the Dashboard to the E-Rechnung tab is logged by
    // itself, while the old view still shows, and then one for each view that was asked for.
    ASSERT_EQ(ends.size(), 4);
    EXPECT_EQ(text_at(ends[0], "last_tab"), "Dashboard");
    EXPECT_EQ(text_at(ends[0], "erechnung_subtab"), "ZUGFeRD");
    EXPECT_EQ(text_at(ends[1], "target"), "kosit_validator");
    EXPECT_EQ(text_at(ends[1], "result"), "ok");
    EXPECT_EQ(text_at(ends[3], "target"), "auch unbekannt");
    EXPECT_EQ(text_at(ends[3], "result"), "fallback_to_xrechnung");
    // Splitting at the text gives two parts when it occurs exactly once. Two unknown names were
    // opened, so the second did not warn again.
    EXPECT_EQ(split(orvedo::test::read_text(warnings), "unknown E-Rechnung subtab").size(), 2)
        << "one warning is enough";
}

TEST_F(MainWindow, TabsEndBeforeTheServicesTheyUse)
{
    factories_["Kontakte"] = [](AppContext& app, QWidget* parent) { return new TidyTab(app, parent); };
    open();
    window_.reset();
    EXPECT_TRUE(TidyTab::found_services);
}

TEST_F(MainWindow, ADamagedDatabaseLeadsToItsLastGoodBackup)
{
    const auto database = data_.root() / "data/sqlite/orvedo.db";
    database::ensure_schema(database);
    database::open_connection(database, database::Access::write)
        .exec("INSERT INTO customers (customer_number, name) VALUES ('1', 'Anna')");
    const auto backup = database::create_backup().backup_path;
    // Overwrites the whole content, so nothing in the database itself can be rescued.
    orvedo::test::write_text(database, std::string(8192, 'x'));
    // By its name this backup is the newest, but it is damaged as well. A restore that simply took
    // the latest would fail, so the window has to pass it over.
    orvedo::test::write_text(
        get_db_backup_dir() / "orvedo_backup_22220101_120000.db", std::string(8192, 'x'));

    QStringList told;
    QTimer reader;
    QObject::connect(&reader, &QTimer::timeout, [&told] {
        const auto* message = QApplication::activeModalWidget();
        if (const auto* text = message ? message->findChild<QLabel*>("message_text") : nullptr) {
            told << text->text();
            child<QPushButton>(*message, "message_ok")->click();
        }
    });
    reader.start(20);
    open();
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.size() >= 2; }, 20'000));
    ASSERT_GE(told.size(), 2);
    // The message must name the time of the good backup and not the one from 2222.
    EXPECT_TRUE(told[0].contains("beschädigt") && told[0].contains(to_qt(database::backup_time(backup))))
        << from_qt(told[0]);
    EXPECT_TRUE(told[1].contains("wurde wiederhergestellt")) << from_qt(told[1]);
    auto db = database::open_connection(database, database::Access::read);
    EXPECT_EQ(database::query_value(db, "SELECT name FROM customers"), "Anna");
}

TEST_F(MainWindow, SaysWhyADocumentDoesNotOpen)
{
    open();
    EXPECT_FALSE(window_->open_document("INVOICE", "RE-404"));
    const auto* message = child<QLabel>(*child(*window_, "toast"), "message_text");
    EXPECT_EQ(message->text(), "Fehler beim Laden: Dokument RE-404 nicht gefunden");
}

TEST_F(MainWindow, ShowsALongNoticeUntilItIsRead)
{
    open();
    window_->notify(QString(100, 'x'), Notice::info);
    // Long enough to tell whether a text of 100 characters outlasts a short display.
    QTest::qWait(2500);
    EXPECT_TRUE(window_->findChild<QWidget*>("toast"));
}

TEST_F(MainWindow, GoesBackToWhereTheUserCameFrom)
{
    open();
    window_->navigation().push("🧾 Workflow", {{"search_text", "Meier"}});
    ASSERT_TRUE(window_->select_tab("E-Rechnung"));
    EXPECT_TRUE(window_->navigation().go_back());
    EXPECT_EQ(current_tab(), "Workflow");
    // Going back restores more than the tab: the payload with the search text belongs to the place
    // as well.
    EXPECT_EQ(dynamic_cast<FakeWorkflow*>(window_->tab_widget("Workflow"))->payload["search_text"], "Meier");

    window_->navigation().push("📄 Rechnung");
    EXPECT_TRUE(window_->navigation().go_back());
    EXPECT_EQ(current_tab(), "Dashboard");
    EXPECT_FALSE(window_->select_tab("📝 Editor"));
}

TEST_F(MainWindow, ADoubleClickHitsNothingOnThePageThatItOpens)
{
    open();
    auto* below = new QPushButton("RC", dynamic_cast<QWidget*>(&editor()));
    // Opened once so that the button is laid out and has a position on the screen. Then the page
    // is left and opened again with the cursor already above the button.
    window_->new_invoice("INVOICE", false);
    ASSERT_TRUE(QTest::qWaitFor([&] { return below->isVisible(); }));
    int clicks = 0;
    QObject::connect(below, &QPushButton::clicked, [&] { ++clicks; });
    window_->select_tab("Dashboard");
    QCursor::setPos(below->mapToGlobal(below->rect().center()));
    window_->new_invoice("INVOICE", false);
    // The first press of the pair opened the page, so this one was never meant for the button
    // below it.
    QTest::mouseDClick(below, Qt::LeftButton); // the second press alone
    QTest::mouseRelease(below, Qt::LeftButton);
    EXPECT_EQ(clicks, 0);
    // Once the time for a double click is over the page must take clicks again, or the button
    // would stay dead.
    QTest::qWait(QApplication::doubleClickInterval() + 50);
    QTest::mouseClick(below, Qt::LeftButton);
    EXPECT_EQ(clicks, 1);
}

TEST_F(MainWindow, SavesWhereTheUserSavedLast)
{
    open();
    const auto folder = to_qt(data_.scratch());
    remember_save_folder(folder + "/Angebot.pdf");
    EXPECT_EQ(window_->resolve_default_export_dir({}), folder);
    // A folder that the caller names goes before the remembered one.
    EXPECT_EQ(window_->resolve_default_export_dir("/named/by/caller"), "/named/by/caller");
}

TEST_F(MainWindow, AsksBeforeUnsavedWorkIsLost)
{
    open();
    window_->new_invoice("offer", true);
    EXPECT_EQ(editor().shown.current_doc_type, "OFFER");
    EXPECT_TRUE(shown_status().contains("ungespeichert")) << "it was never saved";
    // Set directly in the editor, which tells the window nothing, so the status has to be
    // refreshed by hand.
    editor().shown.current_doc_id = editor().shown.doc_number = "AN-7";
    editor().unsaved = true;
    window_->refresh_document_status();
    EXPECT_TRUE(shown_status().contains("Angebot AN-7")) << shown_status().toStdString();
    EXPECT_TRUE(shown_status().contains("ungespeichert"));

    answer("message_cancel");
    window_->new_invoice("INVOICE", true);
    EXPECT_EQ(editor().shown.current_doc_type, "OFFER");
    answer("message_cancel");
    EXPECT_FALSE(window_->close());
    EXPECT_TRUE(window_->isVisible());

    answer("message_no");
    // Saying no here drops the document from the editor altogether. That is why the window closes
    // afterwards without a further question.
    EXPECT_TRUE(confirm_leaving_database(*window_, "Abmelden"));
    EXPECT_FALSE(editor().is_open) << "the next user would find it, and save it";
    EXPECT_TRUE(window_->close());
}

TEST_F(MainWindow, ClosesWhileAWorkerRuns)
{
    open();
    bool delivered = false;
    auto& dispatcher = window_->dispatcher();
    // Two results are under way when the window closes: one from the worker and one posted
    // directly. Both write to a local variable of this test, which is still alive during the wait,
    // so a late delivery would be noticed.
    window_->mode_control().apply_shared_db_runtime_settings([&](bool, const QString&) { delivered = true; });
    dispatcher.post([&] { delivered = true; });
    EXPECT_TRUE(window_->close());
    window_.reset();
    QTest::qWait(50);
    EXPECT_FALSE(delivered) << "results of a closed window are dropped";
}

TEST_F(MainWindow, AppliesSharedSettingsWithoutRestart)
{
    open();
    const auto& workflow = dynamic_cast<FakeWorkflow&>(*window_->tab_widget("Workflow"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return workflow.has_started; })); // its questions come first
    SettingsStore(data_.root() / "config/settings.json")
        .set_shared_db_settings(true, (data_.scratch() / "missing.db").string(), 5, SHARED_TEAM);
    // Without a value until the callback has run, which keeps "not finished yet" apart from
    // "failed".
    std::optional<bool> ok;
    window_->mode_control().apply_shared_db_runtime_settings(
        [&](bool applied, const QString&) { ok = applied; });
    ASSERT_TRUE(QTest::qWaitFor([&] { return ok.has_value(); }));
    EXPECT_FALSE(*ok);
    // A failed connection does not fall back to the local database: the mode stays that of the
    // team, the tabs are bound anew once, and writing is refused. Trying to connect must not
    // create the database either.
    EXPECT_EQ(window_->multi_user_state()->operating_mode, SHARED_TEAM);
    EXPECT_EQ(workflow.rebinds, 1);
    EXPECT_FALSE(std::filesystem::exists(data_.scratch() / "missing.db"));

    // Refusing to write raises a message, which has to be closed for the call below to return.
    answer("message_ok");
    EXPECT_FALSE(window_->ensure_shared_db_write_allowed("Speichern", nullptr));
}

TEST_F(MainWindow, ConnectsAgainAfterABlockedStart)
{
    const auto shared_db = data_.scratch() / "team.db";
    SettingsStore(data_.root() / "config/settings.json")
        .set_shared_db_settings(true, shared_db.string(), 5, SHARED_TEAM);
    QStringList choices;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        auto* dialog = QApplication::activeModalWidget();
        // The list serves as a flag too: once the buttons are noted, later ticks do nothing, so
        // the dialog is answered a single time.
        if (!dialog || !choices.isEmpty())
            return;
        for (const auto* button : dialog->findChildren<QPushButton*>())
            choices << button->text();
        EXPECT_TRUE(child<QLabel>(*window_, "notice")->isVisible()) << "why the lists are empty";
        // The database appears while the dialog is open, so the button pressed next finds what the
        // start did not.
        database::create_shared_database(shared_db);
        child<QPushButton>(*dialog, "message_ok")->click();
    });
    user.start(20);
    open();
    EXPECT_TRUE(QTest::qWaitFor([&] { return window_->multi_user_state()->shared_db_enabled; }));
    EXPECT_EQ(choices, QStringList({"Wiederholen", "Assistent öffnen", "Logs öffnen", "Abbrechen"}));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !child<QLabel>(*window_, "notice")->isVisible(); }));
}

TEST_F(MainWindow, KeepsForTheNextStartWhatCannotBeStoredNow)
{
    open();
    editor().is_open = true;
    editor().unsaved = true;
    // A signed-in editor whose team database has stopped answering: he has the right to save but
    // nowhere to save to.
    window_->mode_control().backends().change([](RuntimeMode& mode) {
        mode.operating_mode = SHARED_TEAM;
        mode.shared_db_enabled = true;
        mode.auth.user_id = "7";
        mode.auth.role = "editor";
        mode.shared_db_answers = false;
    });
    // Cancelling keeps the window open. Only the second answer lets it close, and then the work is
    // put aside instead of being lost.
    answer("message_cancel");
    EXPECT_FALSE(window_->close());
    answer("message_ok");
    EXPECT_TRUE(window_->close());
    EXPECT_TRUE(editor().is_kept);
}

TEST_F(MainWindow, KeepsWhatIsTypedWhenItEndsUnasked)
{
    open();
    editor().unsaved = true;
    window_->end_unasked();
    EXPECT_TRUE(editor().is_kept);
    // The editor still counts as unsaved and no answer is queued, so a question at this point
    // would hang the test.
    EXPECT_TRUE(window_->close());
}

TEST_F(MainWindow, ReadsASharedDatabaseThroughItsCache)
{
    const auto shared_db = data_.scratch() / "team.db";
    database::create_shared_database(shared_db);
    SettingsStore(data_.root() / "config/settings.json")
        .set_shared_db_settings(true, shared_db.string(), 5, SHARED_TEAM);
    open();
    // The cache is set up after the window has opened, hence the wait. The repository still gives
    // the path of the shared database, although it is read through the cache and cannot be
    // written.
    EXPECT_TRUE(QTest::qWaitFor([&] { return window_->shared_services()->read_cache() != nullptr; }));
    EXPECT_EQ(window_->repositories().repo()->db_path(), shared_db);
    EXPECT_TRUE(window_->repositories().repo()->read_only());
    EXPECT_EQ(child<QPushButton>(*window_, "shared_db_status_label")->text(), "Shared-Live");
}

TEST_F(MainWindow, KeysBelongToTheFieldThatIsTypedIn)
{
    open();
    auto* field = new QLineEdit(&editor());
    auto* button = new QPushButton(&editor());
    window_->select_tab("Dokumenteditor");
    field->show();
    button->show();
    window_->activateWindow();
    // Focus and key presses go astray in a window that is not active, so the test stops here if it
    // cannot become so.
    ASSERT_TRUE(QTest::qWaitForWindowActive(window_.get()));
    editor().is_open = true;
    field->setFocus();
    // A text field keeps Ctrl+O from the window, so the tab does not change. Ctrl+P and Ctrl+Tab
    // get through from the same field.
    QTest::keyClick(field, Qt::Key_O, Qt::ControlModifier);
    EXPECT_EQ(window_->current_tab(), "Dokumenteditor");
    QTest::keyClick(field, Qt::Key_P, Qt::ControlModifier);
    EXPECT_EQ(editor().pdfs, 1) << "no field has a use for it";
    QTest::keyClick(field, Qt::Key_Tab, Qt::ControlModifier);
    EXPECT_EQ(window_->current_tab(), "Kontakte");
    QTest::keyClick(window_.get(), Qt::Key_Backtab, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(window_->current_tab(), "Dokumenteditor");
    button->setFocus();

    int replaced = 0;
    // A second binding for the same keys takes the place of the first: the count of PDFs stays at
    // 1 and the new action runs once.
    window_->shortcuts().bind(QKeySequence("Ctrl+P"), [&] { ++replaced; });
    QTest::keyClick(button, Qt::Key_P, Qt::ControlModifier);
    EXPECT_EQ(editor().pdfs, 1);
    EXPECT_EQ(replaced, 1);
}

TEST_F(MainWindow, TheLabelsOfTheTabsMoveTogetherAndApartAgain)
{
    open();
    auto* tabs = child<QTabBar>(*window_, "main_tabs");
    const auto resize = [&](int width) {
        window_->resize(width, 700);
        // The layout reacts to the new size through events, so they are handled before the width
        // is read.
        QApplication::processEvents();
        return tabs->sizeHint().width();
    };
    const int comfortable = resize(1400);
    // The window is now only as wide as the relaxed tab bar wanted to be, and the labels must move
    // closer. Back at 1400 they take exactly their old width, so the decision does not hang on the
    // way the size was reached.
    EXPECT_LT(resize(comfortable), comfortable);
    EXPECT_EQ(resize(1400), comfortable);
}

TEST_F(MainWindow, TheEditorFollowsThePdfLanguage)
{
    open();
    child<QTabBar>(*window_, "lang_segmented")->setCurrentIndex(1);
    EXPECT_EQ(window_->pdf_language(), "en");
    EXPECT_EQ(editor().text_loads, 1);
}

TEST_F(MainWindow, GoesOnWhenAQuestionOfTheStartFails)
{
    const auto file = data_.root() / "config/eula_accept.json";
    std::filesystem::remove(file);
    // A directory in place of the file makes storing fail for any user, even one with all rights.
    std::filesystem::create_directories(file); // so that the answer cannot be stored
    open();
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [] {
        auto* dialog = QApplication::activeModalWidget();
        // Other dialogs of the start may be open as well; the one with a checkbox is taken for the
        // licence.
        if (auto* accepted = dialog ? dialog->findChild<QCheckBox*>() : nullptr) {
            accepted->setChecked(true);
            child<QPushButton>(*dialog, "accept")->click();
        }
    });
    user.start(20);
    const auto& workflow = dynamic_cast<FakeWorkflow&>(*window_->tab_widget("Workflow"));
    // The answer could not be stored, but the tabs still have to learn that the start is over.
    EXPECT_TRUE(QTest::qWaitFor([&] { return workflow.has_started; }));
}

TEST_F(MainWindow, EndsWithoutTheLicence)
{
    EXPECT_FALSE(needs_acceptance());
    // Valid JSON, but without any acceptance in it, so the question comes back.
    orvedo::test::write_text(data_.root() / "config/eula_accept.json", "[]");
    EXPECT_TRUE(needs_acceptance());
    EXPECT_NE(get_eula_text(), "");
    open();
    QTimer refusal;
    QObject::connect(&refusal, &QTimer::timeout, [] {
        // Polls for whichever dialog is open: first the licence is refused, then a message that
        // may follow is closed. The window has to go by itself after that.
        if (auto* dialog = QApplication::activeModalWidget())
            for (const char* name : {"cancel", "message_ok"})
                if (auto* button = dialog->findChild<QPushButton*>(name))
                    button->click();
    });
    refusal.start(20);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !window_->isVisible(); }));
}
