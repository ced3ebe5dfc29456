#pragma once

#include "foundation/json.h"

#include <chrono>
#include <string>
#include <string_view>

// What a team checkout is called in each situation. Plain functions on the summary record.
namespace orvedo::team_checkout {

namespace phase {
inline constexpr const char* CONTEXT_PENDING = "context_pending";
inline constexpr const char* CONTEXT_ERROR = "context_error";
inline constexpr const char* READY_FOR_CHECKOUT = "ready_for_checkout";
inline constexpr const char* LOCKED_BY_OTHER = "locked_by_other";
inline constexpr const char* CHECKOUT_ACTIVE_CLEAN = "checkout_active_clean";
inline constexpr const char* CHECKOUT_ACTIVE_DIRTY = "checkout_active_dirty";
inline constexpr const char* RECOVERY_REQUIRED = "recovery_required";
inline constexpr const char* COMMIT_PARTIAL_PENDING = "commit_partial_pending";
inline constexpr const char* STALE_LOCK_DETECTED = "stale_lock_detected";
inline constexpr const char* RELEASED_OR_INACTIVE = "released_or_inactive";
}

// German, for the status display.
std::string status_label_for_phase(std::string_view phase);

struct CheckoutPhase {
    std::string phase;
    std::string state_reason;
    std::string blocking_reason; // empty when nothing keeps the user from working
};

CheckoutPhase derive_checkout_phase(const Json& summary);
// Turns a phase that contradicts the summary into a context error.
CheckoutPhase enforce_forbidden_phase_combinations(const Json& summary, CheckoutPhase derived);

enum class OperationState {
    idle,
    acquire_in_progress,
    sync_in_progress,
    commit_in_progress,
    release_in_progress,
    takeover_in_progress,
    recovery_action_in_progress,
};
const char* name_of(OperationState state);
const char* title_of(OperationState state); // German
// Unknown names count as idle.
OperationState operation_state_from(std::string_view name);

// True when the stored operation was left behind by a crash.
bool is_operation_stuck(const Json& state, const std::string& app_instance_id,
    std::chrono::system_clock::time_point now = std::chrono::system_clock::now());

// What an action answers that has worked.
Json succeeded(const char* status);
// "success", "partial" or "failed"
std::string classify_event_status(const Json& payload);
std::string compose_transition_reason(const Json& payload);

bool is_dirty(const Json& summary);

}
