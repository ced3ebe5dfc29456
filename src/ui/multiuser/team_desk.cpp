#include "ui/multiuser/team_desk.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "shared_db/roles.h"
#include "ui/multiuser/account_dialogs.h"
#include "ui/multiuser/recovery_dialog.h"
#include "ui/multiuser/setup_assistant.h"
#include "ui/multiuser/user_admin.h"
#include "ui/shell/main_window.h"
#include "ui/shell/team_sentence.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QPointer>
#include <future>

namespace orvedo::ui {

namespace {

const Logger LOG("team_desk");

constexpr int LOOK_MS = 5'000;
constexpr int SESSION_MS = 60'000;
constexpr auto LONGEST_GOODBYE = std::chrono::seconds(4);
constexpr const char* TITLE = "Shared-DB";

}

TeamDesk::TeamDesk(App& app)
    : app_(app), control_(app.mode_control()), session_(std::make_shared<TeamSession>(control_.backends())),
      checkout_(std::make_shared<CheckoutSession>(control_.backends()))
{
    session_->on_write_lost
        = [this] { dispatcher_.post(guarded("team.write_lost", [this] { lose_write(); })); };
    connect(&look_timer_, &QTimer::timeout, this, guarded("team.look", [this] { look(); }));
    connect(&session_timer_, &QTimer::timeout, this, guarded("team.session", [this] { check_in(); }));
    look_timer_.start(LOOK_MS);
    session_timer_.start(SESSION_MS);
}

TeamDesk::~TeamDesk() = default;

bool TeamDesk::is_enabled(MultiUserAction action) const
{
    const auto now = mode();
    const auto& auth = now->auth;
    if (!auth.logged_in())
        return false;
    const auto offered
        = [&](const char* capability) { return flag_at(now->team_checkout_capabilities, capability); };
    const bool reader = now->shared_db_read_only;
    switch (action) {
    case MultiUserAction::request_write_access:
        return reader && shared_db::meets_role(auth.role, "editor");
    case MultiUserAction::release_write_access:
        return !reader;
    case MultiUserAction::force_write_access:
        return reader && shared_db::meets_role(auth.role, "admin");
    case MultiUserAction::request_checkout:
        return offered("can_acquire_checkout");
    case MultiUserAction::release_checkout:
        return offered("can_release_checkout");
    case MultiUserAction::sync_workspace:
        return offered("can_sync_workspace");
    case MultiUserAction::commit_changes:
        return offered("can_commit");
    case MultiUserAction::open_recovery:
        return offered("can_open_recovery");
    case MultiUserAction::force_takeover:
        return offered("can_force_takeover");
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
        return carry_out("Schreibrecht wird freigegeben …", [this] { return session_->release_write(); });
    case MultiUserAction::force_write_access:
        return force_write();
    case MultiUserAction::request_checkout:
        return run_checkout(CheckoutAction::acquire);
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
    constexpr const char* TITLES[] = {"Checkout wird angefordert …", "Checkout wird freigegeben …",
        "Arbeitskopie wird synchronisiert …", "Änderungen werden zurückgeschrieben …",
        "Checkout wird fortgesetzt …", "Änderungen werden zurückgeschrieben …", "Checkout wird verworfen …",
        "Checkout wird übernommen …"};
    if (!app_.confirm_discard_if_needed("Team Checkout"))
        return;
    if (action == CheckoutAction::abort
        && !notify_confirm("Checkout verwerfen",
            "Soll der lokale Checkout verworfen werden?\n\nLokale nicht übernommene Änderungen gehen dabei "
            "verloren.",
            &app_, {.loses_data = true}))
        return;
    carry_out(TITLES[static_cast<int>(action)], [this, action] { return checkout_->run(action); });
}

void TeamDesk::take_checkout_over()
{
    if (const auto reason = ask_reason())
        carry_out("Checkout wird übernommen …",
            [this, text = from_qt(*reason)] { return checkout_->run(CheckoutAction::force_takeover, text); });
}

void TeamDesk::open_recovery()
{
    run_with_progress(&app_, "Der Checkout wird geprüft …", [this] { checkout_->look(); });
    const auto now = mode();
    const auto wanted = ask_recovery(&app_, now->team_checkout_summary, now->team_checkout_capabilities);
    if (wanted == CheckoutAction::force_takeover)
        take_checkout_over();
    else if (wanted)
        run_checkout(*wanted);
}

bool TeamDesk::may_close()
{
    const auto now = mode();
    const Json& summary = now->team_checkout_summary;
    if (current_operating_mode(*now) != TEAM_CHECKOUT_MODE || !flag_at(summary, "lock_owned"))
        return true;
    if (as_int(get(summary, "dirty_count")) == 0 && !flag_at(summary, "dirty_state")) {
        run_with_progress(
            &app_, "Checkout wird freigegeben …", [this] { checkout_->run(CheckoutAction::release); });
        return true;
    }
    const auto answer = notify_question("Team Checkout",
        to_qt(team_sentence(*now)) + "\n\nWas soll mit den Änderungen geschehen?", &app_,
        {.yes = "Zurückschreiben", .no = "Auf diesem PC lassen", .cancel = "Nicht beenden"});
    if (answer != Answer::yes)
        return answer == Answer::no;
    run_checkout(CheckoutAction::commit);
    return as_int(get(mode()->team_checkout_summary, "dirty_count")) == 0;
}

// Login

void TeamDesk::start_login()
{
    if (std::exchange(is_asking_, true))
        return;
    const QPointer<TeamDesk> alive(this);
    const bool logged_in = open_accounts() && ask_for_first_admin() && ask_for_login();
    if (!alive)
        return;
    is_asking_ = false;
    if (logged_in)
        greet();
}

bool TeamDesk::open_accounts()
{
    for (;;) {
        QString problem;
        try {
            run_with_progress(&app_, "Team-Datenbank wird geöffnet …", [&] { session_->open(); });
            return true;
        } catch (const std::exception& error) {
            LOG.warning("Shared-DB Auth-Services konnten nicht initialisiert werden: {}", error.what());
            problem = error.what();
        }
        if (!notify_confirm(TITLE,
                "Die Team-Datenbank kann nicht geöffnet werden. Bitte prüfen Sie die Verbindung.\n\nPfad: "
                    + to_qt(session_->db_path()) + "\nGrund: " + problem,
                &app_, {.ok_text = "Erneut versuchen", .cancel_text = "Beenden"})
            && end_program())
            return false;
    }
}

bool TeamDesk::ask_for_first_admin()
{
    bool has_users = false;
    run_with_progress(&app_, "Benutzer werden gelesen …", [&] { has_users = session_->has_users(); });
    while (!has_users) {
        has_users = ask_first_admin(&app_, [this](const NewAccount& account) -> QString {
            try {
                run_with_progress(&app_, "Benutzer wird angelegt …", [&] {
                    session_->create_first_admin(
                        from_qt(account.username), from_qt(account.display_name), from_qt(account.password));
                });
                return {};
            } catch (const std::exception& error) {
                return error.what();
            }
        });
        if (!has_users && end_program())
            return false;
    }
    return true;
}

bool TeamDesk::ask_for_login()
{
    for (;;) {
        std::vector<std::string> names;
        try {
            run_with_progress(&app_, "Benutzer werden gelesen …", [&] { names = session_->user_names(); });
        } catch (const std::exception& error) {
            LOG.warning("Benutzerliste nicht gelesen: {}", error.what());
        }
        QStringList users;
        for (const auto& name : names)
            users << to_qt(name);
        const bool logged_in
            = ask_login(&app_, users, [this](const QString& username, const QString& password) {
                  TeamSession::Answer answer;
                  try {
                      run_with_progress(&app_, "Anmeldung wird geprüft …", [&] {
                          answer = session_->log_in(from_qt(username), from_qt(password));
                          if (answer.ok && current_operating_mode(*mode()) == TEAM_CHECKOUT_MODE)
                              checkout_->refresh();
                      });
                  } catch (const std::exception& error) {
                      answer = {
                          false, std::string("Die Anmeldung konnte nicht geprüft werden: ") + error.what()};
                  }
                  return answer.ok ? QString() : to_qt(answer.message);
              });
        if (logged_in)
            return true;
        if (end_program())
            return false;
    }
}

void TeamDesk::greet()
{
    const auto auth = mode()->auth;
    tell_all({"LOGIN_SUCCEEDED", "success", "Anmeldung erfolgreich für " + auth.user_name + ".",
        "login_succeeded"});
    if (!auth.must_change_password)
        return;
    const auto submit = [&](const QString& password) -> QString {
        try {
            run_with_progress(&app_, "Passwort wird gespeichert …", [&] {
                session_->users()->set_password(
                    std::stoll(auth.user_id), from_qt(password), false, auth.session_id);
            });
            return {};
        } catch (const std::exception& error) {
            return error.what();
        }
    };
    if (ask_new_password(&app_, "Bitte ein eigenes Passwort setzen", submit))
        control_.backends().change([](RuntimeMode& now) { now.auth.must_change_password = false; });
}

bool TeamDesk::end_program()
{
    const QPointer<App> alive(&app_);
    return app_.close() || !alive;
}

void TeamDesk::change_user()
{
    if (!app_.confirm_discard_if_needed("Abmelden"))
        return;
    log_out();
    tell_all({"LOGOUT_REQUESTED", "success", "Abgemeldet.", "logout_requested"});
    start_login();
}

void TeamDesk::log_out()
{
    run_with_progress(&app_, "Abmeldung …", [this] { session_->log_out(); });
}

// A share that hangs must not keep the program open.
void TeamDesk::shut_down()
{
    look_timer_.stop();
    session_timer_.stop();
    auto done = std::make_shared<std::promise<void>>();
    auto ended = done->get_future();
    std::thread([session = session_, done] {
        try {
            session->log_out("app_close");
        } catch (const std::exception& error) {
            LOG.warning("Abmeldung beim Beenden fehlgeschlagen: {}", error.what());
        }
        done->set_value();
    }).detach();
    if (ended.wait_for(LONGEST_GOODBYE) != std::future_status::ready)
        LOG.warning("Die Team-Datenbank antwortet nicht; das Programm endet ohne Abmeldung.");
}

// Right to write

void TeamDesk::carry_out(const QString& title, const std::function<TeamSession::Answer()>& work)
{
    TeamSession::Answer answer;
    try {
        run_with_progress(&app_, title, [&] { answer = work(); });
    } catch (const std::exception& error) {
        answer = {false, std::string("Die Team-Datenbank antwortet nicht wie erwartet: ") + error.what()};
    }
    tell_all();
    if (answer.ok)
        app_.notify(to_qt(answer.message), Notice::ok);
    else
        notify_warning(TITLE, to_qt(answer.message), &app_);
}

void TeamDesk::request_write()
{
    carry_out("Schreibrecht wird angefordert …", [this] { return session_->request_write(); });
}

std::optional<QString> TeamDesk::ask_reason()
{
    return ask_text(&app_,
        {.title = "Forcierte Übernahme",
            .prompt = "Forcieren ist nur für Admins erlaubt. Begründung ist Pflicht (mindestens 10 Zeichen).",
            .problem = [](const QString& text) {
                return text.size() < 10 ? "Die Begründung muss mindestens 10 Zeichen haben." : QString();
            }});
}

void TeamDesk::force_write()
{
    const auto reason = ask_reason();
    if (!reason)
        return;
    const auto now = mode();
    bool stale = false;
    run_with_progress(&app_, "Schreibrecht wird geprüft …", [&] {
        stale = shared_db::SharedDbLockManager(session_->db_path(), now->shared_db_stale_minutes).is_stale();
    });
    if (!stale
        && !notify_confirm("Forcieren bestätigen",
            to_qt(team_sentence(*now)) + "\n\nSoll trotzdem forciert übernommen werden?", &app_))
        return;
    carry_out("Schreibrecht wird übernommen …",
        [this, text = from_qt(*reason)] { return session_->force_write(text); });
}

WriteRelease TeamDesk::release_write_access()
{
    TeamSession::Answer answer;
    run_with_progress(
        &app_, "Schreibrecht wird freigegeben …", [&] { answer = session_->release_write("app_close"); });
    tell_all();
    return {answer.ok, to_qt(answer.message)};
}

void TeamDesk::lose_write()
{
    worker_.submit([session = session_] { session->give_up_lost_write(); },
        [this] {
            tell_all();
            notify_warning(TITLE, to_qt(team_sentence(*mode())) + "\n\nIhre Eingaben sind noch da.", &app_);
        });
}

// While the program runs

void TeamDesk::look()
{
    using Look = CheckoutSession::Look;
    if (!mode()->shared_db_enabled || is_asking_)
        return;
    worker_.submit(
        [session = session_, checkout = checkout_] {
            const bool changed = session->look();
            const auto look = checkout->look();
            return changed && look == Look::same ? Look::changed : look;
        },
        [this, owned = flag_at(mode()->team_checkout_summary, "lock_owned")](Look look) {
            if (look == Look::rebound)
                tell_all();
            else if (look == Look::changed)
                control_.update_context();
            if (look == Look::rebound && owned && !flag_at(mode()->team_checkout_summary, "lock_owned"))
                notify_warning("Team Checkout", to_qt(team_sentence(*mode())), &app_);
        });
}

void TeamDesk::check_in()
{
    if (!mode()->auth.logged_in() || is_asking_)
        return;
    worker_.submit([session = session_] { return session->check_in(); },
        [this](shared_db::SessionState state) {
            if (state == shared_db::SessionState::valid)
                return;
            tell_all();
            notify_warning("Anmeldung",
                state == shared_db::SessionState::user_inactive
                    ? "Ihr Benutzer wurde deaktiviert. Bitte wenden Sie sich an Ihren Administrator."
                    : "Ihre Anmeldung ist abgelaufen. Bitte melden Sie sich erneut an; Ihre Eingaben sind "
                      "noch da.",
                &app_);
            start_login();
        });
}

void TeamDesk::tell_all(const ModeEvent& event)
{
    emit control_.rebound();
    control_.update_context(event);
}

TeamStatus TeamDesk::status() const
{
    const auto now = mode();
    const auto& auth = now->auth;
    const auto name = auth.display_name.empty() ? auth.user_name : auth.display_name;
    return {to_qt(team_sentence(*now)),
        !now->shared_db_enabled ? QString()
            : auth.logged_in()  ? QString("%1 (%2)").arg(to_qt(name), to_qt(auth.role))
                                : "Nicht angemeldet"};
}

void TeamDesk::open_user_administration(QWidget* parent)
{
    if (!shared_db::meets_role(mode()->auth.role, "admin") || !session_->users())
        notify_warning(
            "Benutzerverwaltung", "Die Benutzerverwaltung ist nur für Administratoren verfügbar.", parent);
    else
        (new UserAdminDialog(parent, *session_))->open();
}

void TeamDesk::open_assistant(QWidget* parent)
{
    if (app_.confirm_discard_if_needed("Datenbank wechseln"))
        open_start_assistant(parent, [this] { control_.on_runtime_assistant_completed(); });
}

void TeamDesk::open_preparation(QWidget* parent)
{
    open_team_preparation(parent);
}

void install_team_desk(App& app)
{
    app.mode_control().set_actions(std::make_shared<TeamDesk>(app));
}

}
