/*
 * Edits whether the program works alone or with a shared team database, live or by checkout, and
 * shows what state that database is in. load() fills the fields and stored_ from the
 * configuration; entered() reads the fields back, and the difference between the two decides
 * whether there is anything to check or store. store() writes the configuration, and apply()
 * switches the running program a little later. refresh() shows what is known at once and has a
 * worker look at the database; show_look() turns the result into the next step and the cache
 * values.
 */
#include "ui/settings/team_card.h"

#include "database/connection.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/mode/mode_access.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/settings/checkout_panel.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/shown_time.h"
#include "ui/widgets/look/slots.h"

#include <QApplication>
#include <QBoxLayout>
#include <QButtonGroup>
#include <QCheckBox>
#include <QDesktopServices>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTimer>
#include <QUrl>

namespace orvedo::ui {

namespace {

constexpr const char* TITLE = "Shared-DB";
constexpr const char* SHOW_MANUAL = "Erweiterte manuelle Einstellungen anzeigen";
constexpr const char* HIDE_MANUAL = "Erweiterte manuelle Einstellungen ausblenden";
// The index is also the id of the radio button: 0 is the live mode, 1 is the checkout. entered(),
// read_stored() and load() rely on this order.
constexpr const char* MODES[] = {SHARED_TEAM, TEAM_CHECKOUT_MODE};
// show_cache() fills the values by position, so its list must keep this order.
constexpr const char* CACHE_LINES[]
    = {"DB-ID:", "Cache-Pfad:", "Revision lokal/shared:", "Letzter Sync:", "Status:"};
// Delay before a stored change is applied, and also the pause between tries while the program is
// busy.
constexpr int APPLY_MS = 120;

// While the shared database is off in both, the mode doesn't count: switching only the radio
// button from live to checkout is then no change. The path and the minutes count even when it is
// off.
bool is_same(const SharedDbSettings& a, const SharedDbSettings& b)
{
    return a.enabled == b.enabled && a.db_path == b.db_path && a.stale_minutes == b.stale_minutes
        && (!a.enabled || a.mode == b.mode);
}

const char* operation_of(const RuntimeMode& mode)
{
    // Whatever is neither local nor checkout is shown as live.
    const auto operating = current_operating_mode(mode);
    return operating == LOCAL_SINGLE      ? "Lokal"
        : operating == TEAM_CHECKOUT_MODE ? "Team Checkout"
                                          : "Shared-Live";
}

QHBoxLayout* add_row(QBoxLayout* column)
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    column->addLayout(row);
    return row;
}

QFrame* inset(const char* name)
{
    auto* frame = named(new QFrame, name);
    frame->setProperty("role", "inset");
    // build_next_step() and build_cache() cast the frame's layout back to QVBoxLayout, so it has
    // to stay one.
    auto* column = new QVBoxLayout(frame);
    column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    column->setSpacing(GAP_ROW);
    return frame;
}

QLabel* add_text(QBoxLayout* column, const char* name, TextRole role)
{
    auto* text = named(make_label({}, role), name);
    text->setWordWrap(true);
    column->addWidget(text);
    return text;
}

}

TeamCard::TeamCard(AppContext& app) : SettingsCard("Team / Shared-DB"), app_(app)
{
    setObjectName("team_card");
    make_foldable("settings.team", false);
    build_guide();
    // Creates mode_, which the connection at the end of this constructor needs.
    manual_ = build_manual();
    manual_->hide();
    auto* toggle = make_button("toggle_manual", SHOW_MANUAL, Tone::quiet);
    connect(toggle, &QPushButton::clicked, this, [this, toggle] {
        // isHidden() tells the state of the box itself, whether or not the card around it is on
        // the screen.
        manual_->setVisible(manual_->isHidden());
        toggle->setText(manual_->isHidden() ? SHOW_MANUAL : HIDE_MANUAL);
    });
    body()->addWidget(toggle, 0, Qt::AlignLeft);
    body()->addWidget(manual_);
    body()->addWidget(build_next_step());
    body()->addWidget(build_cache());
    checkout_ = new CheckoutPanel;
    body()->addWidget(checkout_);
    // Connected last because refresh() uses the labels, the checkout panel and the buttons built
    // above.
    connect(mode_, &QButtonGroup::idToggled, this, [this] { refresh(); });
}

void TeamCard::build_guide()
{
    body()->addWidget(make_label("Geführter Einstieg (empfohlen):", TextRole::section_title));
    auto* buttons = add_row(body());
    // Both buttons open the same assistant and differ only in name, text and tone.
    const auto assistant = [&](const char* name, const char* text, Tone tone) {
        auto* button = make_button(name, text, tone);
        // Decided once, when the card is built. For the button that switches to local, refresh()
        // sets it anew each time.
        button->setEnabled(app_.mode_access());
        connect(button, &QPushButton::clicked, this,
            guarded("team_card.assistant", [this] { open_assistant(); }));
        buttons->addWidget(button);
        return button;
    };
    assistant("open_assistant", "Team-/Mehrbenutzer-Assistent starten...", Tone::info);
    to_local_ = assistant("switch_to_local", "Auf Lokal umstellen...", Tone::quiet);
    operation_ = named(make_label({}, TextRole::section_title), "operation");
    operation_->setProperty("mark", "info");
    buttons->addWidget(operation_);
    buttons->addStretch();
    sentence_ = add_text(body(), "team_sentence", TextRole::muted);

    auto* login = add_row(body());
    login->addWidget(make_label("Anmeldung:", TextRole::muted));
    login_ = named(make_label({}, TextRole::section_title), "login");
    login->addWidget(login_);
    users_ = make_button("open_users", "Benutzerverwaltung");
    // Asked for at the click, so a team that came or went since the card was built is taken into
    // account.
    connect(users_, &QPushButton::clicked, this, guarded("team_card.users", [this] {
        if (auto* team = app_.team())
            team->open_user_administration(window());
    }));
    login->addWidget(users_);
    login->addStretch();
}

QWidget* TeamCard::build_manual()
{
    auto* box = new QWidget;
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_ROW);
    enabled_ = named(new QCheckBox("Shared-DB-Modus aktivieren"), "enabled");
    column->addWidget(enabled_);
    auto* modes = add_row(column);
    modes->addWidget(make_label("Multi-User-Modus:", TextRole::muted));
    mode_ = new QButtonGroup(this);
    int id = 0;
    // The texts must stand in the order of MODES, since the running id picks the object name here
    // and the mode in entered().
    for (const char* text : {"Shared-Datenbank (Live)", "Team Checkout"}) {
        auto* choice = named(new QRadioButton(text), MODES[id]);
        mode_->addButton(choice, id++);
        modes->addWidget(choice);
    }
    modes->addStretch();

    auto* form = new FormColumn;
    path_ = named(new QLineEdit, "path");
    auto* browse = make_button("browse", "...");
    connect(browse, &QPushButton::clicked, this, guarded("team_card.browse", [this] { choose_file(); }));
    form->add("Shared-DB-Pfad:", path_, browse);
    column->addWidget(form);

    auto* row = add_row(column);
    row->addWidget(make_label("Stale-Zeit (Min):", TextRole::muted));
    stale_ = named(new QLineEdit, "stale_minutes");
    stale_->setFixedWidth(64);
    stale_->setAlignment(Qt::AlignRight);
    row->addWidget(stale_);
    auto* test = make_button("test_connection", "Verbindung testen");
    connect(test, &QPushButton::clicked, this, guarded("team_card.test", [this] { test_connection(); }));
    row->addWidget(test);
    auto* prepare = make_button("prepare", "Shared-DB vorbereiten...");
    // The local button hides the method of the same name, hence the explicit this.
    connect(prepare, &QPushButton::clicked, this, guarded("team_card.prepare", [this] { this->prepare(); }));
    row->addWidget(prepare);
    row->addStretch();
    return box;
}

QWidget* TeamCard::build_next_step()
{
    auto* frame = inset("next_step");
    auto* column = static_cast<QVBoxLayout*>(frame->layout());
    step_title_ = add_text(column, "next_step_title", TextRole::section_title);
    step_text_ = add_text(column, "next_step_text", TextRole::muted);
    step_status_ = add_text(column, "next_step_status", TextRole::caption);
    step_status_->setProperty("mark", "info");
    auto* row = add_row(column);
    step_button_ = make_button("take_next_step", "Nächsten Schritt", Tone::info);
    connect(step_button_, &QPushButton::clicked, this, guarded("team_card.step", [this] {
        // The function is empty when there is nothing to do, as with an active shared database.
        if (next_step_)
            next_step_();
    }));
    auto* help = make_button("help", "Mehr Infos", Tone::quiet);
    connect(help, &QPushButton::clicked, this, guarded("team_card.help", [this] {
        // There are two help languages; whatever isn't English gets the German page.
        const auto language = app_.pdf_language() == "en" ? "en" : "de";
        const auto page = get_help_system_root() / language / "team.html";
        if (!QDesktopServices::openUrl(QUrl::fromLocalFile(to_qt(page))))
            notify_error("Hilfe", "Shared-DB-Hilfe konnte nicht geöffnet werden:\n" + to_qt(page), this);
    }));
    row->addWidget(step_button_);
    row->addWidget(help);
    row->addStretch();
    step_ = frame;
    return frame;
}

QWidget* TeamCard::build_cache()
{
    auto* frame = inset("cache");
    auto* column = static_cast<QVBoxLayout*>(frame->layout());
    auto* head = add_row(column);
    head->addWidget(make_label("Shared-Cache Diagnose", TextRole::section_title));
    head->addStretch();
    reset_cache_ = make_button("reset_cache", "Lokalen Lesecache zurücksetzen", Tone::danger);
    connect(reset_cache_, &QPushButton::clicked, this, guarded("team_card.cache", [this] { reset_cache(); }));
    head->addWidget(reset_cache_);
    fold_cache_ = make_button("fold_cache", {}, Tone::quiet);
    connect(fold_cache_, &QPushButton::clicked, this, [this] { set_cache_open(cache_->isHidden()); });
    head->addWidget(fold_cache_);
    cache_ = new FormColumn;
    for (const char* caption : CACHE_LINES) {
        cache_values_.push_back(make_label("-"));
        cache_->add(caption, cache_values_.back());
    }
    column->addWidget(cache_);
    // Also gives the fold button its first text, so it has to come after both the button and the
    // form exist.
    set_cache_open(false);
    return frame;
}

void TeamCard::set_cache_open(bool open)
{
    cache_->setVisible(open);
    fold_cache_->setText(open ? "Ausblenden" : "Anzeigen");
}

SharedDbSettings TeamCard::entered() const
{
    // Text that is no number becomes 0, which problem() rejects as below one minute: " 15 " gives
    // 15, "abc" gives 0. Without a checked radio button the id is -1, and max() turns it into 0,
    // the live mode.
    return {enabled_->isChecked(), trimmed(from_qt(path_->text())),
        static_cast<int>(parse_integer(trimmed(from_qt(stale_->text()))).value_or(0)),
        MODES[std::max(0, mode_->checkedId())]};
}

// A database that was only prepared, or used before, is proposed again.
SharedDbSettings TeamCard::read_stored()
{
    SettingsStore settings(get_config_path());
    auto stored = settings.get_shared_db_settings();
    // The proposed path becomes part of the stored values that load() compares with, so the
    // proposal by itself doesn't count as an unsaved change.
    if (stored.db_path.empty())
        stored.db_path = as_text(settings.get_setting(last_path_setting(SHARED_TEAM)));
    // The comparison gives 0 or 1 as the index. Each stored mode other than checkout thus becomes
    // the live mode, so the result always matches one of the two radio buttons.
    stored.mode = MODES[stored.mode == TEAM_CHECKOUT_MODE];
    return stored;
}

void TeamCard::load()
{
    const auto stored = read_stored();
    // Typed values survive as long as the configuration is still what it was at the last load. If
    // the user typed 30 minutes over a stored 15 and the file still says 15, the 30 stays; if
    // something else has written a new path, the fields are filled again. The first load always
    // fills them, because empty fields would otherwise pass for a change.
    if (is_loaded_ && is_changed() && is_same(stored, stored_))
        return refresh();
    is_loaded_ = true;
    // Set before the fields, since checking a radio button can call refresh(), which reads
    // stored_.
    stored_ = stored;
    enabled_->setChecked(stored_.enabled);
    mode_->button(stored_.mode == TEAM_CHECKOUT_MODE)->setChecked(true);
    path_->setText(to_qt(stored_.db_path));
    stale_->setText(QString::number(stored_.stale_minutes));
    refresh();
}

bool TeamCard::is_changed() const
{
    return !is_same(entered(), stored_);
}

QString TeamCard::problem() const
{
    // Values that weren't touched don't hold up a save, even if what is stored would fail the
    // checks below.
    if (!is_changed())
        return {};
    const auto settings = entered();
    // Both fields are marked before a message is chosen, so the user sees both at once; the
    // missing path is named first. A path is required only when the shared database is on, the
    // minutes are checked either way.
    set_invalid(stale_, settings.stale_minutes < 1);
    set_invalid(path_, settings.enabled && settings.db_path.empty());
    if (is_invalid(path_))
        return "Bitte zuerst einen Shared-DB-Pfad setzen.";
    return is_invalid(stale_) ? "Shared-DB Stale-Zeit muss mindestens 1 Minute sein" : QString();
}

// Returns the text for the user, or an empty one when there was nothing to store. A failed check
// or a refusal is thrown.
QString TeamCard::store()
{
    if (!is_changed())
        return {};
    const auto settings = entered();
    // Only a team database has to be checked; going local must work even when the share can't be
    // reached. Any state but prepared ends here with its description, before anything is written.
    if (settings.enabled) {
        auto state = upkeep::TeamDatabaseState::unreachable;
        run_with_progress(this, "Die Team-Datenbank wird geprüft …", [&] {
            upkeep::refuse_local(to_path(settings.db_path));
            state = upkeep::look_at_team_database(to_path(settings.db_path));
        });
        if (state != upkeep::TeamDatabaseState::prepared)
            throw std::runtime_error(upkeep::describe(state) + " Bitte Shared-DB zuerst vorbereiten.");
    }
    // True only for the step from shared to local. A change from one team database to another asks
    // just the second question below, and if the first is declined the second isn't put.
    const bool leaves_team = stored_.enabled && !settings.enabled;
    if ((leaves_team && !confirm_leaving_team(stored_.db_path, this))
        || !confirm_leaving_database(app_, "Datenbank wechseln"))
        throw std::runtime_error("Die Umstellung wurde abgebrochen.");
    auto* team = app_.team();
    // An empty reason means that the change is allowed. Without a team there is nobody to object.
    if (const auto reason = team ? team->refuse_mode_change() : QString(); !reason.isEmpty())
        throw std::runtime_error(from_qt(reason));
    // The questions and checks lie above this point, so a refusal leaves both the open document
    // and the configuration as they were.
    if (auto* editor = app_.neighbour<DocumentEditorAccess>())
        editor->drop_document(); // the next database would take it for one that was never saved
    SettingsStore store(get_config_path());
    store.set_shared_db_settings(settings.enabled, settings.db_path, settings.stale_minutes, settings.mode);
    // Remembered for this mode even when the shared database is being switched off.
    store.set_setting(last_path_setting(settings.mode), settings.db_path);
    // From now on the entered values count as unchanged, so saving again does nothing.
    stored_ = settings;
    apply_soon();
    return settings.enabled ? "Shared-DB-Konfiguration gespeichert. Die Laufzeit-Umschaltung wird jetzt im "
                              "Hintergrund angewendet."
                            : "Lokaler Modus gespeichert. Die Runtime wird auf LOCAL_SINGLE aktualisiert.";
}

// The save tells what was stored first.
void TeamCard::apply_soon()
{
    QTimer::singleShot(APPLY_MS, this, guarded("team_card.apply", [this] { apply(); }));
}

void TeamCard::apply()
{
    auto* mode = app_.mode_access();
    if (!mode)
        return;
    // Only one switch runs at a time. Calls that come meanwhile just set the flag, so three of
    // them lead to one further run, which works with the latest stored settings.
    if (is_applying_) {
        applies_again_ = true;
        return;
    }
    // The database isn't switched beneath an open dialog or running work; the timer tries again
    // until both are over.
    if (QApplication::activeModalWidget() || is_work_running())
        return apply_soon();
    is_applying_ = true;
    app_.notify("Shared-DB-Konfiguration wird angewendet...", Notice::info);
    mode->apply_shared_db_runtime_settings([this](bool ok, const QString& message) {
        // Cleared before the possible next call to apply(), which would otherwise only set the
        // flag again.
        is_applying_ = false;
        // A run that was overtaken neither reports its message nor loads; the following one does
        // both.
        if (std::exchange(applies_again_, false))
            return apply();
        if (ok)
            app_.notify(message, Notice::info);
        else
            notify_warning(TITLE, message, this);
        load();
    });
}

void TeamCard::showEvent(QShowEvent* event)
{
    SettingsCard::showEvent(event);
    refresh();
}

void TeamCard::on_team_changed()
{
    // Nothing is lost while the card is hidden, because showEvent() refreshes it when it appears.
    if (isVisible())
        refresh();
}

void TeamCard::open_assistant()
{
    if (auto* team = app_.team())
        team->open_assistant(window());
    // load() instead of refresh(), so that settings written in the meantime reach the fields.
    load();
}

void TeamCard::prepare()
{
    auto* team = app_.team();
    const auto path
        = team ? team->open_preparation(window(), path_->text().trimmed(), entered().mode) : QString();
    // An empty path, also the result when there is no team, leaves the field as it is. A new one
    // goes only into the field here, so applying it is still a step of its own.
    if (!path.isEmpty())
        path_->setText(path);
    refresh();
}

// Carries the findings from the worker to the display. The state stays at missing when no path is
// entered, and the cache stays empty when there are no shared services.
struct TeamCard::Look {
    upkeep::TeamDatabaseState state = upkeep::TeamDatabaseState::missing;
    std::optional<shared_db::SharedCacheDiagnostics> cache;
};

// What lies on the share is looked at in the background; the rest is known.
void TeamCard::refresh()
{
    const auto* team = app_.team();
    const auto status = team ? team->status() : TeamStatus();
    sentence_->setText(
        status.sentence.isEmpty() ? "Dieser PC arbeitet allein, ohne Team-Datenbank." : status.sentence);
    login_->setText(status.login.isEmpty() ? "Nicht angemeldet" : status.login);
    // Without mode access a default mode stands in, so the lines below need no null checks.
    const auto mode = app_.mode_access() ? app_.mode_access()->mode() : std::make_shared<const RuntimeMode>();
    operation_->setText(operation_of(*mode));
    // Follows what is stored, not the check box, since an unsaved tick hasn't switched anything
    // on.
    to_local_->setEnabled(team && stored_.enabled);
    users_->setEnabled(mode->shared_db_enabled && mode->auth.role == "admin");
    // Follows the chosen radio button, so the panel appears as soon as checkout is selected,
    // before it is saved.
    checkout_->setVisible(entered().mode == TEAM_CHECKOUT_MODE);
    checkout_->show_summary(mode->team_checkout_summary);

    auto* services = app_.shared_services();
    // The path and the cache are taken from the widgets and services here, so that the background
    // part touches neither. Only the second function, which gets the finished result, sets
    // widgets.
    worker_.submit(
        [path = entered().db_path, cache = services ? services->read_cache() : nullptr] {
            Look look;
            if (!path.empty())
                look.state = upkeep::look_at_team_database(to_path(path));
            if (cache)
                look.cache = cache->get_diagnostics();
            return look;
        },
        [this](const Look& look) { show_look(look); });
}

void TeamCard::show_look(const Look& look)
{
    show_next_step(look.state);
    show_cache(look.cache);
}

void TeamCard::show_next_step(upkeep::TeamDatabaseState state)
{
    using State = upkeep::TeamDatabaseState;
    const auto path = path_->text().trimmed();
    // Each branch sets all parts of the box, so nothing is left over from the one before. An empty
    // text hides its label, and an empty button text hides the button and goes with an empty step.
    const auto show = [&](const QString& title, const QString& text, const QString& status,
                          const char* button = "", std::function<void()> step = {}) {
        step_title_->setText(title);
        step_text_->setText(text);
        step_text_->setVisible(!text.isEmpty());
        step_status_->setText(status);
        step_button_->setText(button);
        step_button_->setVisible(*button);
        next_step_ = std::move(step);
    };
    const auto* mode = app_.mode_access();
    const bool is_shared = mode && mode->mode()->shared_db_enabled;
    const bool waits_for_save = enabled_->isChecked() && is_changed();
    // The box is hidden in one case only: the program isn't running shared, the box is ticked with
    // unsaved changes, and the database is prepared. Then nothing but saving is left to do.
    step_->setVisible(is_shared || !waits_for_save || state != State::prepared);
    // The order matters. An active shared database comes before everything, and a missing path
    // before any state, as there was nothing to look at. A prepared database that is already
    // switched on in the stored settings needs only apply() to connect again; one that isn't must
    // be saved first.
    if (is_shared)
        show("Shared-DB ist aktiv.",
            "Die Anwendung arbeitet bereits im Shared-DB-Modus. Benutzerverwaltung und Status werden jetzt "
            "über die gemeinsame Datenbank gesteuert.",
            "Shared-DB aktiv.");
    else if (path.isEmpty())
        show("Eine Team-Datenbank kann jetzt eingerichtet werden.",
            "Nächster Schritt: Shared-DB einrichten. Starten Sie den Assistenten und wählen Sie dort den "
            "gewünschten Pfad.",
            "Noch kein Pfad für Shared-DB hinterlegt.", "Nächsten Schritt", [this] { open_assistant(); });
    else if (state == State::prepared && stored_.enabled)
        show("Die Team-Datenbank ist wieder erreichbar.", {}, "DB-Pfad: " + path, "Jetzt verbinden",
            [this] { apply(); });
    else if (state == State::prepared)
        show("Shared-DB ist vorbereitet.", "Die Datenbank ist bereit. Wenden Sie den Modus jetzt an.",
            "Bereit zur Umschaltung. DB-Pfad: " + path, "Jetzt anwenden", [this] {
                // The field can have been emptied after the button was shown, so the path is read
                // again at the click.
                if (path_->text().trimmed().isEmpty())
                    return notify_warning(TITLE, "Bitte zuerst einen Shared-DB-Pfad auswählen.", this);
                // Ticked first, because entered() reads the check box when the settings are saved.
                enabled_->setChecked(true);
                if (auto* settings = app_.neighbour<SettingsAccess>())
                    settings->save_settings();
            });
    else if (state == State::unreachable)
        show(to_qt(describe(state)), {}, "Pfad gesetzt: " + path, "Erneut prüfen", [this] { refresh(); });
    else
        show(to_qt(describe(state)),
            state == State::foreign
                ? ""
                : "Der Pfad für Shared-DB ist gesetzt. Bereiten Sie die Datenbank jetzt vor, "
                  "damit eine DB-ID erzeugt und die Umgebung initialisiert wird.",
            "Pfad gesetzt: " + path, "Shared-DB vorbereiten...", [this] { prepare(); });
}

void TeamCard::show_cache(const std::optional<shared_db::SharedCacheDiagnostics>& cache)
{
    // Shown as it stands when there is no cache. With one, local revision 12 and shared revision
    // 15 read "12 / 15".
    QStringList values{"-", "-", "-", "-", "Nicht aktiv"};
    if (cache)
        values = {to_qt(cache->db_id), to_qt(cache->cache_path),
            QString("%1 / %2").arg(cache->local_last_applied_revision).arg(cache->shared_latest_revision),
            shown_time(cache->last_sync_utc),
            cache->is_stale ? "Zwischenspeicher möglicherweise veraltet" : "Synchron"};
    for (size_t i = 0; i < cache_values_.size(); ++i)
        cache_values_[i]->setText(values[static_cast<int>(i)]);
    reset_cache_->setEnabled(cache.has_value());
    // Each refresh that finds the cache out of date opens the card and the details again, even if
    // the user folded them. Nothing folds them once the cache is current.
    if (cache && cache->is_stale) {
        set_open(true);
        set_cache_open(true);
    }
}

void TeamCard::choose_file()
{
    const auto file = QFileDialog::getOpenFileName(this, "Shared-DB auswählen", path_->text(),
        "SQLite-Datenbank (*.db *.sqlite *.sqlite3);;Alle Dateien (*.*)");
    if (file.isEmpty())
        return;
    path_->setText(file);
    // Remembered at once for the chosen mode, without waiting for a save. Whether the shared
    // database is on isn't changed by this.
    SettingsStore(get_config_path()).set_setting(last_path_setting(entered().mode), from_qt(file));
    refresh();
}

void TeamCard::test_connection()
{
    // The path in the field is tested, whether it is saved or not.
    const auto path = from_qt(path_->text().trimmed());
    database::ProbeResult probe;
    run_with_progress(
        this, "Die Verbindung wird geprüft …", [&] { probe = database::probe_shared_db(path); });
    const auto message
        = (probe.ok ? "Shared-DB-Verbindung geprüft.\n" : "Shared-DB-Verbindung fehlgeschlagen.\n")
        + to_qt(probe.message);
    // Trimmed because an empty message from the probe would leave a line break at the end.
    probe.ok ? notify_info(TITLE, message.trimmed(), this) : notify_error(TITLE, message.trimmed(), this);
}

void TeamCard::reset_cache()
{
    auto* services = app_.shared_services();
    // Without shared services there is nothing to reset, so the question isn't even asked.
    if (services
        && notify_confirm("Lesecache zurücksetzen",
            "Soll der lokale Lesecache jetzt gelöscht und neu aufgebaut werden?", this))
        services->reset_shared_read_cache([this](const SharedServices::Reset& reset) {
            const auto message = to_qt(reset.message);
            reset.ok ? notify_info("Shared-Cache", message, this)
                     : notify_error("Shared-Cache", message, this);
            // Reads the diagnostics again after a failure too, so the values show the state the
            // reset left behind.
            refresh();
        });
}

}
