#include "foundation/json_access.h"
#include "foundation/text.h"
#include "team_checkout/commit.h"
#include "team_checkout/runtime.h"

#include <algorithm>

namespace orvedo::team_checkout {

namespace {

constexpr const char* ACTIONS[] = {"can_acquire_checkout", "can_release_checkout", "can_sync_workspace",
    "can_commit", "can_open_recovery", "can_force_takeover", "can_retry_last_commit", "can_abort_checkout",
    "can_resume"};

bool is_one_of(std::string_view name, std::initializer_list<std::string_view> names)
{
    return std::ranges::find(names, name) != names.end();
}

// Something of a checkout is there that can be given up.
bool is_held(const Json& summary)
{
    return flag_at(summary, "lock_owned") || flag_at(summary, "lock_exists")
        || flag_at(summary, "checkout_active") || flag_at(summary, "working_db_exists");
}

void allow_by_phase(Json& allowed, const Json& summary, bool is_admin)
{
    using namespace phase;
    const auto phase = text_at(summary, "checkout_phase");
    const bool ready = flag_at(summary, "context_ok");
    const bool own_lock = ready && flag_at(summary, "lock_owned");
    const bool may_take_lock
        = ready && TeamCheckoutRecoveryService::may_take_lock(object_at(summary, "lock"));
    const bool workspace = flag_at(summary, "workspace_ready") && flag_at(summary, "working_db_exists");
    const bool interrupted = is_one_of(phase, {RECOVERY_REQUIRED, COMMIT_PARTIAL_PENDING});
    const auto last_commit = to_lower(trimmed_at(summary, "last_commit_status"));
    const bool retryable = std::ranges::find(RETRYABLE_STATUSES, last_commit) != std::end(RETRYABLE_STATUSES);

    allowed["can_open_recovery"]
        = interrupted || is_one_of(phase, {CONTEXT_ERROR, LOCKED_BY_OTHER, STALE_LOCK_DETECTED});
    allowed["can_acquire_checkout"] = ready && phase == READY_FOR_CHECKOUT;
    allowed["can_release_checkout"] = own_lock && phase == CHECKOUT_ACTIVE_CLEAN;
    allowed["can_sync_workspace"] = own_lock && phase == CHECKOUT_ACTIVE_CLEAN;
    allowed["can_commit"]
        = own_lock && workspace && as_int(get(summary, "dirty_count")) > 0 && phase == CHECKOUT_ACTIVE_DIRTY;
    allowed["can_resume"]
        = (own_lock && interrupted) || (may_take_lock && (interrupted || phase == STALE_LOCK_DETECTED));
    allowed["can_abort_checkout"] = ready && is_held(summary)
        && (interrupted || is_one_of(phase, {CHECKOUT_ACTIVE_CLEAN, CHECKOUT_ACTIVE_DIRTY}));
    allowed["can_force_takeover"] = ready && is_admin && flag_at(summary, "lock_exists")
        && is_one_of(phase, {LOCKED_BY_OTHER, STALE_LOCK_DETECTED});
    allowed["can_retry_last_commit"] = own_lock && workspace && interrupted && retryable;
}

// After a crash the ways out are open in every phase.
void allow_recovery(Json& allowed, const Json& summary, bool is_admin)
{
    allowed["can_open_recovery"] = true;
    allowed["can_abort_checkout"] = is_held(summary);
    allowed["can_force_takeover"]
        = is_admin && flag_at(summary, "lock_exists") && !flag_at(summary, "lock_owned");
    allowed["recovery_enabled_due_to_stuck_state"] = true;
}

}

Json build_capabilities(const Json& summary, bool is_admin)
{
    Json allowed = Json::object();
    for (const char* action : ACTIONS)
        allowed[action] = false;
    allowed["recovery_enabled_due_to_stuck_state"] = false;
    allowed["capability_block_reason"] = "";

    const auto operation = operation_state_from(text_at(summary, "operation_state"));
    const bool stuck = flag_at(summary, "stuck_operation_detected");
    const bool running = operation != OperationState::idle && !stuck;
    if (flag_at(summary, "active") && !running)
        allow_by_phase(allowed, summary, is_admin);
    if (running) {
        allowed["capability_block_reason"] = std::string("operation_in_progress:") + name_of(operation);
    } else if (stuck && flag_at(summary, "context_ok")) {
        allow_recovery(allowed, summary, is_admin);
        if (operation != OperationState::idle)
            for (const char* action :
                {"can_acquire_checkout", "can_release_checkout", "can_sync_workspace", "can_commit"})
                allowed[action] = false;
        allowed["capability_block_reason"] = operation == OperationState::idle
            ? "stuck_operation_normalized"
            : std::string("stuck_operation:") + name_of(operation);
    } else if (std::ranges::none_of(ACTIONS, [&](const char* action) { return flag_at(allowed, action); })) {
        allowed["capability_block_reason"] = "no_capability_path:phase=" + text_at(summary, "checkout_phase");
    }
    allowed["can_abort"] = allowed["can_abort_checkout"];
    for (const char* session : {"local_session_available", "local_session_writable",
             "local_session_read_only", "team_basis_explicit_only"})
        allowed[session] = flag_at(summary, session);
    return allowed;
}

}
