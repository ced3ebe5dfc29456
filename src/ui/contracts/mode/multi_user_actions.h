#pragma once

#include <QString>

namespace orvedo::ui {

// What a user can do about the shared database, in the order of the header's popovers.
enum class MultiUserAction {
    request_write_access,
    release_write_access,
    force_write_access,
    request_checkout,
    release_checkout,
    sync_workspace,
    commit_changes,
    open_recovery,
    force_takeover,
    logout,
};

struct WriteRelease {
    bool ok = false;
    QString message;
};

// Login, writer lock and team checkout, as far as the window must start them. `ui/multiuser` implements it
// and hands itself to the window; without it nobody logs in and a shared database is only read.
class MultiUserActions {
public:
    virtual ~MultiUserActions() = default;

    virtual bool is_enabled(MultiUserAction action) const = 0;
    // Tells the user what has come of it, in front of whatever dialog is open.
    virtual void run(MultiUserAction action) = 0;

    // Before something is stored: the share may have gone since the last look, or a colleague taken the right
    // to write.
    virtual void look_now() { }

    // Called soon after the window has appeared, and after the settings have changed the database.
    virtual void start_login() = 0;
    virtual WriteRelease release_write_access() = 0;
    // The program shall end: asks what happens to work that only this workstation has. False when it stays.
    virtual bool may_close() { return true; }
    // Before another database is bound: ends the session and gives back the writer lock.
    virtual void log_out() = 0;
    // The program ends: the same, and the workers stop. Closing goes on when it fails.
    virtual void shut_down() = 0;
};

}
