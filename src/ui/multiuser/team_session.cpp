/*
 * Keeps the login and the write right on a shared database in step with the runtime mode that the
 * backends hold. open() or open_offline() sets up the accounts, log_in() fills in the user, and
 * request_write() or force_write() then takes the lock, starts its heartbeat and reconnects the
 * backends for writing. release_write() and give_up_lost_write() lead back to read-only. Callers
 * work on snapshots of the mode and alter it through backends_.change(); mutex_ guards the pointer
 * to the lock manager, look_mutex_ the running look at the share.
 */
#include "ui/multiuser/team_session.h"

#include "database/audit.h"
#include "database/meta_lock.h"
#include "database/schema_gate.h"
#include "database/write_permit.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"
#include "shared_db/roles.h"
#include "team_checkout/state/checkout_lock.h"
#include "ui/shell/ask_share.h"
#include "ui/shell/team_sentence.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

using shared_db::Held;
using shared_db::SessionState;

const Logger LOG("team_session");

constexpr const char* NOT_ACTIVE = "Shared-DB ist nicht aktiv.";
constexpr const char* LOGIN_EXPIRED = "Ihre Anmeldung ist abgelaufen. Bitte melden Sie sich erneut an.";
// Counted in code points after trimming. The refusal in force_write() spells out the 10 as well,
// so both must change together.
constexpr size_t SHORTEST_REASON = 10;
// Measured from the start of a look, not from the call that waits for it.
constexpr std::chrono::seconds LONGEST_LOOK(3);

// A process of ours that was killed.
bool is_own_abandoned_lock(const Json& record)
{
    // Both must hold: the same system user, and a holder known to have ended. An empty optional,
    // where that cannot be told, is not equal to false and so does not count as abandoned.
    return text_at(record, "actor.os_user") == platform::user_name()
        && shared_db::is_holder_running(record) == std::optional(false);
}

}

TeamSession::TeamSession(RuntimeBackends& backends) : backends_(backends)
{
    // Evaluated anew whenever the permit is asked, so a lost login, a lower role or a lost lock
    // stops writing without further notice. Held::unknown refuses as well: while the share cannot
    // be seen, nobody can tell whose lock it is.
    database::set_write_permit([this](const std::filesystem::path&) {
        const auto mode = backends_.mode();
        const auto writer = lock();
        return mode->auth.logged_in() && shared_db::meets_role(mode->auth.role, "editor") && writer
            && writer->held() == Held::yes;
    });
}

TeamSession::~TeamSession()
{
    // The permit captures this object and must not outlive it.
    database::set_write_permit({});
}

std::filesystem::path TeamSession::db_path() const
{
    return to_path(backends_.mode()->shared_db_path);
}

// Hands out a shared pointer, so the manager stays alive for the caller even if another thread
// resets lock_ meanwhile. The mutex covers just the copy; slow work on the share happens outside
// it.
std::shared_ptr<shared_db::SharedDbLockManager> TeamSession::lock() const
{
    const std::lock_guard guard(mutex_);
    return lock_;
}

void TeamSession::open()
{
    const auto path = db_path();
    // Remembered so that changed_meanwhile() can tell whether another database has been put in the
    // same place.
    db_id_ = database::get_db_instance_id(path);
    users_ = std::make_unique<shared_db::UserService>(path);
    sessions_ = std::make_unique<shared_db::SessionService>(path);
    sessions_->cleanup_expired_sessions();
}

// Accounts come from another database than the shared one. Without sessions_, log_out() has no
// session to end there.
void TeamSession::open_offline(const std::filesystem::path& accounts_db)
{
    users_ = std::make_unique<shared_db::UserService>(accounts_db);
    sessions_.reset();
}

// Needs open() or open_offline() before it, since these create users_.
bool TeamSession::has_users() const
{
    return users_->count_users() > 0;
}

std::vector<std::string> TeamSession::user_names() const
{
    std::vector<std::string> names;
    for (const auto& user : users_->list_users())
        names.push_back(user.username);
    return names;
}

void TeamSession::create_first_admin(
    const std::string& username, const std::string& display_name, const std::string& password)
{
    // No id means no admin was created, and then nothing is recorded. The new id is passed along
    // so that the entry names this admin rather than whoever the mode holds.
    if (const auto id = users_->create_first_admin(username, display_name, password))
        audit("user_created", "auth", username, {{"role", "admin"}, {"bootstrap", true}}, {}, id);
}

TeamSession::Answer TeamSession::log_in(const std::string& username, const std::string& password)
{
    const auto id = users_->authenticate(username, password);
    const auto user = id ? users_->get_user(*id) : std::nullopt;
    // An unknown name and a wrong password get the same answer, so the message does not tell which
    // names exist.
    if (!user) {
        if (!is_offline())
            audit("login_failed", "auth", trimmed(username));
        return {false, "Username oder Passwort ist ungültig."};
    }
    if (is_offline()) {
        become_user(*user);
        return {true, {}};
    }
    shared_db::LoginSession session;
    try {
        // Comes before become_user(): if the lock times out, the mode still holds the former state
        // and no half-finished login.
        session = sessions_->create_session(
            user->id, {platform::host_name(), platform::user_name(), backends_.mode()->app_instance_id});
    } catch (const database::MetaLockTimeoutError&) { // somebody's program has ended in the middle
        return {false,
            "Die Team-Datenbank nimmt gerade keine Anmeldung an. Bitte versuchen Sie es in zwei Minuten noch "
            "einmal."};
    }
    // Clears the whole login first, so the session data has to be filled in after it. The audit
    // entries follow later still, because they take the user from the mode.
    become_user(*user);
    backends_.change([&](RuntimeMode& mode) {
        mode.auth.session_id = session.session_id;
        mode.auth.session_token = session.token;
        mode.auth.must_change_password = user->must_change_password;
    });
    audit("login_success", "auth", user->username);
    audit("session_created", "auth", session.session_id);
    // Write access can outlast a login, as check_in() leaves it in place on expiry. A user below
    // editor gives it up here; otherwise the lock is put under the new user's name.
    if (!shared_db::meets_role(user->role, "editor"))
        release_write("viewer_login");
    else if (const auto writer = lock(); writer && !backends_.mode()->shared_db_read_only)
        writer->hand_over(shared_db::shown_name(backends_.mode()->auth)); // an expired login has left it
    backends_.reconnect();
    return {true, {}};
}

void TeamSession::become_user(const shared_db::User& user)
{
    backends_.change([&](RuntimeMode& mode) {
        // Clearing first keeps session data and flags of the former user from staying behind under
        // the new name.
        shared_db::clear_login(mode.auth);
        mode.auth.user_id = std::to_string(user.id);
        mode.auth.user_name = user.username;
        mode.auth.display_name = user.display_name;
        mode.auth.role = user.role;
    });
}

void TeamSession::log_out()
{
    // The copy keeps the session id for the steps below. Write access goes first, while the mode
    // still names the user for the audit entry. The login is cleared even when the release or the
    // logout on the share fails.
    const auto auth = backends_.mode()->auth;
    release_write("logout");
    if (sessions_ && !auth.session_id.empty())
        try {
            sessions_->logout_session(auth.session_id);
            audit("session_logout", "auth", auth.session_id);
        } catch (const std::exception& error) {
            LOG.warning("Session-Logout fehlgeschlagen: {}", error.what());
        }
    backends_.change([](RuntimeMode& mode) { shared_db::clear_login(mode.auth); });
}

// Confirms the login against the database and brings the mode in line with the result. Offline
// there is no session to ask about, so being logged in is enough.
SessionState TeamSession::check_in()
{
    const auto auth = backends_.mode()->auth;
    if (is_offline() && auth.logged_in())
        return SessionState::valid;
    if (!sessions_ || !auth.logged_in())
        return SessionState::ended;
    const auto check = sessions_->validate_session(auth.session_id, auth.session_token);
    if (!check.ok()) {
        // An expired login is only cleared: the lock stays, and the next login in log_in() can
        // take it over. All other failures go through log_out(), which tries to release the lock
        // too.
        if (check.state == SessionState::expired)
            backends_.change([](RuntimeMode& mode) { shared_db::clear_login(mode.auth); });
        else
            log_out();
        return check.state;
    }
    sessions_->touch_session(auth.session_id);
    // An admin may have changed the role during the session. If it goes from editor to viewer,
    // say, the mode follows and the write right is given up at once instead of at the next login.
    if (check.role != auth.role) {
        backends_.change([&](RuntimeMode& mode) { mode.auth.role = check.role; });
        if (!shared_db::meets_role(check.role, "editor"))
            release_write("viewer_login");
    }
    return SessionState::valid;
}

// Asks the database for session and role anew instead of relying on the role in the mode, which
// may date from the last check_in().
shared_db::UserService& TeamSession::users_to_manage() const
{
    const auto auth = backends_.mode()->auth;
    const auto login = sessions_ ? sessions_->validate_session(auth.session_id, auth.session_token)
                                 : shared_db::SessionCheck();
    if (!login.ok())
        throw shared_db::UserError(LOGIN_EXPIRED);
    if (!shared_db::meets_role(login.role, "admin"))
        throw shared_db::UserError("Benutzerverwaltung ist nur für Admins verfügbar.");
    return *users_;
}

// Judges by the mode alone, without touching the share. An empty text means that nothing stands
// against it.
std::string TeamSession::refusal(const std::string& min_role) const
{
    const auto mode = backends_.mode();
    if (!mode->shared_db_enabled || !is_shared_live(current_operating_mode(*mode)))
        return NOT_ACTIVE;
    if (!mode->auth.logged_in())
        return "Bitte zuerst anmelden.";
    if (!shared_db::meets_role(mode->auth.role, min_role))
        return min_role == "admin" ? "Forcieren ist nur für Admins erlaubt."
                                   : "Ihre Rolle darf kein Schreibrecht anfordern.";
    return {};
}

// The costlier check on the share itself. check_in() may clear the login or change the role, so
// refusal() has to come last to judge by the fresh mode.
std::string TeamSession::changed_meanwhile(const std::string& min_role)
{
    const auto login = check_in();
    if (login == SessionState::user_inactive)
        return "Ihr Benutzer wurde deaktiviert. Bitte wenden Sie sich an Ihren Administrator.";
    if (login != SessionState::valid)
        return LOGIN_EXPIRED;
    if (database::get_db_instance_id(db_path()) != db_id_)
        return "An dieser Stelle liegt nicht mehr die Datenbank, an der Sie sich angemeldet haben. Bitte "
               "wenden Sie sich an Ihren Administrator.";
    return refusal(min_role);
}

TeamSession::Answer TeamSession::request_write()
{
    if (const auto reason = refusal("editor"); !reason.empty())
        return {false, reason};
    const auto mode = backends_.mode();
    if (!mode->shared_db_read_only && lock() && lock()->held() == Held::yes)
        return {true, "Schreibrecht ist bereits aktiv."};
    if (const auto reason = changed_meanwhile("editor"); !reason.empty())
        return {false, reason};
    auto writer = lock();
    if (!writer) {
        // Kept in lock_ even when acquire() fails, so that the next request uses it again. A
        // manager in lock_ therefore does not mean write access; held() and shared_db_read_only
        // tell that.
        writer = std::make_shared<shared_db::SharedDbLockManager>(db_path(), mode->shared_db_stale_minutes);
        const std::lock_guard guard(mutex_);
        lock_ = writer;
    }
    const auto user = shared_db::shown_name(mode->auth);
    auto attempt = writer->acquire(user);
    // Left behind by a program of the same user that has ended, so it is taken over without asking
    // for an admin or a reason.
    if (!attempt.acquired && is_own_abandoned_lock(attempt.record)) {
        auto takeover = writer->force_takeover(user);
        attempt = {takeover.acquired, takeover.record};
    }
    if (attempt.acquired) {
        become_writer(attempt.record, "lock_acquire", {{"source", "ui_request"}}, {});
        return {true, "Schreibrecht wurde übernommen."};
    }
    const bool stale = writer->is_stale(attempt.record);
    audit("writer_denied", "system", from_path(db_path()), {{"source", "ui_request"}, {"stale", stale}});
    // Such a record describes a failure, not a colleague with the lock, so the holder in the mode
    // stays as it was.
    if (const auto problem = text_at(attempt.record, "error"); !problem.empty())
        return {false, problem};
    backends_.change([&](RuntimeMode& changed) {
        changed.shared_db_lock_info = attempt.record;
        changed.shared_db_lock_holder = stale ? LockHolder::silent : LockHolder::present;
        changed.shared_db_status_text = format_reader_text(attempt.record, stale);
    });
    // Reads the mode again, since the snapshot from above does not contain the change just made.
    return {false, team_sentence(*backends_.mode())};
}

TeamSession::Answer TeamSession::force_write(const std::string& reason)
{
    if (const auto why_not = refusal("admin"); !why_not.empty())
        return {false, why_not};
    const auto text = trimmed(reason);
    if (to_code_points(text).size() < SHORTEST_REASON)
        return {false, "Begründung muss mindestens 10 Zeichen haben."};
    if (const auto why_not = changed_meanwhile("admin"); !why_not.empty())
        return {false, why_not};
    // A manager of its own, stored in lock_ only after success: a failed takeover leaves the
    // present one and its heartbeat as they are.
    auto writer = std::make_shared<shared_db::SharedDbLockManager>(
        db_path(), backends_.mode()->shared_db_stale_minutes);
    const auto takeover = writer->force_takeover(shared_db::shown_name(backends_.mode()->auth));
    if (!takeover.acquired)
        return {false, text_or(text_at(takeover.record, "error"), "Forcierte Übernahme fehlgeschlagen.")};
    // Judged by the record of the former holder, so the audit shows whether a silent lock or a
    // live one was taken.
    const bool stale = writer->is_stale(takeover.previous);
    {
        const std::lock_guard guard(mutex_);
        lock_ = std::move(writer);
    }
    become_writer(takeover.record, "lock_force_takeover",
        {{"source", "ui_force"}, {"stale", stale}, {"previous_owner", takeover.previous}}, text);
    return {true, "Forcierte Übernahme erfolgreich."};
}

void TeamSession::start_heartbeat()
{
    // Needs a manager in lock_, which is why callers store it first. The handler is looked up at
    // the time of the loss, so it may be set after the heartbeat has started.
    lock()->start_heartbeat([this] {
        if (on_write_lost)
            on_write_lost();
    });
}

void TeamSession::become_writer(
    const Json& record, const char* action, const Json& details, const std::string& reason)
{
    // The heartbeat starts first, so the lock does not go without a sign of life during the steps
    // below. reconnect() comes last, as it must find the mode already set to writing.
    start_heartbeat();
    audit(action, "system", from_path(db_path()), details, reason);
    backends_.change([&](RuntimeMode& mode) {
        mode.shared_db_read_only = false;
        mode.shared_db_lock_info = record;
        mode.shared_db_status_text = "Schreibrecht (Sie)";
    });
    backends_.reconnect();
}

// Forgets the lock record too; the next look() fills it in again. As in become_writer(), the
// backends reconnect after the mode has changed.
void TeamSession::become_reader(const std::string& status)
{
    backends_.change([&](RuntimeMode& mode) {
        mode.shared_db_read_only = true;
        mode.shared_db_lock_info = Json::object();
        mode.shared_db_status_text = status;
    });
    backends_.reconnect();
}

// A false answer does not mean that the write right is still there: when another workplace has
// taken the lock, the mode goes to read-only all the same. Only the two early failures leave
// everything as it was.
TeamSession::Answer TeamSession::release_write(const char* source)
{
    const auto writer = lock();
    if (!writer || backends_.mode()->shared_db_read_only)
        return {true, "Bereits im Nur-Lesen-Modus."};
    // A file that cannot be seen is not released: it would be there again with the share.
    if (writer->held() == Held::unknown)
        return {
            false, "Schreibrecht konnte nicht freigegeben werden. Die Team-Datenbank ist nicht erreichbar."};
    writer->stop_heartbeat();
    const bool released = writer->release();
    // The lock may still be ours, so its heartbeat has to go on; otherwise it would look abandoned
    // to colleagues while this program keeps writing. With Held::no there is nothing left to keep
    // alive.
    if (!released && writer->held() != Held::no) {
        start_heartbeat();
        return {false,
            "Schreibrecht konnte nicht freigegeben werden. Bitte versuchen Sie es gleich noch einmal."};
    }
    if (released)
        audit("lock_release", "system", from_path(db_path()), {{"source", source}});
    {
        const std::lock_guard guard(mutex_);
        lock_.reset();
    }
    become_reader("Nur Lesen");
    return released
        ? Answer{true, "Schreibrecht freigegeben."}
        : Answer{false,
            "Schreibrecht konnte nicht freigegeben werden. Ein anderer Arbeitsplatz hat es inzwischen."};
}

// Acts only when the lock is certainly gone. Held::unknown may be a passing outage, and the write
// right outlasts it.
bool TeamSession::give_up_lost_write()
{
    const auto writer = lock();
    if (!writer || writer->held() != Held::no)
        return false;
    writer->stop_heartbeat();
    {
        const std::lock_guard guard(mutex_);
        // Another thread may have released or replaced the manager since the copy was taken.
        // Dropping the new one would throw away a lock just gained.
        if (lock_ != writer)
            return false;
        lock_.reset();
    }
    become_reader("Nur Lesen");
    // become_reader() has emptied the record; this look brings in the new holder.
    look();
    return true;
}

// Runs apart from the caller and may hang with the share, so it works only with the mode handed to
// it and touches no member of the session.
TeamSession::Sight TeamSession::look_at(const RuntimeMode& mode)
{
    const auto path = to_path(mode.shared_db_path);
    std::error_code error;
    // Starts from the records known so far, which stay in place if the share does not answer.
    Sight sight{
        std::filesystem::exists(path, error) && !error, mode.shared_db_lock_info, {}, mode.checkout_lock};
    if (!sight.answers || !is_shared_live(current_operating_mode(mode)))
        return sight;
    const shared_db::SharedDbLockManager writer(path, mode.shared_db_stale_minutes);
    sight.lock = writer.read_lock_info();
    if (!sight.lock.empty())
        sight.holder = is_own_abandoned_lock(sight.lock) ? LockHolder::interrupted
            : writer.is_stale(sight.lock)                ? LockHolder::silent
                                                         : LockHolder::present;
    sight.checkout = team_checkout::TeamCheckoutLockManager(path).read_lock_info();
    return sight;
}

// Brings the mode up to date with the share, and returns true only if something shown has changed.
bool TeamSession::look()
{
    const auto mode = backends_.mode();
    if (!mode->shared_db_enabled)
        return false;
    const std::lock_guard one_at_a_time(look_mutex_);
    // A look that hung is still in sight_ and is waited for again, so an unreachable share does
    // not gather one stuck task per call.
    if (!sight_.valid()) {
        sight_ = ask_share([mode] { return look_at(*mode); });
        look_began_ = std::chrono::steady_clock::now();
    }
    // The limit runs from the start of the look. The first call waits up to 3 seconds; one made 10
    // seconds after the start finds the limit passed and returns at once if there is still no
    // result.
    hangs_ = sight_.wait_until(look_began_ + LONGEST_LOOK) != std::future_status::ready;
    const Sight former{
        mode->shared_db_answers, mode->shared_db_lock_info, mode->shared_db_lock_holder, mode->checkout_lock};
    // While it hangs, the share counts as not answering and the known records stay. get() empties
    // the future, so the next call starts a new look.
    auto sight = hangs_ ? Sight{false, former.lock, former.holder, former.checkout} : sight_.get();
    // Only these values count as a change. A record that differs merely in other fields leaves the
    // mode untouched and sets off no update.
    const auto shown = [](const Sight& seen) {
        return std::tuple(seen.answers, text_at(seen.lock, "actor.uuid"), text_at(seen.lock, "since"),
            seen.holder, text_at(seen.checkout, "actor.uuid"));
    };
    if (shown(sight) == shown(former))
        return false;
    backends_.change([&](RuntimeMode& now) {
        now.shared_db_answers = sight.answers;
        now.shared_db_lock_info = std::move(sight.lock);
        now.shared_db_lock_holder = sight.holder;
        now.checkout_lock = std::move(sight.checkout);
    });
    return true;
}

// True only when the database that refuses work has really been replaced. If the share answers but
// the reconnect ends in the same state, it stays false and can be tried again.
bool TeamSession::leave_stand_in()
{
    if (!backends_.mode()->shared_db_answers || !backends_.database().fail_closed)
        return false;
    backends_.reconnect();
    return !backends_.database().fail_closed;
}

void TeamSession::audit(const std::string& action, const std::string& entity, const std::string& entity_id,
    const Json& details, const std::string& reason, std::optional<long long> user) const
{
    const auto mode = backends_.mode();
    if (!mode->shared_db_enabled || mode->shared_db_path.empty())
        return;
    database::AuditEvent event;
    event.action = action;
    event.entity = entity;
    event.entity_id = entity_id;
    event.os_user = platform::user_name();
    // A user passed in goes before the one in the mode.
    event.user_id = user ? user : parse_integer(mode->auth.user_id);
    if (!reason.empty())
        event.reason = reason;
    event.details = details;
    // A failed entry is only logged; the action it describes has mostly happened already and is
    // not undone.
    if (!database::append_audit_event(db_path(), event))
        LOG.warning("Audit fehlgeschlagen ({})", action);
}

}
