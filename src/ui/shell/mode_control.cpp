/*
 * Holds the database backends and the context derived from them, and reports changes by two
 * signals: rebound when the backends were opened anew, context_changed when the context was
 * rebuilt. Applying settings, finishing the assistant and retrying a blocked start share one path:
 * reload opens the backends on a worker, returns to the thread of this object and emits rebound,
 * then finish records the event and may start a login after a short delay. Signals are left out of
 * the part that runs on the worker.
 */
#include "ui/shell/mode_control.h"

#include "database/failure_text.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "ui/contracts/mode/team_access.h"
#include "ui/widgets/dialogs/notify_choice.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QPointer>
#include <QTimer>
#include <QWidget>

namespace orvedo::ui {

namespace {

const Logger LOG("mode_control");

constexpr int LOGIN_DELAY_MS = 100;
constexpr const char* RESTART_NEEDED
    = "Shared-DB-Konfiguration gespeichert. Ein Neustart ist erforderlich, um die "
      "Umschaltung abzuschließen.\n\nDetails: ";

}

// The actions may be absent, so each use tests for null. The signal lets the header show the new
// ones.
void ModeControl::set_actions(std::shared_ptr<MultiUserActions> actions)
{
    actions_ = std::move(actions);
    emit context_changed();
}

// Reads the settings from disk, loads the mode from them and then connects, in this order, since
// the connection follows the mode. It runs on a worker thread both at the start and in reload, so
// it emits nothing; the caller has to announce the change.
std::string ModeControl::open_first_binding()
{
    SettingsStore settings(get_config_path());
    backends_.load_mode(settings.get_shared_db_settings());
    backends_.reconnect();
    return settings.problem();
}

void ModeControl::update_context(const ModeEvent& event)
{
    // The new context is built from the old one before the exchange replaces it; the old one is
    // then kept for the comparison.
    const auto former = std::exchange(context_, build_mode_context(*backends_.mode(), event, context_));
    // An event with a name is logged every time, an unnamed update only if the context changed in
    // a way worth logging.
    if (!event.name.empty() || is_worth_logging(context_, former))
        LOG.info("{}", describe(context_));
    emit context_changed();
}

void ModeControl::reconnect()
{
    // Runs on the calling thread. If it throws, neither signal is sent and the caller gets the
    // exception.
    backends_.reconnect();
    emit rebound();
    update_context();
}

void ModeControl::open_for_writing(QWidget* window)
{
    const auto now = mode();
    // Reopening is tried in two cases: the local database is read-only, or the repositories have a
    // problem although the shared database answers. With a problem and no answer the method
    // returns, as a new attempt would only make the user wait.
    if (now->local_db_read_only.empty() && (now->repository_problem.empty() || !now->shared_db_answers))
        return;
    try {
        run_with_progress(window, "Die Datenbank wird geöffnet …", [this] { backends_.reconnect(); });
    } catch (const std::exception& error) {
        // A failure is only logged here; App asks the write rules right afterwards and tells the
        // user of a refusal.
        LOG.warning("Datenbank nicht geöffnet: {}", error.what());
    }
    // The signals wait for the event loop, so the tabs do not rebind in the middle of the action
    // that asked to write. They are sent after a failed attempt too.
    QTimer::singleShot(0, this, guarded("mode_control.opened", [this] {
        emit rebound();
        update_context();
    }));
}

void ModeControl::log_out()
{
    if (!actions_)
        return;
    try {
        actions_->log_out();
    } catch (const std::exception& e) {
        // A logout that fails must not stop the change of settings that follows it.
        LOG.warning("Logout fehlgeschlagen: {}", e.what());
    }
}

// `then` gets an empty string on success and otherwise the description of the failure. It runs on
// the thread of this object, so it may show dialogs and touch widgets.
void ModeControl::reload(std::function<void(const std::string& error)> then)
{
    worker_.start([this, then = std::move(then)] {
        std::string error;
        try {
            open_first_binding();
        } catch (const std::exception& e) {
            error = database::describe_failure(e);
        }
        // Called from the worker, this is queued to the thread of this object. rebound is emitted
        // after a failure as well, because the mode may have been loaded before the connection
        // failed.
        QMetaObject::invokeMethod(this, guarded("mode_control.reload", [this, then, error] {
            emit rebound();
            then(error);
        }));
    });
}

void ModeControl::start_login()
{
    const auto mode = backends_.mode();
    // Tested when the delay is over and not when it began, so a login made in between is not asked
    // for twice. In a local mode nothing happens.
    if (actions_ && mode->shared_db_enabled && !mode->auth.logged_in())
        actions_->start_login();
}

void ModeControl::finish(const ModeEvent& event, bool with_login)
{
    update_context(event);
    // The delay lets the handlers of the new context finish before the login appears.
    if (with_login)
        QTimer::singleShot(LOGIN_DELAY_MS, this, guarded("login", [this] { start_login(); }));
}

// `done` is called later, from the event loop. A failed reload gives false and a text that asks
// for a restart, with the cause at its end.
void ModeControl::apply_shared_db_runtime_settings(Done done)
{
    log_out();
    reload([this, done = std::move(done)](const std::string& error) {
        if (!error.empty()) {
            LOG.warning("Shared-DB Apply fehlgeschlagen: {}", error);
            finish({"MODE_SWITCH_REQUESTED", "failed", "Runtime-Apply fehlgeschlagen: " + error,
                       "mode_switch_failed"},
                false);
            done(false, RESTART_NEEDED + to_qt(error));
            return;
        }
        // A reload without an exception is not yet a success: the mode reached decides over the
        // result, the message and whether a login follows.
        const auto applied = describe_applied_mode(*backends_.mode(), backends_.database().db_path);
        finish({"MODE_SWITCH_REQUESTED", applied.ok ? "success" : "failed", applied.transition_reason,
                   applied.ok ? "mode_switch_requested" : "mode_switch_failed"},
            applied.start_login);
        done(applied.ok, to_qt(applied.message));
    });
}

void ModeControl::on_runtime_assistant_completed()
{
    log_out();
    reload([this](const std::string& error) {
        if (!error.empty())
            LOG.warning("Assistenten-Apply fehlgeschlagen: {}", error);
        // The event depends on the mode the settings ask for, not on the one reached. A failed
        // reload is only logged, and the same event is still recorded.
        const bool joined = requested_mode(backends_.mode()->settings).user_mode == "multi_user";
        finish(joined ? ModeEvent{"JOIN_SUCCEEDED", "success", "Team-Verbindung/Assistent abgeschlossen.",
                   "join_succeeded"}
                      : ModeEvent{"ASSISTANT_COMPLETED", "success", "Assistent abgeschlossen.",
                          "assistant_completed"},
            true);
    });
}

// Returns without a dialog if the start is not blocked or the window is null. Only the choice of
// the logs goes round the loop and asks again; the others leave it.
void ModeControl::show_startup_block(QWidget* window, const std::function<void(const QString&)>& open_folder)
{
    enum Choice { again, assistant, logs, cancel };
    // The window can be deleted while the dialog is open or while the worker connects, so it is
    // tested before each round and again in the callback.
    const QPointer alive(window);
    auto* team = dynamic_cast<TeamAccess*>(actions_.get());
    while (alive && is_startup_blocked(*backends_.mode())) {
        switch (notify_choice(
            backends_.mode()->shared_db_is_damaged ? "Datenbank beschädigt" : "Shared-Live nicht erreichbar",
            startup_block_text(*backends_.mode()),
            {"Wiederholen", "Assistent öffnen", "Logs öffnen", "Abbrechen"}, window)) {
        case again:
            // Leaves the loop while the worker connects. If the start is still blocked the
            // callback opens the dialog anew, so repeated attempts do not nest.
            return connect_again([this, alive, open_folder] {
                if (alive)
                    show_startup_block(alive, open_folder);
            });
        case assistant:
            if (team)
                team->open_assistant(window, AssistantStart::join_team);
            return;
        case logs:
            open_folder(to_qt(get_logs_root()));
            break;
        default:
            return;
        }
    }
}

void ModeControl::connect_again(const std::function<void()>& still_blocked)
{
    // The error text is ignored because the state after the attempt decides.
    reload([this, still_blocked](const std::string&) {
        const auto now = backends_.mode();
        const bool blocked = is_startup_blocked(*now);
        finish({"STARTUP_SHARED_CONNECT_ATTEMPT", blocked ? "failed" : "success",
                   blocked ? "Shared-Live-Start bleibt blockiert: " + now->shared_db_startup_blocked_reason
                           : "Shared-Live-Start wurde nach Verbindungsprüfung aktiviert.",
                   blocked ? "startup_shared_connect_failed" : "startup_shared_connect_success"},
            !blocked);
        // Comes after finish, so header and tabs already show the new state when the dialog
        // returns. A login is planned only if the block is gone.
        if (blocked)
            still_blocked();
    });
}

QString startup_block_text(const RuntimeMode& mode)
{
    const auto path = trimmed(mode.shared_db_path);
    // Damage takes precedence over an unreachable database, since checking the network would not
    // help there. In the other text an empty path is shown as "-" and an empty reason as "nicht
    // erreichbar".
    if (mode.shared_db_is_damaged)
        return "Die Team-Datenbank ist beschädigt. Solange sie fehlt, kann nichts gespeichert "
               "werden.\n\nPfad: "
            + to_qt(path)
            + "\n\nBitte lassen Sie die Datei aus der letzten Datensicherung dieses Ordners "
              "wiederherstellen.";
    const auto& reason = mode.shared_db_startup_blocked_reason;
    return "Die konfigurierte Shared-Datenbank ist derzeit nicht erreichbar.\n"
           "Solange sie fehlt, kann nichts gespeichert werden.\n\n"
           "Pfad: "
        + to_qt(path.empty() ? "-" : path) + "\nGrund: " + to_qt(reason.empty() ? "nicht erreichbar" : reason)
        + "\n\nBitte Netzwerkpfad/Verbindung prüfen.";
}

}
