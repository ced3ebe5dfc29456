#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"
#include "team_checkout/runtime.h"

#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("team_checkout");

constexpr std::chrono::seconds FAILURE_WINDOW{15};
constexpr int FAILURES_UNTIL_ERROR = 3;

// Taken over from the state as they stand there.
constexpr const char* STATE_FIELDS[] = {"checkout_id", "checkout_active", "checkout_status",
    "workspace_ready", "dirty_journal_path", "dirty_state", "dirty_status", "data_dirty_count",
    "dirty_files_count", "dirty_count", "recovery_required", "recovery_code", "last_commit_status",
    "last_commit_error", "last_commit_at", "journal_write_failed", "last_error", "last_journal_error",
    "last_file_transfer_error", "last_inconsistent_at", "last_recovery_action", "last_recovery_action_at",
    "last_recovery_note", "base_revision", "workspace_base_fingerprint"};
constexpr const char* EVENT_FIELDS[] = {"last_event", "last_event_status", "last_transition_reason",
    "last_transition_at", "last_transition_code"};

Json summary_of_context(const TeamCheckoutContext& context)
{
    Json summary{
        {"operating_mode", context.mode},
        {"active", context.active},
        {"context_pending", false},
        {"pending_reason", ""},
        {"context_ok", context.ok},
        {"context_error", context.error},
        {"context_error_code", context.error_code},
        {"db_path", from_path(context.db_path)},
        {"db_id", context.db_id},
        {"state_path", from_path(context.state_path)},
    };
    const auto state = context.state_path.empty() ? TeamCheckoutStateService::normalize_checkout_state()
                                                  : context.state_service().read_runtime_state();
    for (const char* field : STATE_FIELDS)
        summary[field] = state[field];
    for (const char* field : EVENT_FIELDS)
        summary[field] = text_at(state, field);
    summary["write_blocked"] = TeamCheckoutStateService::is_write_blocked(state);
    summary["state"] = state;
    summary["context"] = context.to_json();
    return summary;
}

void add_lock(Json& summary, const TeamCheckoutContext& context)
{
    const Json lock = context.db_path.empty()
        ? Json::object()
        : context.lock_manager().get_lock_diagnostics(context.lock_info);
    const auto owner = actor_display(get(lock, "actor"));
    summary["lock_owned"] = flag_at(lock, "owned_by_self");
    summary["lock_owner"] = owner.empty() ? text_at(summary, "state.lock_owner") : owner;
    summary["lock_exists"] = flag_at(lock, "exists");
    summary["lock_stale"] = flag_at(lock, "stale");
    summary["lock_stale_reason"] = text_at(lock, "stale_reason");
    summary["lock"] = lock;
}

void add_workspace(Json& summary, const TeamCheckoutContext& context)
{
    const Json workspace = context.db_id.empty() ? Json::object() : context.workspace().inspect_workspace();
    for (const char* field : {"workspace_root", "working_db_path", "artifacts_root", "attachments_root"})
        summary[field] = text_at(workspace, field);
    for (const char* field :
        {"working_db_exists", "artifacts_root_exists", "attachments_root_exists", "dirty_journal_exists"})
        summary[field] = flag_at(workspace, field);
    summary["workspace"] = workspace;
}

// The journal knows better than the state how much is open, unless it has missed a change.
void add_journal(Json& summary, const TeamCheckoutContext& context)
{
    summary["dirty_source"] = "state";
    const auto checkout_id = trimmed_at(summary, "checkout_id");
    if (checkout_id.empty() || !flag_at(summary, "dirty_journal_exists"))
        return;
    const auto open = context.journal().get_open_status(checkout_id);
    if (!open)
        return;
    summary["dirty_source"] = "journal";
    summary["dirty_journal_path"] = from_path(context.journal().path());
    summary["dirty_state"] = open->dirty_state();
    summary["data_dirty_count"] = open->data_dirty_count;
    summary["dirty_files_count"] = open->dirty_files_count;
    summary["dirty_count"] = open->dirty_count();
    if (flag_at(summary, "journal_write_failed"))
        return;
    summary["dirty_status"] = open->dirty_state() ? "dirty" : "clean";
    summary["write_blocked"] = flag_at(summary, "recovery_required");
}

void add_local_session(Json& summary, const database::MultiUserState& state)
{
    const bool in_transition = state.local_session_transition_active;
    const bool available
        = !in_transition && flag_at(summary, "workspace_ready") && flag_at(summary, "working_db_exists");
    const bool writable = available && flag_at(summary, "lock_owned") && !flag_at(summary, "write_blocked");
    summary["local_session_available"] = available;
    summary["local_session_writable"] = writable;
    summary["local_session_read_only"] = available && !writable;
    summary["team_basis_explicit_only"] = available;
    summary["local_session_transition_active"] = in_transition;
    summary["local_session_transition_scope"] = state.local_session_transition_scope;
    summary["local_session_transition_reason"] = state.local_session_transition_reason;
    if (!in_transition)
        return;
    summary["context_pending"] = true;
    summary["pending_reason"] = state.local_session_transition_reason.empty()
        ? "Lokale Session wird für Rebuild/Reacquire kontrolliert neu aufgebaut."
        : state.local_session_transition_reason;
}

void add_phase(Json& summary)
{
    const auto derived = enforce_forbidden_phase_combinations(summary, derive_checkout_phase(summary));
    summary["checkout_phase"] = derived.phase;
    summary["state_reason"] = derived.state_reason;
    summary["blocking_reason"] = derived.blocking_reason;
    summary["status_label"] = status_label_for_phase(derived.phase);
    if (text_at(summary, "error_hint").empty())
        summary["error_hint"] = first_text(summary, {"blocking_reason", "state_reason"});
    if (!text_at(summary, "last_event").empty())
        return;
    const bool ok = flag_at(summary, "context_ok");
    summary["last_event"] = ok ? "SNAPSHOT_REFRESH_COMPLETED" : "SNAPSHOT_REFRESH_FAILED";
    summary["last_event_status"] = ok ? "success" : "failed";
    summary["last_transition_reason"] = first_text(summary, {"state_reason", "error_hint"});
    summary["last_transition_at"] = summary["timestamp_utc"];
    summary["last_transition_code"] = derived.phase;
}

}

Json TeamCheckoutRuntimeService::build_summary()
{
    const auto state = host_.multi_user_state();
    const auto context = resolve_runtime_context(*state);
    auto summary = summary_of_context(context);
    summary["timestamp_utc"] = utc_now_iso();
    add_lock(summary, context);
    add_workspace(summary, context);
    add_journal(summary, context);
    add_local_session(summary, *state);
    add_operation_state(summary, context, state->app_instance_id);
    summary["error_hint"]
        = first_text(summary, {"context_error", "last_error", "last_journal_error", "last_commit_error"});
    apply_transient_context_policy(summary);
    add_phase(summary);
    return summary;
}

// An operation that a crash has left behind is put right here, so that the user is not locked out.
void TeamCheckoutRuntimeService::add_operation_state(
    Json& summary, const TeamCheckoutContext& context, const std::string& app_instance_id)
{
    const Json& state = summary["state"];
    OperationState running;
    {
        const std::lock_guard lock(mutex_);
        running = operation_;
    }
    // On a full disk the end of an operation is not written down.
    const bool ours = as_int(get(state, "operation_actor_pid")) == platform::process_id()
        && text_at(state, "operation_actor_app") == app_instance_id;
    const auto stored = ours ? running : operation_state_from(text_at(state, "operation_state"));
    const bool stuck = !ours && running == OperationState::idle && is_operation_stuck(state, app_instance_id);
    auto effective = stored == OperationState::idle ? running : stored;
    summary["stuck_operation_detected"] = stuck;
    summary["stuck_operation_reason"] = "";
    if (stuck) {
        const auto reason
            = fmt::format("Vorherige Operation wurde nicht sauber beendet ({}).", title_of(effective));
        LOG.warning("stuck_operation_detected: operation_state={} actor_pid={} actor_app={}",
            name_of(effective), as_int(get(state, "operation_actor_pid")),
            text_at(state, "operation_actor_app"));
        summary["stuck_operation_reason"] = reason;
        const bool repaired = context.state_service().change([&](Json& changed) {
            changed["stuck_operation_last_state"] = name_of(effective);
            changed["stuck_operation_detected_at"] = utc_now_iso();
            changed["stuck_operation_reason"] = reason;
            changed["operation_state"] = name_of(OperationState::idle);
            changed["operation_state_at"] = utc_now_iso();
            changed["operation_actor_pid"] = 0;
            changed["operation_actor_app"] = "";
        });
        if (repaired)
            effective = OperationState::idle;
    } else if (flag_at(summary, "active") && effective != OperationState::idle) {
        summary["context_pending"] = true;
        summary["pending_reason"] = fmt::format("Team-Checkout-Operation läuft ({}).", title_of(effective));
    }
    summary["operation_state"] = name_of(effective);
}

// A share that does not answer for a moment is no error yet.
void TeamCheckoutRuntimeService::apply_transient_context_policy(Json& summary)
{
    const auto code = text_at(summary, "context_error_code");
    const bool transient = flag_at(summary, "active") && !flag_at(summary, "context_ok")
        && !flag_at(summary, "local_session_writable")
        && (code == "path_unreachable" || code == "context_exception");
    int count = 0;
    {
        const std::lock_guard lock(mutex_);
        const auto now = std::chrono::steady_clock::now();
        if (!transient || now - context_failures_.last_at > FAILURE_WINDOW)
            context_failures_ = {};
        if (!transient)
            return;
        context_failures_.last_at = now;
        count = ++context_failures_.count;
    }
    if (count >= FAILURES_UNTIL_ERROR)
        return;
    const auto text = fmt::format("Team-Basis reagiert verzögert. Erneuter Versuch ({}/3).", count);
    summary["context_pending"] = true;
    for (const char* field : {"pending_reason", "error_hint", "state_reason", "blocking_reason"})
        summary[field] = text;
}

}
