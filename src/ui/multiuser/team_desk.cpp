/*
 * Turns team actions from the user interface into work on a shared database: logging in and out,
 * taking, committing and giving back a working copy, holding the right to write, and noticing when
 * the connection changes. Work on the share runs as a task behind a progress dialog or on a
 * worker; it changes the runtime mode, which is then read afresh to choose messages and refresh
 * the window. Login comes before everything else, and is_asking_ keeps the timers quiet while its
 * dialogs are open. Leaving a database first settles unsaved input, then the checkout, and only
 * then the session.
 */
#include "ui/multiuser/team_desk.h"

#include "database/failure_text.h"
#include "database/silent_share.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/store/document_copies.h"
#include "sales/store/sales_repository.h"
#include "shared_db/roles.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/multiuser/account_dialogs.h"
#include "ui/multiuser/conflict_dialog.h"
#include "ui/multiuser/recovery_dialog.h"
#include "ui/multiuser/setup_assistant.h"
#include "ui/multiuser/share_progress.h"
#include "ui/multiuser/user_admin.h"
#include "ui/shell/main_window.h"
#include "ui/shell/start/newer_copies.h"
#include "ui/shell/team_sentence.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QApplication>
#include <QPointer>
#include <algorithm>
#include <future>

namespace orvedo::ui {

namespace {

const Logger LOG("team_desk");

// The connection is looked at every five seconds, the login only once a minute.
constexpr int LOOK_MS = 5'000;
constexpr int SESSION_MS = 60'000;
// Also limits the look at a checkout and release_write_access(), not only the end of the program.
constexpr std::chrono::milliseconds LONGEST_GOODBYE(4'000);
constexpr std::chrono::milliseconds SHORT_GOODBYE(500); // when the share is known to hang
// Changing the user may wait longer than closing the program does: 20 seconds against 4.
constexpr std::chrono::milliseconds LONGEST_LOGOUT(20'000);
constexpr std::chrono::minutes LONGEST_CHECKOUT(10);
constexpr const char* TITLE = "Shared-DB";
constexpr const char* CHECKOUT_TITLE = "Team Checkout";

// What the user reads while an action runs.
constexpr struct ProgressText {
    CheckoutAction action;
    const char* title;
    // Rows without a second sentence fall back to this empty text.
    const char* text = "";
} PROGRESS[] = {
    {CheckoutAction::acquire, "Checkout wird angefordert …"},
    {CheckoutAction::release, "Checkout wird freigegeben …",
        "Die lokale Writer-Session wird sauber abgeschlossen und zurück in den Team-Status überführt."},
    {CheckoutAction::sync, "Arbeitskopie wird synchronisiert …",
        "Der aktuelle Team-Stand wird in die lokale Arbeitskopie übernommen. Bitte warten …"},
    {CheckoutAction::commit, "Änderungen werden zurückgeschrieben …",
        "Lokale Änderungen werden in die Team-Basis übertragen. Bitte warten …"},
    {CheckoutAction::resume, "Checkout wird fortgesetzt …"},
    {CheckoutAction::retry_commit, "Änderungen werden zurückgeschrieben …"},
    {CheckoutAction::abort, "Checkout wird verworfen …"},
    {CheckoutAction::force_takeover, "Checkout wird übernommen …",
        "Der verwaiste/fremde Checkout wird administrativ übernommen und lokal neu gebunden."},
};

// The checkout summary counts only in checkout mode; in any other mode its dirty flag is ignored.
bool has_open_changes(const RuntimeMode& mode)
{
    return current_operating_mode(mode) == TEAM_CHECKOUT_MODE && mode.team_checkout_summary.is_dirty();
}

// Holding the lock and having changes are separate questions: a clean working copy still keeps its
// lock until it is given back.
bool holds_checkout(const RuntimeMode& mode)
{
    return current_operating_mode(mode) == TEAM_CHECKOUT_MODE && mode.team_checkout_summary.lock_owned;
}

// Changes go home to the place from which their copy was taken, whatever PC it is on by now.
QString way_home(const RuntimeMode& mode)
{
    return "\n\nLiegt die Team-Datenbank jetzt woanders, etwa auf einem neuen PC? Dann machen Sie ihren "
           "Ordner bitte wieder unter dem früheren Pfad erreichbar, mit demselben Laufwerksbuchstaben oder "
           "denselben Namen von PC und Freigabe:\n"
        + to_qt(mode.shared_db_path);
}

// A form that saves can stand before the window.
QWidget* front_of(QWidget* window)
{
    // Without a modal dialog the window itself becomes the parent.
    auto* dialog = QApplication::activeModalWidget();
    return dialog ? dialog : window;
}

}

// Both sessions are shared pointers because the tasks take copies of them: a call that is still
// waiting for the share keeps its session alive, even when this object has gone.
TeamDesk::TeamDesk(App& app)
    : app_(app), control_(app.mode_control()), session_(std::make_shared<TeamSession>(control_.backends())),
      checkout_(std::make_shared<CheckoutSession>(control_.backends()))
{
    // The report is posted instead of handled on the spot, so lose_write() runs later through the
    // dispatcher and not inside the session call that noticed the loss.
    session_->on_write_lost
        = [this] { dispatcher_.post(guarded("team.write_lost", [this] { lose_write(); })); };
    // The thread that constructs the desk counts as the window thread, so construction has to
    // happen there. Other threads may open any path; the window thread may open only those that
    // answer, since waiting for a dead share would freeze the display.
    database::set_may_open([&backends = control_.backends(), window = std::this_thread::get_id()](
                               const std::filesystem::path& path) {
        return std::this_thread::get_id() != window || backends.answers(path);
    });
    connect(&look_timer_, &QTimer::timeout, this, guarded("team.look", [this] { look(); }));
    connect(&session_timer_, &QTimer::timeout, this, guarded("team.session", [this] { check_in(); }));
    look_timer_.start(LOOK_MS);
    session_timer_.start(SESSION_MS);
}

TeamDesk::~TeamDesk()
{
    // The hook refers to the backends and would otherwise stay installed after the desk has gone.
    database::set_may_open({});
}

// Without a login every action is refused, logout included. The rights to write follow from the
// role and the read-only flag, while the checkout actions mostly follow the capabilities already
// worked out in the mode.
bool TeamDesk::is_enabled(MultiUserAction action) const
{
    // This is a snapshot: later changes show up only through a new call of mode(). Methods that
    // compare before and after rely on that.
    const auto now = mode();
    const auto& auth = now->auth;
    if (!auth.logged_in())
        return false;
    const auto& offered = now->team_checkout_capabilities;
    const bool reader = now->shared_db_read_only;
    switch (action) {
    case MultiUserAction::request_write_access:
        return reader && shared_db::meets_role(auth.role, "editor");
    case MultiUserAction::release_write_access:
        return !reader;
    case MultiUserAction::force_write_access:
        return reader && shared_db::meets_role(auth.role, "admin");
    case MultiUserAction::request_checkout:
        // One button serves both cases; run() uses the same test to choose between resuming and
        // acquiring.
        return offered.can_acquire_checkout || may_resume_checkout(*now);
    case MultiUserAction::release_checkout:
        return offered.can_release_checkout;
    case MultiUserAction::sync_workspace:
        return offered.can_sync_workspace;
    case MultiUserAction::commit_changes:
        return offered.can_commit;
    case MultiUserAction::open_recovery:
        return offered.can_open_recovery;
    case MultiUserAction::force_takeover:
        return offered.can_force_takeover;
    case MultiUserAction::logout:
        return true;
    }
    return false;
}

void TeamDesk::run(MultiUserAction action)
{
    switch (action) {
    case MultiUserAction::request_write_access:
        return request_write();
    case MultiUserAction::release_write_access:
        // The task copies the session pointer and not this, as it runs away from the window's
        // thread.
        return change_write_right(
            "Schreibrecht wird freigegeben …", [session = session_] { return session->release_write(); });
    case MultiUserAction::force_write_access:
        return force_write();
    case MultiUserAction::request_checkout:
        // A checkout that can be picked up again goes first; a new one is requested only when
        // there is none to resume.
        return run_checkout(may_resume_checkout(*mode()) ? CheckoutAction::resume : CheckoutAction::acquire);
    case MultiUserAction::release_checkout:
        return run_checkout(CheckoutAction::release);
    case MultiUserAction::sync_workspace:
        return run_checkout(CheckoutAction::sync);
    case MultiUserAction::commit_changes:
        return run_checkout(CheckoutAction::commit);
    case MultiUserAction::open_recovery:
        return open_recovery();
    case MultiUserAction::force_takeover:
        return take_checkout_over();
    case MultiUserAction::logout:
        return change_user();
    }
}

// Checkout

void TeamDesk::run_checkout(CheckoutAction action)
{
    // Who has typed something without a working copy takes one in order to save it.
    const bool is_to_write = action == CheckoutAction::acquire || action == CheckoutAction::resume;
    // The other actions replace or close the copy under the open document, so unsaved input has to
    // be settled first. A refusal stops the action before anything has been touched.
    if (!is_to_write && !confirm_leaving_database(app_, CHECKOUT_TITLE))
        return;
    if (action == CheckoutAction::abort
        && !notify_confirm("Checkout verwerfen",
            "Soll der lokale Checkout verworfen werden?\n\nLokale nicht übernommene Änderungen gehen dabei "
            "verloren.",
            &app_, {.loses_data = true}))
        return;
    // The commit is tried again only once every conflict has a chosen side; cancelling or failing
    // there leaves the checkout as it is.
    if (action == CheckoutAction::retry_commit && !settle_conflicts())
        return;
    const bool done = run_behind_progress(action);
    // What is open was stored in the copy that has gone: saving it again would meet the team's document.
    if (auto* editor = app_.neighbour<DocumentEditorAccess>();
        done && editor && action == CheckoutAction::abort)
        editor->drop_document();
}

// True means that nothing stands in the way of another commit: either there were no conflicts, or
// the choices have been stored. Cancelling and errors both give false, but only an error shows a
// message.
bool TeamDesk::settle_conflicts()
{
    constexpr const char* PROGRESS_TITLE = "Änderungen werden verglichen …";
    try {
        // Reading the conflicts and storing the choices are two separate calls, so no task waits
        // on the share while the user makes up his mind.
        const auto conflicts = ask_share_with_progress(
            &app_, PROGRESS_TITLE, [checkout = checkout_] { return checkout->list_conflicts(); },
            LONGEST_CHECKOUT);
        if (conflicts.empty())
            return true;
        const auto sides = ask_sides(&app_, conflicts);
        // Nothing has been stored up to here, so leaving the dialog has no effect on the copy.
        if (!sides)
            return false;
        ask_share_with_progress(
            &app_, PROGRESS_TITLE,
            [checkout = checkout_, chosen = *sides] { checkout->settle_conflicts(chosen); },
            LONGEST_CHECKOUT);
        // What is open may be the version that was not chosen.
        if (auto* editor = app_.neighbour<DocumentEditorAccess>();
            editor && std::ranges::find(*sides, team_checkout::Side::team) != sides->end())
            editor->drop_document();
        return true;
    } catch (const std::exception& error) {
        notify_warning(CHECKOUT_TITLE, to_qt(database::describe_failure(error)), &app_);
        return false;
    }
}

// Runs the action, refreshes the window, then shows the result, so the messages appear over the
// new state. The return value belongs to this run alone: when show_outcome() starts a retry after
// conflicts, its success is not reflected here.
bool TeamDesk::run_behind_progress(CheckoutAction action, const std::string& reason)
{
    // The row is used without checking that it was found, so each action passed in needs an entry
    // in PROGRESS.
    const auto& progress = *std::ranges::find(PROGRESS, action, &ProgressText::action);
    const auto answer = ask_team(
        progress.title, [checkout = checkout_, action, reason] { return checkout->run(action, reason); },
        LONGEST_CHECKOUT, progress.text);
    tell_all();
    show_outcome(CHECKOUT_TITLE, answer);
    app_.documents_changed(); // the copy is another one now
    return answer.ok;
}

void TeamDesk::take_checkout_over()
{
    // Closing the question without a reason cancels the takeover; an action that needs no reason
    // passes an empty one.
    if (const auto reason = ask_takeover_reason(&app_))
        run_behind_progress(CheckoutAction::force_takeover, from_qt(*reason));
}

// Brings the mode up to date before a decision about the checkout. The result tells whether the
// changes could be counted just now, not whether there are any; false means that the summary may
// be out of date.
bool TeamDesk::look_at_checkout()
{
    using Look = CheckoutSession::Look;
    const bool answered = mode()->shared_db_answers;
    // These values remain when the call fails: nothing new was seen, and the count is not known.
    std::pair found(Look::same, false);
    try {
        found = ask_share_with_progress(
            &app_, "Der Checkout wird geprüft …",
            [session = session_, checkout = checkout_] {
                session->look();
                // A hanging share ends the task early, before the checkout is touched.
                if (session->share_hangs())
                    return std::pair(Look::same, false);
                // Counting has its own statement because the order of two calls inside the pair
                // would not be fixed; this way it comes before the look.
                const bool is_counted = checkout->count_changes();
                return std::pair(checkout->look(), is_counted);
            },
            LONGEST_GOODBYE);
    } catch (const std::exception& error) {
        LOG.warning("Checkout nicht geprüft: {}", error.what());
    }
    const auto [look, is_known] = found;
    // A new binding, or a database that did not answer before and does now, means that the lists
    // have to be read again. Otherwise refreshing the context is enough.
    if (look == Look::rebound || (!answered && mode()->shared_db_answers))
        tell_all();
    else
        control_.update_context();
    return is_known;
}

void TeamDesk::open_recovery()
{
    // The choices in the dialog depend on the state of the checkout, so that is refreshed first.
    // Whether the count succeeded does not matter here.
    look_at_checkout();
    const auto now = mode();
    if (!has_way_out(*now)) {
        const auto& summary = now->team_checkout_summary;
        // The most specific text wins: the blocking reason, then the state reason, then the
        // general sentence.
        return notify_warning(CHECKOUT_TITLE,
            to_qt(text_or(text_or(summary.blocking_reason, summary.state_reason),
                "Recovery ist im aktuellen Checkout-Zustand nicht verfügbar.")),
            &app_);
    }
    const auto wanted = ask_recovery(&app_, *now);
    // A takeover needs a reason from the user and has its own path; the other choices go through
    // run_checkout() and its questions.
    if (wanted == CheckoutAction::force_takeover)
        take_checkout_over();
    else if (wanted)
        run_checkout(*wanted);
}

bool TeamDesk::may_close()
{
    return leave_checkout("Beenden", "Nicht beenden");
}

// Decides whether the user may leave while holding a checkout; true lets the caller go on. Each
// pass looks at the checkout again and asks what fits: unreachable database, waiting changes, or a
// clean copy. For example, a successful commit leads to the question for a clean copy, or straight
// out if the checkout is gone, while a failed one leads back to the question about the changes.
bool TeamDesk::leave_checkout(const QString& leave, const QString& stay)
{
    if (!holds_checkout(*mode()) || !shared_db::meets_role(mode()->auth.role, "editor"))
        return true;
    // What was chosen may fail, or end at another question: then it is asked again, as things stand by then.
    for (;;) {
        look_at_checkout();
        const auto now = mode();
        if (!holds_checkout(*now))
            return true;
        // Without the database neither writing back nor giving back is possible. A clean copy
        // therefore leaves without a question, and waiting changes only need the user's agreement
        // to stay on this PC.
        if (!now->shared_db_answers)
            return !has_open_changes(*now)
                || notify_confirm(CHECKOUT_TITLE,
                    "Ihre Änderungen bleiben auf diesem PC; „Zurückschreiben“ geht erst, wenn er die "
                    "Team-Datenbank wieder unter diesem Pfad erreicht:\n"
                        + to_qt(now->shared_db_path),
                    &app_, {.kind = NoticeKind::info, .ok_text = leave, .cancel_text = stay});
        if (has_open_changes(*now)) {
            const auto answer = notify_question(CHECKOUT_TITLE,
                to_qt(team_sentence(*now)) + "\n\nWas soll mit den Änderungen geschehen?", &app_,
                {.yes = "Zurückschreiben", .no = "Auf diesem PC lassen", .cancel = stay});
            // Here "no" means leaving with the changes kept on this PC, and "cancel" means
            // staying.
            if (answer != Answer::yes)
                return answer == Answer::no;
            run_behind_progress(CheckoutAction::commit); // what is typed was asked about before
            continue;
        }
        const auto answer = notify_question(CHECKOUT_TITLE,
            "Möchten Sie die Arbeitskopie mitnehmen? Solange kann kein Kollege eine holen.", &app_,
            {.yes = "Mitnehmen", .no = "Zurückgeben", .cancel = stay});
        // The buttons have other meanings than above: "yes" leaves with the copy, "no" gives it
        // back first, "cancel" stays.
        if (answer != Answer::no)
            return answer == Answer::yes;
        const auto given_back = give_back_checkout();
        if (given_back.ok)
            return true;
        notify_warning(CHECKOUT_TITLE, to_qt(given_back.message), &app_);
    }
}

// Gives the checkout back without asking. A copy with open changes is kept and still answers ok,
// so ok does not prove that anything was released. Failures are logged and returned; showing them
// is up to the caller.
TeamSession::Answer TeamDesk::give_back_checkout()
{
    TeamSession::Answer answer{true};
    if (!holds_checkout(*mode()) || has_open_changes(*mode()))
        return answer;
    try {
        answer = ask_share_with_progress(&app_, "Checkout wird freigegeben …",
            [checkout = checkout_] { return checkout->run(CheckoutAction::release); });
    } catch (const std::exception& error) {
        answer = {false, database::describe_failure(error)};
    }
    if (!answer.ok)
        LOG.warning("Checkout nicht freigegeben: {}", answer.message);
    return answer;
}

// Login

void TeamDesk::start_login()
{
    // The dialogs below run their own event loops, in which a timer or a posted call can arrive
    // here again. The flag turns such a second login away and also pauses look() and check_in().
    if (std::exchange(is_asking_, true))
        return;
    // The program can be closed from inside these dialogs and take this object with it. No member
    // may be touched afterwards until the pointer has been checked.
    const QPointer<TeamDesk> alive(this);
    const auto has_users = open_accounts();
    // The answer has three states: empty means that the login is over because the program ends or
    // another database was chosen, false means that the first administrator has to be created, and
    // true leads directly to the login.
    const bool logged_in = has_users && (*has_users || ask_for_first_admin()) && ask_for_login();
    if (!alive)
        return;
    is_asking_ = false;
    if (logged_in)
        greet();
}

void TeamDesk::log_in_again(const QString& title, const QString& reason, NoticeKind kind)
{
    if (std::exchange(is_asking_, true)) // the message may stay open for hours
        return;
    const QPointer<TeamDesk> alive(this);
    (kind == NoticeKind::info ? notify_info : notify_warning)(title, reason, &app_);
    if (!alive)
        return;
    // start_login() sets the flag itself and would return at once if it were still set.
    is_asking_ = false;
    start_login();
}

// Repeats until the accounts are open or the user has chosen a way out. Every round tries the
// share first, so "try again" simply means another pass.
std::optional<bool> TeamDesk::open_accounts()
{
    for (;;) {
        QString problem;
        try {
            return ask_share_with_progress(&app_, "Team-Datenbank wird geöffnet …", [session = session_] {
                session->open();
                return session->has_users();
            });
        } catch (const std::exception& error) {
            LOG.warning("Shared-DB Auth-Services konnten nicht initialisiert werden: {}", error.what());
            problem = to_qt(database::describe_failure(error));
        }
        auto text = "Die Team-Datenbank kann nicht geöffnet werden.\n\nPfad: " + to_qt(session_->db_path())
            + "\nGrund: " + problem;
        // Shown only in checkout mode, where the changes lie in a local copy that does not depend
        // on the share.
        if (current_operating_mode(*mode()) == TEAM_CHECKOUT_MODE)
            text += "\n\nWas Sie in einem Checkout geändert haben, ist auf diesem PC sicher.";
        // The changes that wait are opened first; leaving them is refused.
        if (const auto answer = offer_open_checkout()) {
            // Working offline counts as having users, so the login follows and no first
            // administrator is asked for.
            if (answer == Answer::yes)
                return true;
            // If closing is refused, the loop goes on and tries the connection again.
            if (answer == Answer::cancel && end_program())
                return {};
            continue;
        }
        const auto answer = notify_question(
            TITLE, text, &app_, {.yes = "Erneut versuchen", .no = "Assistent öffnen", .cancel = "Beenden"});
        // "Cancel" tries to end the program and "no" opens the assistant; either one leaves the
        // loop only if it succeeds. "Yes" makes the condition false and so tries again.
        if (answer == Answer::cancel ? end_program() : answer == Answer::no && choose_other_database())
            return {};
    }
}

// No value means that there is nothing to offer: another mode, no open checkout, or a search that
// failed. The caller then asks its general question.
std::optional<Answer> TeamDesk::offer_open_checkout()
{
    if (current_operating_mode(*mode()) != TEAM_CHECKOUT_MODE)
        return std::nullopt;
    std::optional<team_checkout::OpenCheckout> open;
    try {
        open = ask_share_with_progress(&app_, "Ihr Checkout wird gesucht …",
            [checkout = checkout_] { return checkout->find_open_checkout(); });
    } catch (const std::exception& error) {
        LOG.warning("Kein offener Checkout gefunden: {}", error.what());
    }
    if (!open)
        return std::nullopt;
    // Three wordings by count: 0 mentions only the copy, 1 uses the singular, and 4 gives "4
    // Änderungen".
    const auto waiting = open->waiting_changes == 0 ? QString("Ihre Arbeitskopie liegt auf diesem PC.")
        : open->waiting_changes == 1
        ? QString("1 Änderung von Ihnen wartet auf diesem PC.")
        : QString("%1 Änderungen von Ihnen warten auf diesem PC.").arg(open->waiting_changes);
    const auto answer = notify_question(CHECKOUT_TITLE,
        "Die Team-Datenbank ist nicht erreichbar. " + waiting
            + "\n\nSie können damit weiterarbeiten und alles zurückschreiben, sobald Sie wieder mit der "
              "Firma verbunden sind."
            + way_home(*mode()),
        &app_, {.yes = "Weiterarbeiten", .no = "Erneut verbinden", .cancel = "Beenden"});
    // Only agreement switches the session to the accounts database that belongs to the checkout;
    // the other answers leave it untouched.
    if (answer == Answer::yes)
        session_->open_offline(open->accounts_db);
    return answer;
}

// True when the program binds another one, and asks for the login itself.
bool TeamDesk::choose_other_database()
{
    // The flag is read as soon as the assistant returns. Closing the assistant without completing
    // it leaves the flag false, and open_accounts() asks again.
    bool is_chosen = false;
    open_start_assistant(&app_, AssistantStart::join_team, [&] {
        is_chosen = true;
        control_.on_runtime_assistant_completed();
    });
    return is_chosen;
}

bool TeamDesk::ask_for_first_admin()
{
    // The dialog is given this function to do the saving. An empty text means success, any other
    // is the message for the user.
    const auto create = [this](const NewAccount& account) -> QString {
        try {
            ask_share_with_progress(&app_, "Benutzer wird angelegt …",
                [session = session_, name = from_qt(account.username),
                    display_name = from_qt(account.display_name), password = from_qt(account.password)] {
                    session->create_first_admin(name, display_name, password);
                });
            return {};
        } catch (const std::exception& error) {
            return "Erstadmin konnte nicht angelegt werden:\n" + to_qt(database::describe_failure(error));
        }
    };
    // Without a first administrator nobody could log in, so closing the dialog leads to ending the
    // program; if that is refused, the dialog comes back.
    while (!ask_first_admin(&app_, create))
        if (end_program())
            return false;
    return true;
}

bool TeamDesk::ask_for_login()
{
    const auto log_in = [this](const QString& username, const QString& password) -> QString {
        try {
            // The mode is read here, on the window's side, and the task gets the checkout only in
            // checkout mode.
            const auto answer = ask_share_with_progress(&app_, "Anmeldung wird geprüft …",
                [session = session_, name = from_qt(username), password = from_qt(password),
                    checkout = current_operating_mode(*mode()) == TEAM_CHECKOUT_MODE ? checkout_ : nullptr] {
                    if (session->is_offline() && !checkout->find_open_checkout())
                        session->open(); // the firm is within reach again
                    auto checked = session->log_in(name, password);
                    // Only a successful login touches the checkout: offline the local copy is
                    // continued, with a connection its state is refreshed.
                    if (checked.ok && checkout)
                        session->is_offline() ? checkout->continue_offline() : checkout->refresh();
                    return checked;
                });
            return answer.ok ? QString() : to_qt(answer.message);
        } catch (const std::exception& error) {
            return "Login konnte nicht geprüft werden:\n" + to_qt(database::describe_failure(error));
        }
    };
    // The names are read anew on each round. If that fails the list stays empty, but the login is
    // still offered.
    for (;;) {
        QStringList users;
        try {
            for (const auto& name : ask_share_with_progress(&app_, "Benutzer werden gelesen …",
                     [session = session_] { return session->user_names(); }))
                users << to_qt(name);
        } catch (const std::exception& error) {
            LOG.warning("Benutzerliste nicht gelesen: {}", error.what());
        }
        if (ask_login(&app_, users, log_in))
            return true;
        if (end_program())
            return false;
    }
}

// Runs after each successful login, in a fixed order: refresh the window, pick up the checkout,
// compare invoices, and last ask for a new password. The login data is copied first, so later
// changes of the mode do not affect these steps.
void TeamDesk::greet()
{
    const auto auth = mode()->auth;
    tell_all({"LOGIN_SUCCEEDED", "success", "Anmeldung erfolgreich für " + auth.user_name + ".",
        "login_succeeded"});
    if (may_resume_checkout(*mode()))
        run_behind_progress(CheckoutAction::resume);
    else if (const auto note = session_->is_offline() ? checkout_->take_age_note() : ""; !note.empty())
        notify_info(CHECKOUT_TITLE, to_qt(note), &app_);
    look_for_lost_invoices();
    if (!auth.must_change_password)
        return;
    const auto submit = [&](const QString& password) -> QString {
        try {
            ask_share_with_progress(
                &app_, "Passwort wird gespeichert …", [session = session_, auth, text = from_qt(password)] {
                    // The account id is kept as text in the login data and has to be turned into a
                    // number here.
                    session->users()->set_password(std::stoll(auth.user_id), text, false, auth.session_id);
                });
            return {};
        } catch (const std::exception& error) {
            return to_qt(database::describe_failure(error));
        }
    };
    // The reminder is cleared in the mode only after the new password has been stored; whoever
    // closes the dialog keeps it.
    if (ask_new_password(&app_, "Passwort wurde zurückgesetzt. Bitte zeitnah neues Passwort setzen.", submit))
        control_.backends().change([](RuntimeMode& now) { now.auth.must_change_password = false; });
}

// The team's folder may have been put back from a backup.
void TeamDesk::look_for_lost_invoices()
{
    // Asked again each time instead of being kept, because taking a checkout can bind another
    // repository.
    const auto bound = [this] { return control_.backends().repositories().sales_repo(); };
    const auto repository = bound();
    if (!repository || !repository->shared_mode())
        return;
    // Prepares writing only when the user really wants to take the invoices over: requests a
    // checkout if one is on offer, then checks the right to write. A null result means that
    // nothing may be stored.
    const auto store_for_writing = [&] {
        if (is_enabled(MultiUserAction::request_checkout)) // only a working copy takes them
            run(MultiUserAction::request_checkout);
        return app_.ensure_shared_db_write_allowed("Rechnungen übernehmen", &app_) ? bound() : nullptr;
    };
    try {
        const auto lost = ask_share_with_progress(&app_, "Rechnungen werden verglichen …", [repository] {
            // The team database is accepted at this point only if no invoice is missing. Otherwise
            // the finding stays open, and the next login compares again.
            auto found = sales::find_lost_invoices(*repository);
            if (found.empty())
                sales::accept_team_database(*repository);
            return found;
        });
        if (lost.empty())
            return;
        // Below this role the user is only told about the gap, and nothing is changed.
        if (!shared_db::meets_role(mode()->auth.role, "approver"))
            return notify_warning(TITLE,
                "In der Team-Datenbank fehlen Rechnungen, die an diesem PC ausgestellt wurden. Ein "
                "Administrator kann sie übernehmen: Bitte melden Sie sich hier mit seinem Konto an, bevor "
                "jemand eine neue Rechnung schreibt.",
                &app_);
        if (offer_lost_invoices(&app_, *repository, lost, store_for_writing))
            app_.documents_changed();
    } catch (const std::exception& error) {
        LOG.warning("Rechnungen nicht verglichen: {}", error.what());
    }
}

// True means that the program is closing, or that the window has already gone during the call.
// Callers have to return at once then, without using this object.
bool TeamDesk::end_program()
{
    const QPointer<App> alive(&app_);
    return app_.close() || !alive;
}

void TeamDesk::change_user()
{
    // Both questions come before the logout because writing back and giving back still need the
    // session. A refusal at either leaves the user logged in.
    if (!confirm_leaving_database(app_, "Abmelden") || !leave_checkout("Abmelden", "Nicht abmelden"))
        return;
    end_session();
    tell_all({"LOGOUT_REQUESTED", "success", "Abgemeldet.", "logout_requested"});
    start_login();
}

// Nobody could take a working copy along until an administrator helps.
void TeamDesk::log_out()
{
    // Its failure is only logged, so a checkout that cannot be returned does not prevent the
    // logout.
    give_back_checkout();
    end_session();
}

void TeamDesk::end_session()
{
    try {
        // A share already known to hang gets half a second instead of twenty.
        ask_share_with_progress(
            &app_, "Abmeldung …", [session = session_] { session->log_out(); },
            session_->share_hangs() ? SHORT_GOODBYE : LONGEST_LOGOUT);
    } catch (const std::exception& error) {
        LOG.warning("Abmeldung ohne Team-Datenbank: {}", error.what());
        // When the team database cannot be told, the login is cleared in the mode, so this program
        // treats the user as logged out in any case.
        control_.backends().change([](RuntimeMode& now) { shared_db::clear_login(now.auth); });
    }
}

// A share that hangs must not keep the program open.
void TeamDesk::shut_down()
{
    // With the timers stopped, no new look or check starts during the farewell.
    look_timer_.stop();
    session_timer_.stop();
    // The logout runs as a task of its own and is waited for only briefly: 4 seconds, or half a
    // second if the share is known to hang.
    auto farewell = ask_share([session = session_] { session->log_out(); });
    if (farewell.wait_for(session_->share_hangs() ? SHORT_GOODBYE : LONGEST_GOODBYE)
        != std::future_status::ready)
        return LOG.warning("Die Team-Datenbank antwortet nicht; das Programm endet ohne Abmeldung.");
    try {
        // Fetching the result brings an exception from the task over here, where it is only
        // logged; the program ends anyway.
        farewell.get();
    } catch (const std::exception& error) {
        LOG.warning("Abmeldung beim Beenden fehlgeschlagen: {}", error.what());
    }
}

// Right to write

TeamSession::Answer TeamDesk::ask_team(const QString& progress,
    const std::function<TeamSession::Answer()>& work, std::chrono::milliseconds longest, const QString& text)
{
    auto* front = front_of(&app_);
    try {
        return ask_share_with_progress(front, progress, work, longest, text);
    } catch (const std::exception& error) {
        LOG.warning("{}: {}", from_qt(progress), error.what());
        // The look comes first because the sentence depends on it: if the database still answers,
        // the error itself is described, otherwise the state of the connection is.
        run_with_progress(front, "Die Verbindung wird geprüft …", [this] { session_->look(); });
        return {false,
            mode()->shared_db_answers
                ? "Die Team-Datenbank antwortet nicht wie erwartet: " + database::describe_failure(error)
                : team_sentence(*mode())};
    }
}

// A single answer can bring several messages: success, then notes, then either the conflicts or
// the failure.
void TeamDesk::show_outcome(const char* title, const TeamSession::Answer& answer)
{
    auto* front = front_of(&app_);
    if (answer.ok)
        app_.notify(to_qt(answer.message), Notice::ok);
    if (!answer.notes.empty()) {
        notify_info(title, "Bitte beachten Sie:\n\n- " + to_qt(join(answer.notes, "\n- ")), front);
        // The notes are marked as read only after their message has been shown, and on the worker
        // so that nobody waits for it.
        worker_.submit([checkout = checkout_, notes = answer.notes] { checkout->mark_read(notes); });
    }
    // The retry settles the conflicts first and ends here again with a new answer. This repeats
    // until no conflicts are reported or the user cancels.
    if (answer.asks)
        run_checkout(CheckoutAction::retry_commit);
    else if (!answer.ok)
        notify_warning(title, to_qt(answer.message), front);
}

// Whoever has asked in order to save goes on with what he shows; the lists are read anew afterwards.
void TeamDesk::change_write_right(const QString& progress, const std::function<TeamSession::Answer()>& work)
{
    const auto answer = ask_team(progress, work);
    dispatcher_.post(guarded("team.write_right", [this] { tell_all(); }));
    show_outcome(TITLE, answer);
    // The request can find that the login is over. The new login is posted as well, so it starts
    // only after this call has returned to whoever wanted to save.
    if (!mode()->auth.logged_in()) // it has ended meanwhile
        dispatcher_.post(guarded("team.login_ended", [this] { start_login(); }));
}

void TeamDesk::request_write()
{
    change_write_right(
        "Schreibrecht wird angefordert …", [session = session_] { return session->request_write(); });
}

void TeamDesk::force_write()
{
    auto* front = front_of(&app_);
    const auto reason = ask_takeover_reason(front);
    if (!reason)
        return;
    // The holder may have changed while the reason was being typed, so the state is read again
    // before deciding whether to warn.
    run_with_progress(front, "Schreibrecht wird geprüft …", [this] { session_->look(); });
    // Only a holder who is present calls for a second confirmation; in the other cases the reason
    // given is enough.
    if (mode()->shared_db_lock_holder == LockHolder::present
        && !notify_confirm("Forcieren bestätigen",
            to_qt(team_sentence(*mode())) + "\n\nSoll trotzdem forciert übernommen werden?", front))
        return;
    change_write_right("Schreibrecht wird übernommen …",
        [session = session_, text = from_qt(*reason)] { return session->force_write(text); });
}

// Unlike the action in run(), this waits 4 seconds at most and shows no outcome: the caller gets
// the result, and an exception also passes through to him.
WriteRelease TeamDesk::release_write_access()
{
    const auto answer = ask_share_with_progress(
        &app_, "Schreibrecht wird freigegeben …", [session = session_] { return session->release_write(); },
        LONGEST_GOODBYE);
    tell_all();
    return {answer.ok, to_qt(answer.message)};
}

void TeamDesk::lose_write()
{
    worker_.submit([session = session_] { return session->give_up_lost_write(); },
        [this](bool lost) {
            // The report alone is not enough. If the session finds that nothing was lost, the user
            // hears nothing.
            if (!lost)
                return;
            tell_all();
            notify_warning(TITLE, to_qt(write_lost_sentence(*mode())), &app_);
        });
}

// Checks the connection on request, but only for a logged-in user who holds the right to write in
// a live shared mode; anyone else has nothing to lose here.
void TeamDesk::look_now()
{
    const auto now = mode();
    if (!now->auth.logged_in() || now->shared_db_read_only || !is_shared_live(current_operating_mode(*now)))
        return;
    bool lost = false;
    try {
        lost = ask_share_with_progress(&app_, "Die Verbindung wird geprüft …", [session = session_] {
            session->look();
            // While the share hangs nothing is given up, since it cannot be told whether the right
            // still exists.
            return !session->share_hangs() && session->give_up_lost_write();
        });
    } catch (const std::exception& error) {
        LOG.warning("Verbindung nicht geprüft: {}", error.what());
    }
    if (lost)
        tell_all();
    else if (mode()->shared_db_answers != now->shared_db_answers)
        control_.update_context();
}

// While the program runs

void TeamDesk::look()
{
    using Look = CheckoutSession::Look;
    // During a login the dialogs decide what happens next; a look would only interfere with a
    // second message.
    if (!mode()->shared_db_enabled || is_asking_)
        return;
    looker_.submit(
        [session = session_, checkout = checkout_] {
            const bool changed = session->look();
            const auto look = session->share_hangs() ? Look::same : checkout->look();
            if (session->leave_stand_in())
                return Look::rebound;
            return changed && look == Look::same ? Look::changed : look;
        },
        [this, answered = mode()->shared_db_answers, owned = mode()->team_checkout_summary.lock_owned](
            Look look) {
            // An offline login does not carry over to the team database, so a new one is requested
            // before anything is refreshed.
            if (session_->is_offline() && mode()->shared_db_answers)
                return log_in_again(CHECKOUT_TITLE,
                    "Die Verbindung zur Firma steht wieder. Bitte melden Sie sich an; Ihre Eingaben sind "
                    "noch da.",
                    NoticeKind::info);
            if (look == Look::rebound || (!answered && mode()->shared_db_answers))
                tell_all();
            else if (look == Look::changed)
                control_.update_context();
            // Warns only on the change from owned to not owned; a checkout that was never held
            // gives no message.
            if (look == Look::rebound && owned && !mode()->team_checkout_summary.lock_owned)
                notify_warning(CHECKOUT_TITLE, to_qt(team_sentence(*mode())), &app_);
        });
}

// Confirms the session with the database and picks up changes made to the account elsewhere.
void TeamDesk::check_in()
{
    if (!mode()->auth.logged_in() || is_asking_)
        return;
    worker_.submit([session = session_] { return session->check_in(); },
        [this, role = mode()->auth.role](shared_db::SessionState state) {
            // A changed role alters what the user may do even if the session is still valid, so
            // this comes before the early return.
            if (mode()->auth.role != role)
                tell_all();
            if (state == shared_db::SessionState::valid)
                return;
            log_in_again("Anmeldung",
                state == shared_db::SessionState::user_inactive
                    ? "Ihr Benutzer wurde deaktiviert. Bitte wenden Sie sich an Ihren Administrator."
                    : "Ihre Anmeldung ist abgelaufen. Bitte melden Sie sich erneut an; Ihre Eingaben sind "
                      "noch da.",
                NoticeKind::warning);
        });
}

void TeamDesk::tell_all(const ModeEvent& event)
{
    const auto now = mode();
    // What cannot be read at the moment stays on display.
    if (now->shared_db_answers || current_operating_mode(*now) == TEAM_CHECKOUT_MODE)
        emit control_.rebound();
    // Sent in every case, so the event and the state of the connection reach the window even when
    // the lists are not read again.
    control_.update_context(event);
}

// The first match decides the login text: a blocked start hides the rest, then comes the service
// mode, then the login. Without a shared database it stays at "Nicht angemeldet".
TeamStatus TeamDesk::status() const
{
    const auto now = mode();
    const auto& auth = now->auth;
    QString login = "Nicht angemeldet";
    if (is_startup_blocked(*now))
        login = "Shared-DB nicht erreichbar (Start blockiert)";
    else if (current_operating_mode(*now) == TEAM_SERVICE_MODE)
        login = "Team-Service vorbereitet (keine aktive Verbindung)";
    else if (now->shared_db_enabled && auth.logged_in())
        login = QString("%1 (%2)").arg(to_qt(shared_db::shown_name(auth)), to_qt(auth.role));
    return {to_qt(team_overview(*now)), login};
}

void TeamDesk::open_user_administration(QWidget* parent)
{
    // The session has no user service until its accounts are open, so that is checked along with
    // the role.
    if (!shared_db::meets_role(mode()->auth.role, "admin") || !session_->users())
        notify_warning("Benutzerverwaltung", "Benutzerverwaltung ist nur für Admins verfügbar.", parent);
    else if (session_->is_offline()) // it would change this PC's copy only
        notify_warning(
            "Benutzerverwaltung", "Benutzer lassen sich nur mit Verbindung zur Firma verwalten.", parent);
    else {
        auto* accounts = new UserAdminDialog(parent, session_);
        // An administrator may have changed his own account in the dialog, so his session is
        // checked at once instead of at the next minute.
        connect(accounts, &QDialog::finished, this, guarded("team.accounts", [this] { check_in(); }));
        accounts->open();
    }
}

// An empty text allows the change. An unknown count is refused just like waiting changes, because
// an old summary could look clean while changes are still waiting.
QString TeamDesk::refuse_mode_change()
{
    const bool is_known = !holds_checkout(*mode()) || look_at_checkout();
    const auto now = mode();
    if (is_known && !has_open_changes(*now))
        return {};
    const QString reason = is_known
        ? "In Ihrem Checkout warten noch Änderungen. Bitte schreiben Sie sie zuerst zurück."
        : "Ihr Checkout lässt sich gerade nicht prüfen. Bitte versuchen Sie es gleich noch einmal.";
    return now->shared_db_answers ? reason : reason + way_home(*now);
}

void TeamDesk::open_assistant(QWidget* parent, AssistantStart start)
{
    // Unsaved input is asked about before the checkout is examined; the assistant opens only when
    // both are settled.
    if (!confirm_leaving_database(app_, "Datenbank wechseln"))
        return;
    if (const auto reason = refuse_mode_change(); !reason.isEmpty())
        return notify_warning(CHECKOUT_TITLE, reason, parent);
    open_start_assistant(parent, start, [this] {
        if (auto* editor = app_.neighbour<DocumentEditorAccess>())
            editor->drop_document(); // the next database would take it for one that was never saved
        control_.on_runtime_assistant_completed();
    });
}

QString TeamDesk::open_preparation(QWidget* parent, const QString& path, const std::string& mode)
{
    return open_team_preparation(parent, path, mode);
}

void install_team_desk(App& app)
{
    // No reference is kept here: the desk lives as long as the mode control holds on to it.
    app.mode_control().set_actions(std::make_shared<TeamDesk>(app));
}

}
