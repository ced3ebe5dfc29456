#pragma once

#include "foundation/json.h"

#include <filesystem>

// Where the team checkout of this workstation stands: what its service hands on to the binding of the
// database and to the window. The names of these enumerations stand in the checkout's state file and in logs.
namespace orvedo {

enum class CheckoutPhase {
    context_pending,
    context_error,
    ready_for_checkout,
    locked_by_other,
    checkout_active_clean,
    checkout_active_dirty,
    recovery_required,
    commit_partial_pending,
    stale_lock_detected,
    released_or_inactive,
};
const char* name_of(CheckoutPhase phase);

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
// Unknown names count as idle.
OperationState operation_state_from(std::string_view name);

// What an action has come to, or what keeps the checkout from working.
enum class CheckoutCode {
    none,
    // the team's database
    mode_inactive,
    path_missing,
    path_unreachable,
    db_id_missing,
    context_exception,
    // who may do what
    not_logged_in,
    role_not_allowed,
    lock_exists,
    lock_missing,
    lock_not_owned,
    lock_refresh_failed,
    stale_lock_detected,
    release_failed,
    takeover_failed,
    // the working copy
    disk_full,
    dirty_open,
    write_blocked,
    no_checkout,
    state_update_failed,
    journal_write_failed,
    workspace_prepare_failed,
    workspace_sync_failed,
    action_failed,
    // commits
    commit_failed,
    commit_conflict,
    files_pending,
    file_commit_failed,
    data_committed_files_pending,
    data_committed_state_sync_failed,
    // what has worked
    success,
    files_committed,
    nothing_to_commit,
    already_owned,
    acquired,
    released,
    workspace_synced,
    resumed,
    continued_offline,
    aborted,
    taken_over,
    no_lock,
    lock_refreshed,
};
const char* name_of(CheckoutCode code);
// Unknown names count as none.
CheckoutCode checkout_code_from(std::string_view name);
// The rows are with the team, or the files are, but not both.
bool is_incomplete_commit(CheckoutCode code);

enum class DirtyStatus { clean, dirty, unknown };
const char* name_of(DirtyStatus status);

struct CheckoutSummary {
    bool is_known = false; // false until it was read for the first time
    bool active = false; // the operating mode is the team checkout
    std::string db_id;
    std::filesystem::path db_path; // of the team
    std::filesystem::path state_path;
    bool context_ok = false; // the team's database answers
    CheckoutCode context_error_code = CheckoutCode::none;
    std::string context_error; // German, as are all texts below
    bool context_pending = true;
    std::string pending_reason;

    std::string checkout_id;
    bool checkout_active = false;
    bool lock_exists = false;
    bool lock_owned = false; // by this process
    bool lock_stale = false;
    std::string lock_owner;
    Json lock = Json::object(); // all that is known of the lock and its holder

    std::filesystem::path workspace_root;
    std::filesystem::path working_db_path;
    bool working_db_exists = false;
    bool workspace_ready = false;
    std::string workspace_base_fingerprint;
    std::string workspace_last_sync_at; // when the copy was taken
    bool local_session_available = false; // the program may work on the copy
    bool local_session_writable = false;

    DirtyStatus dirty_status = DirtyStatus::clean;
    int dirty_count = 0; // changes that wait for the next commit
    bool recovery_required = false;
    bool journal_write_failed = false;
    bool write_blocked = true;
    CheckoutCode last_commit_status = CheckoutCode::none;
    std::string last_commit_at;
    std::string last_commit_error;
    std::string last_error;
    std::string last_journal_error;
    std::string last_file_transfer_error;
    std::string last_inconsistent_at;

    OperationState operation_state = OperationState::idle;
    bool stuck_operation_detected = false; // a crash has left it behind
    std::string stuck_operation_reason;

    CheckoutPhase checkout_phase = CheckoutPhase::context_pending;
    std::string status_label = "Checkout wird vorbereitet";
    std::string state_reason;
    std::string blocking_reason; // empty when nothing keeps the user from working
    std::string error_hint;
    std::string last_event;
    std::string last_event_status; // "success", "partial" or "failed"
    std::string last_transition_reason;
    std::string last_transition_at;
    std::string last_transition_code;

    bool is_dirty() const { return dirty_count > 0 || dirty_status == DirtyStatus::dirty; }
    bool has_working_copy() const { return workspace_ready && working_db_exists; }
    bool is_write_ready() const;
};

struct CheckoutCapabilities {
    bool can_acquire_checkout = false;
    bool can_release_checkout = false;
    bool can_sync_workspace = false;
    bool can_commit = false;
    bool can_open_recovery = false;
    bool can_force_takeover = false;
    bool can_retry_last_commit = false;
    bool can_abort_checkout = false;
    bool can_resume = false;
    bool recovery_enabled_due_to_stuck_state = false;
    std::string capability_block_reason;

    bool operator==(const CheckoutCapabilities&) const = default;
};

}
