#pragma once

#include "team_checkout/runtime.h"
#include "ui/multiuser/team_session.h"

namespace orvedo::ui {

enum class CheckoutAction { acquire, release, sync, commit, resume, retry_commit, abort, force_takeover };

// The team checkout of this workstation, without a window. Each call may wait for the network. While the
// working copy is taken or replaced, the program reads from the team's database; afterwards the stores are
// bound anew, also when the action has failed.
class CheckoutSession {
public:
    explicit CheckoutSession(RuntimeBackends& backends) : backends_(backends), runtime_(backends) { }

    // The reason is for a takeover.
    TeamSession::Answer run(CheckoutAction action, const std::string& reason = {});
    // What both sides have changed; `run` says with `asks` when there is any. Both throw.
    std::vector<team_checkout::OpenConflict> list_conflicts() const { return runtime_.list_conflicts(); }
    void settle_conflicts(const std::vector<team_checkout::Side>& sides) { runtime_.settle_conflicts(sides); }
    void mark_read(const std::vector<std::string>& notes) { runtime_.mark_read(notes); }
    enum class Look {
        same,
        changed,
        rebound, // other rights or another database than before
    };
    // Looks where the checkout stands, and keeps its lock fresh. Call it every few seconds.
    Look look();
    // Before the working copy is left: the next look knows each change in it. False when that fails.
    bool count_changes() { return runtime_.count_changes(); }
    // After a login or a change of the mode.
    void refresh();
    // Without the share: what this user has left open on this PC, and the way back to it after his login.
    std::optional<team_checkout::OpenCheckout> find_open_checkout() const
    {
        return runtime_.find_open_checkout();
    }
    void continue_offline();
    // What the user has to know of a copy that is more than a week old; once for each.
    std::string take_age_note() const;

private:
    team_checkout::TeamCheckoutActionResult carry_out(CheckoutAction action, const std::string& reason);
    void set_transition(bool active);
    void publish(const team_checkout::TeamCheckoutRuntimeSnapshot& now);

    RuntimeBackends& backends_;
    std::mutex mutex_; // an action is running
    team_checkout::TeamCheckoutRuntimeService runtime_;
};

}
