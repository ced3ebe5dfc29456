/*
 * Builds the one top-level window and passes calls between header, tabs, mode and documents. The
 * constructor runs in a fixed order: splash, database, widgets, connections, shortcuts; timers
 * then replace the splash, ask the startup questions and report a damaged database. The services
 * live in Parts and are reached by the tabs through the AppContext methods, mostly thin forwards.
 * A change of mode comes in as a signal and goes out to the tabs that implement the matching
 * consumer interface. Every way out ends in clean_up, which does its work only once.
 */
#include "ui/shell/main_window.h"

#include "database/audit.h"
#include "database/store.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/settings/doc_texts.h"
#include "foundation/settings/named_settings.h"
#include "foundation/settings/ui_texts.h"
#include "foundation/time.h"
#include "platform/desktop.h"
#include "ui/contracts/dispatcher.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/einvoice_access.h"
#include "ui/contracts/mode/shared_services.h"
#include "ui/contracts/mode/team_access.h"
#include "ui/contracts/startup_consumer.h"
#include "ui/contracts/stored_folder.h"
#include "ui/shell/close_questions.h"
#include "ui/shell/document_actions.h"
#include "ui/shell/export_folder.h"
#include "ui/shell/header_bar.h"
#include "ui/shell/keys.h"
#include "ui/shell/mode_control.h"
#include "ui/shell/second_click.h"
#include "ui/shell/start/splash.h"
#include "ui/shell/start/startup_check.h"
#include "ui/shell/startup_questions.h"
#include "ui/shell/team_sentence.h"
#include "ui/shell/write_rules.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/theme_style.h"
#include "ui/widgets/look/window_log.h"

#include <QApplication>
#include <QCloseEvent>
#include <QDesktopServices>
#include <QPointer>
#include <QScreen>
#include <QTimer>
#include <QUrl>
#include <QVBoxLayout>
#include <algorithm>
#include <mutex>

namespace orvedo::ui {

namespace {

const Logger LOG("main_window");

constexpr QSize PREFERRED_SIZE(1080, 560);
constexpr QSize SMALLEST_SIZE(850, 500); // less where a display is set so large that this has no room
constexpr QSize TITLE_BAR(0, 36);
constexpr int STARTUP_QUESTIONS_MS = 150;
constexpr int REFUSAL_MS = 200;
constexpr int MINUTE_MS = 60'000;
constexpr int SLOW_TAB_MS = 200;
constexpr std::chrono::seconds AUDIT_WAIT(1);

// Each side is fitted alone. On a 1024 x 600 screen the width 1080 does not fit and becomes 1004,
// while the height 560 fits and stays. Without a screen the preferred size counts as available and
// comes back unchanged.
QSize fitting_size()
{
    const auto* screen = QApplication::primaryScreen();
    const auto available = screen ? screen->size() : PREFERRED_SIZE;
    return {PREFERRED_SIZE.width() > available.width() ? available.width() - 20 : PREFERRED_SIZE.width(),
        PREFERRED_SIZE.height() > available.height() ? available.height() - 50 : PREFERRED_SIZE.height()};
}

constexpr std::pair<Notice, NoticeKind> TOASTS[] = {
    {Notice::ok, NoticeKind::success},
    {Notice::info, NoticeKind::info},
    {Notice::warning, NoticeKind::warning},
    {Notice::error, NoticeKind::error},
};

}

// The members are destroyed from the bottom up, after the destructor body has deleted the tabs. So
// the dispatcher, which `shared` is built with, must stay above it, and the tabs must not be left
// to the window as their parent: QWidget deletes its children only after Parts is gone.
struct App::Parts {
    explicit Parts(App& app)
        : documents(app, &app), shortcuts(&app),
          navigation([&app](const std::string& tab, const NavigationPayload& payload) {
              const auto label = to_qt(tab);
              // A tab that cannot be opened leads to the dashboard, which gets no payload. The
              // result is false only if that fails as well.
              return app.open_tab(label, payload) || app.select_tab("Dashboard");
          }),
          minutes(&app)
    {
    }
    // The tabs use the services below to their last moment.
    ~Parts() { delete tabs; }

    QtDispatcher dispatcher;
    StartupCheck check;
    ModeControl mode;
    SharedServices shared{dispatcher};
    DocumentActions documents;
    ShortcutMap shortcuts;
    Navigation navigation;
    std::unique_ptr<Splash> splash;
    HeaderBar* header = nullptr;
    TabHost* tabs = nullptr;
    // Filled by open_database and held until ask_questions can show it, because no window stands
    // before that.
    std::string settings_problem;
    // The tab left last, the document editor included; enter_tab uses it for its log entries.
    QString last_tab = "Dashboard";
    // The last tab entered that was not the document editor. It starts empty, so the first such
    // tab counts as a visit.
    QString visited_tab;
    int visit = 0;
    QTimer activation; // of the tab on display: clicks may come faster than pages are filled
    QTimer minutes;
    // The day that the minute timer last saw.
    Date day = today();
    bool is_shutting_down = false;
};

App::App(const TabFactories& factories, std::shared_future<void> appdata)
    : parts_(std::make_unique<Parts>(*this))
{
    // The order matters: connect_parts reads the mode that open_database has loaded, and it
    // connects to the header and the tabs that build_window creates.
    setObjectName("main_window");
    setWindowTitle("Orvedo");
    set_notification_root(this);
    parts_->splash = std::make_unique<Splash>();
    open_database(std::move(appdata));
    build_window(factories);
    connect_parts();
    bind_shortcuts();
    // The splash keeps its remaining time, and the event loop must run before the window shows.
    // With the window as context, the timer does nothing once the window is gone.
    QTimer::singleShot(
        parts_->splash->remaining_ms(), this, guarded("show", [this] { show_instead_of_splash(); }));
}

App::~App()
{
    // Parts still exists in this body, so the shut-down can use the mode. After an ordinary close
    // this call finds the work done.
    clean_up();
    set_notification_root(nullptr);
}

// The splash keeps painting while a worker reads the database.
void App::open_database(std::shared_future<void> appdata)
{
    // Runs on a worker thread, so nothing in it may touch a widget. A preparation that was handed
    // in is only waited for: wait() does not rethrow its failure, as get() would.
    auto opening = std::async(std::launch::async, [this, appdata = std::move(appdata)] {
        appdata.valid() ? appdata.wait() : StartupCheck::prepare();
        return parts_->mode.open_first_binding();
    });
    // Events are handled about every 5 ms, without clicks and keys, until the worker has finished.
    while (opening.wait_for(std::chrono::milliseconds(5)) != std::future_status::ready)
        QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    // get() rethrows what the worker threw, so a database that fails to open ends the constructor.
    parts_->settings_problem = opening.get();
}

void App::build_window(const TabFactories& factories)
{
    resize(fitting_size());
    // The minimum must fit on the display together with the title bar. With 1280 x 480 available,
    // 444 rows remain and the minimum becomes 850 x 444 instead of 850 x 500.
    setMinimumSize(SMALLEST_SIZE.boundedTo(screen()->availableSize() - TITLE_BAR));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    parts_->header = new HeaderBar;
    parts_->tabs = new TabHost;
    auto policy = parts_->tabs->sizePolicy();
    policy.setRetainSizeWhenHidden(true); // the header stays at the top until the login
    parts_->tabs->setSizePolicy(policy);
    layout->addWidget(parts_->header);
    layout->addWidget(parts_->tabs, 1);
    // German is loaded before the tabs are built. The stored PDF language comes later, from
    // connect_parts, when the header can report the change.
    load_locale("de");
    // The tabs receive this window as their context and may call it while they are built, so the
    // header and the services have to stand by now.
    build_unstyled([&] { parts_->tabs->build(*this, factories); });
}

// All connections are made first. The first bind and the first context update come at the end, so
// that the handlers above them also fill the window for the first time.
void App::connect_parts()
{
    auto* header = parts_->header;
    auto& mode = parts_->mode;
    // Connected after the tabs were built, so a selection made during the building does not count
    // as entering a tab.
    connect(parts_->tabs, &TabHost::current_changed, this,
        guarded("main_tab_changed", [this](const QString& label) { enter_tab(label); }));
    parts_->activation.setSingleShot(true);
    // The tab is looked up when the timer fires, not when it was started. Each start also restarts
    // the single shot, so a quick run over three tabs fills only the last one.
    connect(&parts_->activation, &QTimer::timeout, this, guarded("tab_activated", [this] {
        if (auto* tab = dynamic_cast<ActivationConsumer*>(tab_widget(current_tab())))
            tab->on_tab_activated();
    }));
    // Left open over midnight, a list would say what was overdue yesterday.
    parts_->minutes.setObjectName("minutes");
    connect(&parts_->minutes, &QTimer::timeout, this, [this] {
        // The exchange stores the new day even while it compares the old one. On the first tick
        // after midnight they differ and the current tab is activated again; a minute later they
        // are equal and nothing happens.
        if (const auto now = today(); std::exchange(parts_->day, now) != now)
            parts_->activation.start(0);
    });
    parts_->minutes.start(MINUTE_MS);
    // Somebody logs out, which others may still refuse; the program quits with its windows open once it is
    // sure.
    connect(qApp, &QGuiApplication::commitDataRequest, this,
        guarded("session_end", [this] { parts_->documents.end_unasked(); }));
    // Covers a quit that does not go through closeEvent; after a normal close clean_up returns at
    // once.
    connect(qApp, &QCoreApplication::aboutToQuit, this, guarded("quit", [this] { clean_up(); }));
    connect(header, &HeaderBar::close_document_requested, this, guarded("close_document", [this] {
        if (auto* editor = document_editor())
            editor->close_document();
        refresh_document_status();
    }));
    connect(header, &HeaderBar::pdf_language_changed, this,
        guarded("pdf_language", [this] { change_pdf_language(); }));
    connect(header, &HeaderBar::help_requested, this, guarded("help", [this] { show_help(); }));
    connect(header, &HeaderBar::reconnect_requested, this, guarded("reconnect", [this, &mode] {
        mode.show_startup_block(this, [this](const QString& folder) { open_file(folder); });
    }));
    connect(
        header, &HeaderBar::multi_user_action, this, guarded("multi_user", [this](MultiUserAction action) {
            // The actions are fetched anew on each click because set_actions can replace them
            // after the window stands.
            if (auto* actions = parts_->mode.actions())
                actions->run(action);
        }));
    // Header, notice and tab visibility are all set from the mode here, so whoever changes the
    // mode only has to cause context_changed.
    connect(&mode, &ModeControl::context_changed, this, guarded("mode_context", [this, &mode] {
        parts_->header->show_mode(mode.context(), mode.backends().mode()->auth);
        parts_->header->show_actions(mode.context(), mode.actions());
        // The documents of a team are nobody's business before the login.
        const auto state = mode.backends().mode();
        parts_->header->show_sentence(to_qt(team_overview(*state)));
        parts_->tabs->show_notice(mode.backends().database().fail_closed
                ? "Die Team-Datenbank ist nicht verfügbar. Listen können deshalb leer sein."
                : "");
        // The tabs are hidden only if a team database is enabled, nobody is logged in and there
        // are actions that can start a login. Without actions a hidden window could never be
        // opened again by a login, so the tabs stay visible.
        parts_->tabs->setVisible(!state->shared_db_enabled || state->auth.logged_in() || !mode.actions());
        for (auto* consumer : neighbours<TeamConsumer>())
            consumer->on_team_changed();
    }));
    connect(&mode, &ModeControl::rebound, this, guarded("rebind", [this] {
        // The shared services move to the new mode first, because the tabs told next may read
        // through them. Each tab is guarded alone, so one that fails does not keep the others from
        // rebinding.
        parts_->shared.bind(*parts_->mode.backends().mode());
        for (auto* consumer : neighbours<RuntimeRepoConsumer>())
            guarded("runtime_repo_rebind", [consumer] { consumer->on_runtime_repo_rebind(); })();
    }));
    parts_->shared.on_cache_ready = [this] {
        for (auto* consumer : neighbours<TeamConsumer>())
            consumer->on_team_changed();
    };
    // The first opening of the database emits no rebound signal, so the first bind is made by
    // hand.
    parts_->shared.bind(*mode.backends().mode());
    // Emits context_changed to the handler connected above, which gives the header and the tabs
    // their first state.
    mode.update_context(
        {"APP_START", "success", "Runtime-Kontext wurde beim Start initialisiert.", "app_start"});
    refresh_document_status();
    set_pdf_language(to_qt(SettingsStore(get_config_path()).get(settings::PDF_LANGUAGE)));
}

void App::bind_shortcuts()
{
    using While = ShortcutMap::While;
    const std::tuple<const char*, While, std::function<void()>> table[] = {
        {"R", While::not_typing, [] { reload_theme(); }},
        {"P", While::always, [this] { parts_->documents.make_pdf(); }},
        {"X", While::not_typing, [this] { open_erechnung_tab("XRechnung"); }},
        {"N", While::always, [this] { parts_->documents.add_position(); }},
        {"O", While::not_typing, [this] { select_tab("Archiv"); }},
    };
    // Every letter is bound twice, with and without Shift: five rows make ten shortcuts.
    for (const auto& [letter, when, action] : table)
        for (const char* modifiers : {"Ctrl+", "Ctrl+Shift+"})
            parts_->shortcuts.bind(QKeySequence(QString(modifiers) + letter), action, when);
    for (const auto& [keys, step] : {std::pair("Ctrl+Tab", 1), {"Ctrl+Shift+Tab", -1}})
        parts_->shortcuts.bind(
            QKeySequence(keys), [this, step] { parts_->tabs->select_neighbour(step); }, While::always);
    parts_->shortcuts.bind(
        QKeySequence(Qt::Key_F1), [this] { show_help(); }, While::always);
}

void App::show_instead_of_splash()
{
    // Setting the focus again would take it from a field somebody is already using.
    if (!isVisible()) // else somebody may already be in a field
        parts_->tabs->setFocus();
    show();
    activateWindow();
    parts_->splash.reset();
    // The startup check begins only when the window is on display; tell_damage later waits for its
    // end.
    parts_->check.begin();
    QTimer::singleShot(STARTUP_QUESTIONS_MS, this, guarded("startup_questions", [this] { ask_questions(); }));
}

void App::ask_questions()
{
    // The questions run dialogs with event loops of their own, in which the window can be closed
    // or deleted. The pointer must be tested before any member is touched.
    const QPointer<App> alive(this);
    const bool accepted = ask_startup_questions(this, parts_->mode, parts_->check, parts_->settings_problem,
        [this](const QString& folder) { open_file(folder); });
    if (!alive || parts_->is_shutting_down) // a dialog that came now would keep the program alive, unseen
        return;
    if (!accepted)
        return QTimer::singleShot(REFUSAL_MS, this, [this] {
            // clean_up goes first because it sets is_shutting_down: closeEvent then accepts at
            // once and asks nothing about unsaved documents.
            clean_up();
            close();
        });
    for (auto* tab : neighbours<StartupConsumer>())
        guarded("started", [tab] { tab->on_started(); })();
    tell_damage();
}

// Reading a large database takes longer than the questions.
void App::tell_damage()
{
    // While the check is unfinished the method calls itself again every half second through a
    // timer, so the window stays usable and no call waits.
    constexpr int PAUSE_MS = 500;
    if (parts_->check.is_done())
        tell_damaged_database(this, parts_->mode, parts_->check);
    else
        QTimer::singleShot(PAUSE_MS, this, guarded("startup_check", [this] { tell_damage(); }));
}

void App::end_unasked()
{
    // The documents are dealt with before the clean-up, while the team connection has not yet been
    // shut down.
    parts_->documents.end_unasked();
    clean_up();
}

ModeControl& App::mode_control()
{
    return parts_->mode;
}

ShortcutMap& App::shortcuts()
{
    return parts_->shortcuts;
}

bool App::ensure_shared_db_write_allowed(const std::string& action_label)
{
    return ensure_shared_db_write_allowed(to_qt(action_label), this);
}

// Refreshes what is known of the team, tries to open a database that is closed for writing, and
// only then asks the write rules. If they refuse, the user gets a warning, or a question when
// there is an action that may lift the refusal. The call can therefore show dialogs; may_write is
// the silent form.
bool App::ensure_shared_db_write_allowed(const QString& action_label, QWidget* parent)
{
    auto* actions = parts_->mode.actions();
    if (actions)
        actions->look_now();
    parent = parent ? parent : this;
    // May reconnect right here, so the mode has to be read after this line and not before.
    parts_->mode.open_for_writing(parent);
    const auto refusal = refuse_write(*parts_->mode.backends().mode(), from_qt(action_label));
    if (!refusal)
        return true;
    const auto title = to_qt(refusal->title);
    const auto text = to_qt(refusal->text);
    if (!actions || !refusal->way_out) {
        notify_warning(title, text, parent);
        return false;
    }
    // A form that stands before the header would have to be given up for its buttons.
    if (!notify_confirm(
            title, text, parent, {.ok_text = refusal->way_out->label, .cancel_text = "Abbrechen"}))
        return false;
    actions->run(refusal->way_out->action);
    // Running the action is no promise of success, so the rules are asked once more. True comes
    // back only if the refusal is gone.
    return may_write();
}

bool App::may_write() const
{
    return !refuse_write(*parts_->mode.backends().mode(), {});
}

std::shared_ptr<const database::MultiUserState> App::multi_user_state() const
{
    return parts_->mode.backends().multi_user_state();
}

database::Repositories& App::repositories()
{
    return parts_->mode.backends().repositories();
}

UiDispatcher& App::dispatcher()
{
    return parts_->dispatcher;
}

SharedServices* App::shared_services()
{
    return &parts_->shared;
}

ModeAccess* App::mode_access()
{
    return &parts_->mode;
}

TeamAccess* App::team()
{
    // Null when no actions are set or when they do not offer TeamAccess; callers have to test it.
    return dynamic_cast<TeamAccess*>(parts_->mode.actions());
}

void App::notify(const QString& message, Notice level)
{
    // Indexed by the value of Notice, so the order here must follow the enum.
    static constexpr const char* LEVELS[] = {"ok", "info", "warning", "error"};
    window_log::log_event("APP_NOTIFY_CALL",
        {{"source", "ov_gui.notify.legacy"}, {"level", LEVELS[int(level)]}, {"message_len", message.size()},
            {"window", window_log::window_state(this)}});
    constexpr int SHORTEST_MS = 2200, LETTER_MS = 40;
    // A message stays 40 ms per character but at least 2200 ms: up to 55 characters get the
    // minimum, 100 characters get 4000 ms.
    const auto reading_ms = std::max(SHORTEST_MS, LETTER_MS * int(message.size()));
    for (const auto& [notice, kind] : TOASTS)
        if (notice == level)
            toast(message, kind, this, reading_ms);
}

bool App::confirm_discard_if_needed(const QString& action_name)
{
    return parts_->documents.confirm_discard(action_name);
}

bool App::show_tab(const QWidget& tab)
{
    // The label is compared before and after, so a call for the tab already on display creates no
    // SecondClick.
    const auto before = current_tab();
    const bool is_shown = parts_->tabs->select(tab);
    if (current_tab() != before)
        new SecondClick(this);
    return is_shown;
}

bool App::select_tab(const QString& label)
{
    return parts_->tabs->select(label);
}

bool App::open_tab(const QString& label, const NavigationPayload& payload)
{
    // An empty label skips the selection. False means the tab could not be selected; a tab that
    // takes no payload still counts as opened.
    if (!label.isEmpty() && !select_tab(label))
        return false;
    if (auto* target = dynamic_cast<NavigationTarget*>(tab_widget(label)))
        target->apply_navigation_payload(payload);
    return true;
}

Navigation& App::navigation()
{
    return parts_->navigation;
}

// An unknown view name falls back to XRechnung. The closing log entry then keeps the name as it
// was asked for, with the result "fallback_to_xrechnung"; a known one is logged under its
// canonical name. A missing tab is reported as "shell_missing" in either case.
void App::open_erechnung_tab(const QString& view)
{
    const auto log = [&](const char* event, Json members) {
        members["window"] = window_log::window_state(this);
        window_log::log_event(event, members);
    };
    const Json about{{"source", "ov_gui.open_erechnung_tab"}, {"target", from_qt(view)}};
    log("TAB_SWITCH_START", about);
    const auto known = find_einvoice_view(from_qt(view));
    // Static, so the warning appears once per process, however many unknown names follow.
    static std::once_flag warned;
    if (!known)
        std::call_once(warned, [&] {
            LOG.warning("Legacy tab routing used: unknown E-Rechnung subtab '{}', fallback to 'XRechnung'.",
                from_qt(view));
        });
    const bool is_shown = show_einvoice(known.value_or(EInvoiceView::xrechnung));
    Json end = about;
    if (known)
        end["target"] = einvoice_view_name(*known);
    end["result"] = !is_shown ? "shell_missing" : known ? "ok" : "fallback_to_xrechnung";
    log("TAB_SWITCH_END", end);
}

void App::open_validator_for_file(const std::filesystem::path& xml_path, bool auto_validate)
{
    // Without an e-invoice tab the call does nothing.
    if (auto* tab = show_einvoice(EInvoiceView::kosit_validator))
        tab->validate_file(xml_path, auto_validate);
}

void App::open_zugferd_validator_with_artifacts(const einvoice::ZugferdFindings& findings)
{
    if (auto* tab = show_einvoice(EInvoiceView::zugferd_validator))
        tab->show_findings(findings);
}

// The tab comes first and its view second: entering the tab shows the open document in its form.
EInvoiceAccess* App::show_einvoice(EInvoiceView view)
{
    show_neighbour<EInvoiceAccess>();
    auto* tab = ask_neighbour<EInvoiceAccess>();
    if (tab)
        tab->open_view(view);
    return tab;
}

QString App::current_tab() const
{
    return parts_->tabs->current();
}

int App::visit() const
{
    return parts_->visit;
}

std::vector<QWidget*> App::tab_widgets() const
{
    return parts_->tabs->all();
}

QWidget* App::tab_widget(const QString& label) const
{
    return parts_->tabs->widget(label);
}

void App::enter_tab(const QString& label)
{
    QElapsedTimer time;
    time.start();
    const auto last = from_qt(std::exchange(parts_->last_tab, label));
    const auto log = [&](const char* event, Json members = Json::object()) {
        members.update({{"source", "ov_gui.main_tab_changed"}, {"last_tab", last},
            {"current_tab", from_qt(label)}, {"window", window_log::window_state(this)}});
        window_log::log_event(event, members);
    };
    log("TAB_SWITCH_START");
    // The editor does not count as a visit. From Archiv to the editor and back leaves the number
    // as it was, while from Archiv to Dashboard and back raises it by two. The editor test must
    // stand first, or the exchange would overwrite the remembered tab.
    if (!dynamic_cast<DocumentEditorAccess*>(tab_widget(label))
        && std::exchange(parts_->visited_tab, label) != label)
        ++parts_->visit;
    parts_->activation.start(0); // the page appears first, its data follow
    refresh_document_status();
    const auto* einvoices = neighbour<EInvoiceAccess>();
    log("TAB_SWITCH_END", {{"erechnung_subtab", einvoices ? einvoices->subtab() : std::string()}});
    // Measures the switch alone; filling the page runs later from the timer and is not included.
    if (time.elapsed() >= SLOW_TAB_MS)
        LOG.warning("slow_path_warning: main_tab_changed duration_ms={:.1f} last_tab={} current_tab={}",
            double(time.elapsed()), last, from_qt(label));
}

void App::refresh_document_status()
{
    // The header does not exist until build_window, and events are already handled while the
    // database opens.
    if (!parts_->header)
        return;
    auto* editor = document_editor();
    if (!editor || !editor->document().has_active_document())
        return parts_->header->show_document(HeaderStatus());
    const auto& form = editor->document().form();
    // A document without an id has not been stored yet and is shown as unsaved even if nothing in
    // it was changed.
    parts_->header->show_document(describe_document(form.current_doc_type, form.doc_number,
        editor->document().has_unsaved_changes() || form.current_doc_id.empty()));
}

void App::documents_changed()
{
    for (auto* consumer : neighbours<DocumentsConsumer>())
        guarded("documents_changed", [consumer] { consumer->on_documents_changed(); })();
    refresh_document_status();
}

void App::new_invoice(const QString& doc_type, bool confirm_discard)
{
    parts_->documents.start_new(doc_type, confirm_discard);
}

bool App::open_document(const QString& doc_type, const QString& doc_id)
{
    return parts_->documents.open(doc_type, doc_id);
}

bool App::ensure_startup_warmup()
{
    return parts_->check.ok();
}

QString App::pdf_language() const
{
    // Anything but "EN" gives "de", also before there is a header, so the result is always one of
    // these two.
    return parts_->header && parts_->header->pdf_language() == "EN" ? "en" : "de";
}

// The header tells of the change, if it is one.
void App::set_pdf_language(const QString& language)
{
    parts_->header->set_pdf_language(language);
}

void App::change_pdf_language()
{
    // The header already holds the new language. Both text sources are switched before the editor
    // reloads its default texts, or it would fetch them in the old language.
    const auto language = from_qt(pdf_language());
    load_locale(language);
    ui_texts::set_ui_language(language);
    if (auto* editor = document_editor())
        editor->reload_default_texts();
}

QString App::resolve_default_export_dir(const QString& fallback)
{
    // The order is the preference: the stored export folder, then the save path of the open
    // document, then the fallback.
    std::vector<QString> candidates{to_qt(stored_export_folder(*this))};
    if (auto* editor = document_editor())
        candidates.push_back(to_qt(editor->document().form().save_path));
    return first_usable_folder(candidates, fallback);
}

void App::open_file(const QString& path)
{
    if (!platform::open_document(path_from_qt(path)))
        notify("Die Datei konnte nicht geöffnet werden: " + path, Notice::warning);
}

void App::show_help()
{
    // The help follows the PDF language. A missing page and a page that does not open get separate
    // messages.
    const auto page = get_help_index_path(from_qt(pdf_language()));
    if (!std::filesystem::exists(page))
        notify_error("Hilfe", "Help-System nicht gefunden: " + to_qt(page), this);
    else if (!QDesktopServices::openUrl(QUrl::fromLocalFile(to_qt(page))))
        notify_error("Hilfe", "Help-System konnte nicht geöffnet werden: " + to_qt(page), this);
}

DocumentEditorAccess* App::document_editor()
{
    return neighbour<DocumentEditorAccess>();
}

void App::closeEvent(QCloseEvent* event)
{
    if (parts_->is_shutting_down)
        return event->accept();
    auto* actions = parts_->mode.actions();
    // The team state is refreshed only if there is something to save, and before refuse_write
    // reads it below.
    if (actions && parts_->documents.has_unsaved_changes())
        actions->look_now();
    // The questions come one after another and the first no ends them: first the documents, then
    // the team actions, then the release of the write access. Nothing has been shut down by then,
    // so the window can simply stay open.
    const bool may_close
        = parts_->documents.confirm_end(refuse_write(*parts_->mode.backends().mode(), "Dokument speichern"))
        && (!actions || actions->may_close())
        && (!actions || confirm_write_release(*parts_->mode.backends().mode(), *actions, this));
    event->setAccepted(may_close);
    if (may_close)
        clean_up();
}

// Once, whatever ends the window. Each step stands alone: a failed logout must not keep the rest.
void App::clean_up()
{
    // The flag is set before the work starts, so a second call from the close, the quit or the
    // destructor returns even while the first still runs.
    if (std::exchange(parts_->is_shutting_down, true))
        return;
    guarded("shut_down.multi_user", [this] {
        if (auto* actions = parts_->mode.actions())
            actions->shut_down();
    })();
    // Comes after the team shut-down, so that what it records can still be written. The wait is
    // limited to one second so that the end of the program does not hang on it.
    guarded("shut_down.audit", [] { database::flush_audit_events(AUDIT_WAIT); })();
}

}
