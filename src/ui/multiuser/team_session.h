#pragma once

#include "shared_db/sessions.h"
#include "shared_db/users.h"
#include "shared_db/writer_lock.h"
#include "ui/shell/runtime_backends.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace orvedo::ui {

// Who works here on the team's database, and whether he may write: login, login session and writer lock of
// this workstation. It knows no window. Each call may wait for the network: make them on one worker, one
// after another. The stores are bound anew whenever the rights change.
class TeamSession {
public:
    struct Answer {
        bool ok = false;
        std::string message; // German, for the user
        std::vector<std::string> notes; // he must know these beside
        bool asks = false; // he has to decide how it goes on
    };

    // From now on no business row is committed to a shared database without login, role and lock.
    explicit TeamSession(RuntimeBackends& backends);
    ~TeamSession();
    TeamSession(const TeamSession&) = delete;
    TeamSession& operator=(const TeamSession&) = delete;

    // Database errors of these four reach the caller: the team's database cannot be used at the moment.
    void open();
    // Without the share: lets those in who had an account when the checkout was taken, until `open` is
    // called.
    void open_offline(const std::filesystem::path& accounts_db);
    bool is_offline() const { return users_ && !sessions_; }
    bool has_users() const;
    std::vector<std::string> user_names() const;
    Answer log_in(const std::string& username, const std::string& password);
    // Throws UserError for a refused name or password.
    void create_first_admin(
        const std::string& username, const std::string& display_name, const std::string& password);

    // Gives back the lock and ends the session.
    void log_out();
    // Once a minute, and before the right to write is given: notes that the user is still there, and takes
    // over what an administrator has changed. Anything but `valid` has logged him out; an expired session
    // leaves him the lock.
    shared_db::SessionState check_in();

    Answer request_write();
    // The source tells the audit trail why.
    Answer release_write(const char* source = "ui_release");
    // For administrators, with a reason of at least ten characters.
    Answer force_write(const std::string& reason);
    // Reads whether the share is there and who holds the lock; true when anything has changed. A share that
    // hangs counts as gone after some seconds.
    bool look();
    // Binds the team's database again where an empty one has stood in for it while it was out of reach; true
    // when it is back.
    bool leave_stand_in();
    // The last look got no answer in time.
    bool share_hangs() const { return hangs_; }
    // Called on the heartbeat's thread when another workstation has taken the lock.
    std::function<void()> on_write_lost;
    // After that call: this workstation only reads from now on. False when that is known already.
    bool give_up_lost_write();

    void audit(const std::string& action, const std::string& entity, const std::string& entity_id,
        const Json& details = Json::object(), const std::string& reason = {},
        std::optional<long long> user = {}) const; // nobody named: who is logged in
    std::filesystem::path db_path() const;
    // The accounts; none before `open`.
    shared_db::UserService* users() const { return users_.get(); }
    // To change those of others. Throws UserError unless he who is logged in is an administrator still.
    shared_db::UserService& users_to_manage() const;
    std::string session_id() const { return backends_.mode()->auth.session_id; }

private:
    struct Sight {
        bool answers = false;
        Json lock;
        LockHolder holder = LockHolder::present;
        Json checkout;
    };
    static Sight look_at(const RuntimeMode& mode);
    std::shared_ptr<shared_db::SharedDbLockManager> lock() const;
    void start_heartbeat();
    void become_writer(
        const Json& record, const char* action, const Json& details, const std::string& reason);
    void become_reader(const std::string& status);
    void become_user(const shared_db::User& user);
    std::string refusal(const std::string& min_role) const;
    // Looks once more right before the right is given: why this login, its role or this database is no longer
    // the same.
    std::string changed_meanwhile(const std::string& min_role);

    RuntimeBackends& backends_;
    std::unique_ptr<shared_db::UserService> users_;
    std::unique_ptr<shared_db::SessionService> sessions_;
    std::string db_id_; // of the file at the login: another one in its place is not the team's database
    mutable std::mutex mutex_;
    std::shared_ptr<shared_db::SharedDbLockManager> lock_;
    std::mutex look_mutex_;
    std::future<Sight> sight_; // of a look that still waits for the share
    std::chrono::steady_clock::time_point look_began_;
    std::atomic<bool> hangs_ = false;
};

}
