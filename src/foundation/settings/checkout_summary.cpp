/*
 * Translates the checkout enumerations to the names used in state files and logs, and answers
 * questions about a summary. Each table is indexed by the enumerator's value, so its order must
 * match the header's declaration. Operations and codes can also be read back from text, with
 * unknown names falling to the first enumerator.
 */
#include "foundation/settings/checkout_summary.h"

#include "foundation/text.h"

#include <algorithm>

namespace orvedo {

namespace {

// In the order of their enumerations.

constexpr const char* PHASES[] = {"context_pending", "context_error", "ready_for_checkout", "locked_by_other",
    "checkout_active_clean", "checkout_active_dirty", "recovery_required", "commit_partial_pending",
    "stale_lock_detected", "released_or_inactive"};
constexpr const char* OPERATIONS[] = {"idle", "acquire_in_progress", "sync_in_progress", "commit_in_progress",
    "release_in_progress", "takeover_in_progress", "recovery_action_in_progress"};
// The empty first entry stands for none, so a missing code is written as empty text and read back
// as none.
constexpr const char* CODES[] = {"", "mode_inactive", "path_missing", "path_unreachable", "db_id_missing",
    "context_exception", "not_logged_in", "role_not_allowed", "lock_exists", "lock_missing", "lock_not_owned",
    "lock_refresh_failed", "stale_lock_detected", "release_failed", "takeover_failed", "disk_full",
    "dirty_open", "write_blocked", "no_checkout", "state_update_failed", "journal_write_failed",
    "workspace_prepare_failed", "workspace_sync_failed", "action_failed", "commit_failed", "commit_conflict",
    "files_pending", "file_commit_failed", "data_committed_files_pending", "data_committed_state_sync_failed",
    "success", "files_committed", "nothing_to_commit", "already_owned", "acquired", "released",
    "workspace_synced", "resumed", "continued_offline", "aborted", "taken_over", "no_lock", "lock_refreshed"};
constexpr const char* DIRTY[] = {"clean", "dirty", "unknown"};

// Compares each length with the last enumerator: ten phases, the last with value 9. A forgotten
// name stops the build, but two swapped names do not. An enumerator added at the end must also be
// named here.
static_assert(std::size(PHASES) == static_cast<size_t>(CheckoutPhase::released_or_inactive) + 1);
static_assert(std::size(OPERATIONS) == static_cast<size_t>(OperationState::recovery_action_in_progress) + 1);
static_assert(std::size(CODES) == static_cast<size_t>(CheckoutCode::lock_refreshed) + 1);

// Blanks around the name and its case do not matter: " Sync_In_Progress " is found at index 2,
// which is sync_in_progress. Entries of the tables must be lower case to be found. Value() is
// zero, so the first enumerator has to be the harmless default.
template <class Value, size_t COUNT>
Value value_named(const char* const (&names)[COUNT], std::string_view name)
{
    const auto* found = std::ranges::find(names, to_lower(trimmed(name)));
    return found == std::end(names) ? Value() : static_cast<Value>(found - names);
}

}

const char* name_of(CheckoutPhase phase)
{
    // The index is not checked; the value must be a declared enumerator, not a number cast from
    // elsewhere.
    return PHASES[static_cast<size_t>(phase)];
}

const char* name_of(OperationState state)
{
    return OPERATIONS[static_cast<size_t>(state)];
}

OperationState operation_state_from(std::string_view name)
{
    return value_named<OperationState>(OPERATIONS, name);
}

const char* name_of(CheckoutCode code)
{
    return CODES[static_cast<size_t>(code)];
}

CheckoutCode checkout_code_from(std::string_view name)
{
    return value_named<CheckoutCode>(CODES, name);
}

// commit_failed and commit_conflict do not count.
bool is_incomplete_commit(CheckoutCode code)
{
    return code == CheckoutCode::files_pending || code == CheckoutCode::file_commit_failed
        || code == CheckoutCode::data_committed_files_pending
        || code == CheckoutCode::data_committed_state_sync_failed;
}

const char* name_of(DirtyStatus status)
{
    return DIRTY[static_cast<size_t>(status)];
}

bool CheckoutSummary::is_write_ready() const
{
    const bool is_active = checkout_phase == CheckoutPhase::checkout_active_clean
        || checkout_phase == CheckoutPhase::checkout_active_dirty;
    // All conditions must hold together. Uncommitted changes do not prevent writing, as the dirty
    // phase counts as active. A summary with its default values is not ready, since its phase is
    // pending and write_blocked starts as true.
    return is_active && lock_owned && has_working_copy() && !write_blocked;
}

}
