/*
 * Works out from the summary of a checkout which actions the user may take now. A running
 * operation blocks them all; otherwise the phase decides, and a stuck operation opens the ways out
 * on top of that. If nothing is allowed, or an operation is running or stuck, a reason is given as
 * a short text with the state in it. Nothing is changed here: the answer holds for the summary
 * passed in.
 */
#include "team_checkout/commit.h"
#include "team_checkout/runtime.h"

namespace orvedo::team_checkout {

namespace {

// Something of a checkout is there that can be given up.
bool is_held(const CheckoutSummary& summary)
{
    // One of them is enough: a working copy left on the disk counts even without a lock.
    return summary.lock_owned || summary.lock_exists || summary.checkout_active || summary.working_db_exists;
}

// The phases fall into three groups that do not overlap: interrupted, foreign and active. Most
// flags need one of these groups and, in addition, the lock or the right to take it.
CheckoutCapabilities allowed_by_phase(const CheckoutSummary& summary, bool is_admin)
{
    using enum CheckoutPhase;
    const auto phase = summary.checkout_phase;
    const bool ready = summary.context_ok;
    const bool own_lock = ready && summary.lock_owned;
    const bool may_take_lock = ready && TeamCheckoutRecoveryService::may_take_lock(summary.lock);
    const bool interrupted = phase == recovery_required || phase == commit_partial_pending;
    const bool is_foreign = phase == locked_by_other || phase == stale_lock_detected;
    const bool is_active = phase == checkout_active_clean || phase == checkout_active_dirty;

    CheckoutCapabilities allowed;
    allowed.can_open_recovery = interrupted || is_foreign || phase == context_error;
    allowed.can_acquire_checkout = ready && phase == ready_for_checkout;
    // Only without changes. With changes the way out is to commit or to abort.
    allowed.can_release_checkout = own_lock && phase == checkout_active_clean;
    allowed.can_sync_workspace = own_lock && phase == checkout_active_clean;
    // Phase and count must agree: a dirty phase with a count of 0 allows no commit.
    allowed.can_commit
        = own_lock && summary.has_working_copy() && summary.dirty_count > 0 && phase == checkout_active_dirty;
    // There are two ways to go on: the lock is still ours after an interruption, or it may be
    // taken, which also covers a stale one. A stale lock that may not be taken leaves only
    // recovery and, for an administrator, the takeover.
    allowed.can_resume
        = (own_lock && interrupted) || (may_take_lock && (interrupted || phase == stale_lock_detected));
    allowed.can_abort_checkout = ready && is_held(summary) && (interrupted || is_active);
    allowed.can_force_takeover = ready && is_admin && summary.lock_exists && is_foreign;
    allowed.can_retry_last_commit
        = own_lock && summary.has_working_copy() && interrupted && is_retryable(summary.last_commit_status);
    return allowed;
}

// After a crash the ways out are open in every phase.
void allow_recovery(CheckoutCapabilities& allowed, const CheckoutSummary& summary, bool is_admin)
{
    allowed.can_open_recovery = true;
    // Replaces the answer of the phase. With a working copy left over in the phase
    // ready_for_checkout, giving up was not allowed before and is now.
    allowed.can_abort_checkout = is_held(summary);
    allowed.can_force_takeover = is_admin && summary.lock_exists && !summary.lock_owned;
    allowed.recovery_enabled_due_to_stuck_state = true;
}

}

CheckoutCapabilities build_capabilities(const CheckoutSummary& summary, bool is_admin)
{
    const auto operation = summary.operation_state;
    const bool stuck = summary.stuck_operation_detected;
    CheckoutCapabilities allowed;
    if (operation != OperationState::idle && !stuck) {
        allowed.capability_block_reason = std::string("operation_in_progress:") + name_of(operation);
        return allowed;
    }
    // An inactive checkout keeps the defaults. Unless it is stuck, it ends below with the reason
    // no_capability_path.
    if (summary.active)
        allowed = allowed_by_phase(summary, is_admin);
    if (stuck && summary.context_ok) {
        allow_recovery(allowed, summary, is_admin);
        // The state still names an operation that will not finish, so the ordinary steps wait
        // until it is cleared. Resuming and retrying stay as the phase has set them.
        if (operation != OperationState::idle)
            allowed.can_acquire_checkout = allowed.can_release_checkout = allowed.can_sync_workspace
                = allowed.can_commit = false;
        allowed.capability_block_reason = operation == OperationState::idle
            ? "stuck_operation_normalized"
            : std::string("stuck_operation:") + name_of(operation);
    } else if (allowed == CheckoutCapabilities()) {
        allowed.capability_block_reason
            = std::string("no_capability_path:phase=") + name_of(summary.checkout_phase);
    }
    return allowed;
}

}
