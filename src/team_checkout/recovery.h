#pragma once

#include "team_checkout/context.h"
#include "team_checkout/outcome.h"

namespace orvedo::team_checkout {

enum class Workspace { keep, remove };

// The ways out of an interrupted checkout. What they cannot foresee is thrown.
class TeamCheckoutRecoveryService {
public:
    explicit TeamCheckoutRecoveryService(TeamCheckoutContext context) : context_(std::move(context)) { }

    // True when the lock is free, or was left behind by an earlier run of the program of the same user on
    // this machine: nobody has to be asked before it is taken again.
    static bool may_take_lock(const Json& lock_diagnostics);

    // Goes on with the working copy and its open changes.
    Outcome resume_checkout() const;
    // Gives up the open changes and the lock.
    Outcome abort_checkout(const std::string& reason, Workspace workspace) const;
    // Takes the lock from whoever holds it. Changes that are still open here are kept.
    Outcome force_takeover_checkout(const std::string& reason) const;
    // Where the user has taken no side, his version goes home.
    Outcome retry_last_commit() const;

private:
    void remove_changed_files() const;

    TeamCheckoutContext context_;
};

}
