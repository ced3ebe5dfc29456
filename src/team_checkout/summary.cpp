/*
 * Builds the snapshot of the checkout that the window shows. build_summary resolves the context,
 * reads the stored record and lets one helper after another fill in its share. Their order
 * matters, since later ones read or overrule what earlier ones wrote: the journal corrects the
 * record, the session flags need lock and write block, and the phase is derived last. Two members
 * do more than fill the summary: add_operation_state may write an idle state back to the record,
 * and apply_transient_context_policy counts failures from call to call. Both guard the members
 * they share with mutex_.
 */
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"
#include "team_checkout/phases.h"
#include "team_checkout/runtime.h"

#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("team_checkout");

// The longest gap between two failures of one series. Failures at 0, 10 and 20 seconds make three;
// one at 0 and the next at 16 make one each.
constexpr std::chrono::seconds FAILURE_WINDOW{15};
// The third failure of a series is the first that is shown as an error. The message in
// apply_transient_context_policy spells out this 3, so the two must change together.
constexpr int FAILURES_UNTIL_ERROR = 3;

// context_pending starts as false and is raised later by a session transition, a running operation
// or a failure that is still tolerated.
CheckoutSummary summary_of_context(const TeamCheckoutContext& context)
{
    CheckoutSummary summary;
    summary.is_known = true;
    summary.active = context.active;
    summary.context_pending = false;
    summary.context_ok = context.ok;
    summary.context_error = context.error;
    summary.context_error_code = context.error_code;
    summary.db_path = context.db_path;
    summary.db_id = context.db_id;
    summary.state_path = context.state_path;
    return summary;
}

// The one place where the stored record is read for the window.
void add_state(CheckoutSummary& summary, const Json& state)
{
    summary.checkout_id = text_at(state, "checkout_id");
    summary.checkout_active = flag_at(state, "checkout_active");
    summary.workspace_ready = flag_at(state, "workspace_ready");
    summary.workspace_base_fingerprint = text_at(state, "workspace_base_fingerprint");
    // "unknown" ranks highest: with dirty_state set as well, the result is still unknown. After
    // that either the text or the flag is enough for dirty, and any other text without the flag
    // counts as clean.
    const auto dirty = to_lower(trimmed_at(state, "dirty_status"));
    summary.dirty_status = dirty == "unknown"               ? DirtyStatus::unknown
        : dirty == "dirty" || flag_at(state, "dirty_state") ? DirtyStatus::dirty
                                                            : DirtyStatus::clean;
    summary.dirty_count = as_int(get(state, "dirty_count"));
    summary.recovery_required = flag_at(state, "recovery_required");
    summary.journal_write_failed = flag_at(state, "journal_write_failed");
    // A first answer from the whole record; add_journal replaces it when the journal can be relied
    // on.
    summary.write_blocked = TeamCheckoutStateService::is_write_blocked(state);
    summary.last_commit_status = checkout_code_from(text_at(state, "last_commit_status"));
    // Texts that go over unchanged. Each pair ties a member to its field in the record, so another
    // text needs just another pair.
    const std::pair<std::string CheckoutSummary::*, const char*> texts[]
        = {{&CheckoutSummary::workspace_last_sync_at, "workspace_last_sync_at"},
            {&CheckoutSummary::last_commit_at, "last_commit_at"},
            {&CheckoutSummary::last_commit_error, "last_commit_error"},
            {&CheckoutSummary::last_error, "last_error"},
            {&CheckoutSummary::last_journal_error, "last_journal_error"},
            {&CheckoutSummary::last_file_transfer_error, "last_file_transfer_error"},
            {&CheckoutSummary::last_inconsistent_at, "last_inconsistent_at"},
            {&CheckoutSummary::last_event, "last_event"},
            {&CheckoutSummary::last_event_status, "last_event_status"},
            {&CheckoutSummary::last_transition_reason, "last_transition_reason"},
            {&CheckoutSummary::last_transition_at, "last_transition_at"},
            {&CheckoutSummary::last_transition_code, "last_transition_code"}};
    for (const auto& [member, field] : texts)
        summary.*member = text_at(state, field);
}

void add_lock(CheckoutSummary& summary, const TeamCheckoutContext& context, const Json& state)
{
    if (!context.db_path.empty())
        summary.lock = context.lock_manager().get_lock_diagnostics(context.lock_info);
    summary.lock_owned = flag_at(summary.lock, "owned_by_self");
    // The actor named by the lock itself comes before the owner in the record, which may be older.
    summary.lock_owner = text_or(actor_display(get(summary.lock, "actor")), text_at(state, "lock_owner"));
    summary.lock_exists = flag_at(summary.lock, "exists");
    summary.lock_stale = flag_at(summary.lock, "stale");
}

// Without a database id there is no folder to point to, since the workspace is found by that id.
void add_workspace(CheckoutSummary& summary, const TeamCheckoutContext& context)
{
    if (context.db_id.empty())
        return;
    const auto paths = context.workspace().paths();
    summary.workspace_root = paths.root;
    summary.working_db_path = paths.working_db;
    summary.working_db_exists = is_file(paths.working_db);
}

// The journal knows better than the state how much is open, unless it has missed a change.
void add_journal(CheckoutSummary& summary, const TeamCheckoutContext& context)
{
    // An empty checkout id would ask for the open entries of every checkout, so it ends here and
    // the values from the record stand.
    if (summary.checkout_id.empty() || context.db_id.empty() || !is_file(context.journal().path()))
        return;
    const auto open = context.journal().get_open_status(summary.checkout_id);
    if (!open)
        return;
    // The count is taken over even after a failed journal write, but then the status and the write
    // block stay as the record has them. Otherwise a journal that missed the one change and counts
    // 0 would make the copy look clean.
    summary.dirty_count = open->dirty_count();
    if (summary.journal_write_failed)
        return;
    summary.dirty_status = open->dirty_state() ? DirtyStatus::dirty : DirtyStatus::clean;
    // With a complete journal, a required recovery is the one thing that still blocks writing.
    summary.write_blocked = summary.recovery_required;
}

// Needs add_lock, add_workspace and add_journal before it. During a transition the session is
// neither available nor writable, even when the working copy and the lock are there.
void add_local_session(CheckoutSummary& summary, const database::MultiUserState& state)
{
    const bool in_transition = state.local_session_transition_active;
    summary.local_session_available = !in_transition && summary.has_working_copy();
    summary.local_session_writable
        = summary.local_session_available && summary.lock_owned && !summary.write_blocked;
    if (!in_transition)
        return;
    summary.context_pending = true;
    summary.pending_reason = text_or(state.local_session_transition_reason,
        "Lokale Session wird für Rebuild/Reacquire kontrolliert neu aufgebaut.");
}

void add_phase(CheckoutSummary& summary)
{
    // The derived phase is not used directly: the check for forbidden combinations has the last
    // word on phase and reasons.
    const auto derived = enforce_forbidden_phase_combinations(summary, derive_checkout_phase(summary));
    summary.checkout_phase = derived.phase;
    summary.state_reason = derived.state_reason;
    summary.blocking_reason = derived.blocking_reason;
    summary.status_label = status_label_for_phase(derived.phase);
    if (summary.error_hint.empty())
        summary.error_hint = text_or(summary.blocking_reason, summary.state_reason);
    // An event from the record is kept. Without one, this refresh stands in as the event; that
    // goes into the summary alone, so its time is a new one at each refresh until the record has
    // an event.
    if (!summary.last_event.empty())
        return;
    summary.last_event = summary.context_ok ? "SNAPSHOT_REFRESH_COMPLETED" : "SNAPSHOT_REFRESH_FAILED";
    summary.last_event_status = summary.context_ok ? "success" : "failed";
    summary.last_transition_reason = text_or(summary.state_reason, summary.error_hint);
    summary.last_transition_at = utc_now_iso();
    summary.last_transition_code = name_of(derived.phase);
}

}

CheckoutSummary TeamCheckoutRuntimeService::build_summary()
{
    const auto multi_user = host_.multi_user_state();
    const auto context = resolve_runtime_context(*multi_user);
    // Without a state path a normalised default record is used, so the helpers below need no case
    // of their own for it.
    const Json state = context.state_path.empty() ? TeamCheckoutStateService::normalize_checkout_state()
                                                  : context.state_service().read_runtime_state();
    auto summary = summary_of_context(context);
    add_state(summary, state);
    add_lock(summary, context, state);
    add_workspace(summary, context);
    add_journal(summary, context);
    add_local_session(summary, *multi_user);
    // Comes after add_local_session, so the text about a running operation replaces the one about
    // a transition.
    add_operation_state(summary, context, state, multi_user->app_instance_id);
    // The first reason that is not empty becomes the hint. With both a last_error and a
    // last_commit_error, last_error is shown.
    for (const auto& reason :
        {summary.context_error, summary.last_error, summary.last_journal_error, summary.last_commit_error})
        summary.error_hint = text_or(summary.error_hint, reason);
    apply_transient_context_policy(summary);
    add_phase(summary);
    return summary;
}

// An operation that a crash has left behind is put right here, so that the user is not locked out.
void TeamCheckoutRuntimeService::add_operation_state(CheckoutSummary& summary,
    const TeamCheckoutContext& context, const Json& state, const std::string& app_instance_id)
{
    // Copied under the mutex, so that writing the record further down does not hold up other
    // threads.
    OperationState running;
    {
        const std::lock_guard lock(mutex_);
        running = operation_;
    }
    // On a full disk the end of an operation is not written down.
    const bool ours = as_int(get(state, "operation_actor_pid")) == platform::process_id()
        && text_at(state, "operation_actor_app") == app_instance_id;
    // For a record of this process and app instance the memory decides: a stored operation whose
    // end was not written down counts as idle once operation_ is idle. For a record of somebody
    // else the stored state decides, and our own operation is used when that is idle.
    const auto stored = ours ? running : operation_state_from(text_at(state, "operation_state"));
    summary.operation_state = stored == OperationState::idle ? running : stored;
    summary.stuck_operation_detected
        = !ours && running == OperationState::idle && is_operation_stuck(state, app_instance_id);
    const auto effective = summary.operation_state;
    if (summary.stuck_operation_detected) {
        const auto reason
            = fmt::format("Vorherige Operation wurde nicht sauber beendet ({}).", title_of(effective));
        LOG.warning("stuck_operation_detected: operation_state={} actor_pid={} actor_app={}",
            name_of(effective), as_int(get(state, "operation_actor_pid")),
            text_at(state, "operation_actor_app"));
        summary.stuck_operation_reason = reason;
        // The former state moves to the stuck_ fields, and the actor is cleared together with the
        // operation. Only when this was stored does the summary turn to idle.
        const bool repaired = context.state_service().change([&](Json& changed) {
            changed["stuck_operation_last_state"] = name_of(effective);
            changed["stuck_operation_detected_at"] = utc_now_iso();
            changed["stuck_operation_reason"] = reason;
            changed["operation_state"] = name_of(OperationState::idle);
            changed["operation_state_at"] = utc_now_iso();
            changed["operation_actor_pid"] = 0;
            changed["operation_actor_app"] = "";
        });
        if (repaired) {
            summary.operation_state = OperationState::idle;
            LOG.warning(
                "stuck_state_normalized: previous_operation_state={} reason={}", name_of(effective), reason);
        }
    } else if (summary.active && effective != OperationState::idle) {
        summary.context_pending = true;
        summary.pending_reason = fmt::format("Team-Checkout-Operation läuft ({}).", title_of(effective));
    }
}

// A share that does not answer for a moment is no error yet.
void TeamCheckoutRuntimeService::apply_transient_context_policy(CheckoutSummary& summary)
{
    // With a writable local session the user can go on working, so that case is not treated as a
    // delay. Other error codes are shown at once.
    const auto code = summary.context_error_code;
    const bool transient = summary.active && !summary.context_ok && !summary.local_session_writable
        && (code == CheckoutCode::path_unreachable || code == CheckoutCode::context_exception);
    int count = 0;
    {
        const std::lock_guard lock(mutex_);
        const auto now = std::chrono::steady_clock::now();
        // A refresh without such a failure ends the series: after two failures and one good
        // refresh, the next failure is number 1 again.
        if (!transient || now - context_failures_.last_at > FAILURE_WINDOW)
            context_failures_ = {};
        if (!transient)
            return;
        // The time moves along with each failure, so the window limits the gap between neighbours
        // and not the length of the series.
        context_failures_.last_at = now;
        count = ++context_failures_.count;
    }
    // From the third failure on, the summary keeps the real error hint gathered in build_summary;
    // the first two have it replaced by the waiting text.
    if (count >= FAILURES_UNTIL_ERROR)
        return;
    summary.context_pending = true;
    summary.pending_reason = summary.error_hint
        = fmt::format("Team-Basis reagiert verzögert. Erneuter Versuch ({}/3).", count);
}

}
