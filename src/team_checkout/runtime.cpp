#include "team_checkout/runtime.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"
#include "shared_db/roles.h"
#include "team_checkout/commit.h"
#include "team_checkout/open_changes.h"

#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("team_checkout");

Json failed(const std::string& code, const std::string& error)
{
    return {{"ok", false}, {"code", code}, {"error", error}};
}

bool is_access_denied(const std::exception& error)
{
    const auto* system = dynamic_cast<const std::system_error*>(&error);
    const auto text = to_lower(error.what());
    return (system && system->code() == std::errc::permission_denied)
        || text.find("access is denied") != text.npos || text.find("zugriff verweigert") != text.npos;
}

// Buttons may be disabled; what counts is who asks.
Json refused(const database::AuthContext& auth, OperationState operation)
{
    if (!auth.logged_in())
        return failed("not_logged_in", "Bitte zuerst anmelden.");
    const char* needed = operation == OperationState::takeover_in_progress ? "admin" : "editor";
    if (!shared_db::meets_role(auth.role, needed))
        return failed("role_not_allowed", "Ihre Rolle erlaubt diese Aktion nicht.");
    return nullptr;
}

Json unusable(const TeamCheckoutContext& context)
{
    if (!context.active)
        return failed("mode_inactive", "TEAM_CHECKOUT_MODE ist nicht aktiv.");
    return context.ok ? Json() : failed(context.error_code, context.error);
}

}

// Snapshots

TeamCheckoutRuntimeSnapshot TeamCheckoutRuntimeService::get_runtime_snapshot(
    std::chrono::milliseconds max_age)
{
    const auto now = std::chrono::steady_clock::now();
    {
        const std::lock_guard lock(mutex_);
        if (!cached_.summary.empty() && now - cached_at_ < max_age) {
            auto snapshot = cached_;
            snapshot.cache_hit = true;
            return snapshot;
        }
    }
    TeamCheckoutRuntimeSnapshot snapshot;
    snapshot.summary = build_summary();
    const auto role = host_.multi_user_state()->auth.role;
    snapshot.capabilities = build_capabilities(snapshot.summary, role == "admin");
    snapshot.timestamp_utc = utc_now_iso();
    markers_.log_capabilities(snapshot.summary, snapshot.capabilities);
    const std::lock_guard lock(mutex_);
    cached_ = snapshot;
    cached_at_ = now;
    return snapshot;
}

// Actions

TeamCheckoutActionResult TeamCheckoutRuntimeService::run(
    const char* action, OperationState operation, const Work& work)
{
    const auto state = host_.multi_user_state();
    const auto context = resolve_runtime_context(*state);
    auto payload = unusable(context);
    if (payload.is_null())
        payload = refused(state->auth, operation);
    if (payload.is_null()) {
        const std::lock_guard one_at_a_time(work_mutex_);
        set_operation_state(context, operation);
        try {
            payload = work(context);
        } catch (const CheckoutError& error) {
            payload = failed(error.code(), reason_of(error, context));
        } catch (const std::exception& error) {
            payload = failed(std::string(action) + "_failed", reason_of(error, context));
        }
        set_operation_state(context, OperationState::idle);
    }
    record_event(context, action, payload);
    LOG.info("{}: ok={} code={}", action, flag_at(payload, "ok"), first_text(payload, {"code", "status"}));
    return result_of(action, std::move(payload));
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::result_of(const char* action, Json payload)
{
    auto snapshot = get_runtime_snapshot(std::chrono::milliseconds(0));
    TeamCheckoutActionResult result;
    result.ok = flag_at(payload, "ok");
    result.action = action;
    result.code = first_text(payload, {"code", "status"});
    result.status = text_at(payload, "status", result.ok ? "ok" : "error");
    result.error = first_text(payload, {"error", "message", "reason"});
    result.last_event_status = text_at(payload, "last_event_status");
    result.last_transition_reason = text_at(payload, "last_transition_reason");
    result.result = std::move(payload);
    result.summary = std::move(snapshot.summary);
    result.capabilities = std::move(snapshot.capabilities);
    return result;
}

// The stored state tells the next start that this one has ended in the middle.
void TeamCheckoutRuntimeService::set_operation_state(
    const TeamCheckoutContext& context, OperationState operation)
{
    {
        const std::lock_guard lock(mutex_);
        operation_ = operation;
        cached_ = {};
    }
    const bool idle = operation == OperationState::idle;
    const auto app = host_.multi_user_state()->app_instance_id;
    context.state_service().change([&](Json& state) {
        state["operation_state"] = name_of(operation);
        state["operation_state_at"] = utc_now_iso();
        state["operation_actor_pid"] = idle ? 0 : platform::process_id();
        state["operation_actor_app"] = idle ? "" : app;
    });
}

void TeamCheckoutRuntimeService::record_event(
    const TeamCheckoutContext& context, const char* action, Json& payload) const
{
    const Json event{
        {"last_event", action},
        {"last_event_status", classify_event_status(payload)},
        {"last_transition_reason", compose_transition_reason(payload)},
        {"last_transition_at", utc_now_iso()},
        {"last_transition_code", first_text(payload, {"code", "status"})},
    };
    if (!context.state_path.empty())
        context.state_service().change([&](Json& state) { state.update(event); });
    for (const auto& [name, value] : event.items())
        set_if_missing(payload, name, value);
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::acquire_checkout()
{
    return run("acquire_checkout", OperationState::acquire_in_progress,
        [&](const TeamCheckoutContext& context) { return acquire(context); });
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::release_checkout()
{
    auto result = run("release_checkout", OperationState::release_in_progress,
        [&](const TeamCheckoutContext& context) { return release(context); });
    if (result.ok)
        markers_.log("release_success_state_transition", result.summary, "result=released");
    else if (result.code == "dirty_open")
        markers_.log("release_blocked_due_to_dirty_state", result.summary, "error=dirty_open");
    return result;
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::sync_workspace()
{
    return run("sync_workspace", OperationState::sync_in_progress,
        [&](const TeamCheckoutContext& context) { return sync(context); });
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::commit_pending()
{
    auto result
        = run("commit_pending", OperationState::commit_in_progress, [](const TeamCheckoutContext& context) {
              return TeamCheckoutCommitService(context).commit_data_delta();
          });
    if (result.ok)
        markers_.log("commit_success_state_transition", result.summary, "code=" + result.code);
    return result;
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::retry_last_commit()
{
    return run("retry_last_commit", OperationState::recovery_action_in_progress,
        [](const TeamCheckoutContext& context) {
            return TeamCheckoutRecoveryService(context).retry_last_commit();
        });
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::resume_checkout()
{
    return run("resume_checkout", OperationState::recovery_action_in_progress,
        [](const TeamCheckoutContext& context) {
            return TeamCheckoutRecoveryService(context).resume_checkout();
        });
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::abort_checkout(
    const std::string& reason, Workspace workspace)
{
    return run("abort_checkout", OperationState::recovery_action_in_progress,
        [&](const TeamCheckoutContext& context) {
            return TeamCheckoutRecoveryService(context).abort_checkout(reason, workspace);
        });
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::force_takeover_checkout(const std::string& reason)
{
    return run("force_takeover_checkout", OperationState::takeover_in_progress,
        [&](const TeamCheckoutContext& context) {
            return TeamCheckoutRecoveryService(context).force_takeover_checkout(reason);
        });
}

std::optional<OpenCheckout> TeamCheckoutRuntimeService::find_open_checkout() const
{
    const auto context = resolve_runtime_context(*host_.multi_user_state());
    if (context.ok || !context.workspace_ready || context.lock_info.empty())
        return std::nullopt;
    const auto lock = context.lock_manager().get_lock_diagnostics(context.lock_info);
    if (!context.lock_owned && !TeamCheckoutRecoveryService::may_take_lock(lock))
        return std::nullopt;
    return OpenCheckout{context.workspace().paths().pristine_db, as_int(get(context.state, "dirty_count"))};
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::continue_offline()
{
    const auto context = resolve_runtime_context(*host_.multi_user_state());
    if (!find_open_checkout())
        return result_of("continue_offline", failed("no_checkout", "Auf diesem PC ist kein Checkout offen."));
    try {
        activate_checkout(context, {{"actor", shared_db::LockActor::self().to_json()}});
        return result_of("continue_offline", succeeded("continued_offline"));
    } catch (const CheckoutError& error) {
        return result_of("continue_offline", failed(error.code(), error.what()));
    }
}

// Another action may be running: its operation state is none of the heartbeat's business.
TeamCheckoutActionResult TeamCheckoutRuntimeService::refresh_checkout_lock()
{
    const auto context = resolve_runtime_context(*host_.multi_user_state());
    auto payload = unusable(context);
    return result_of("refresh_checkout_lock", payload.is_null() ? refresh_lock(context) : std::move(payload));
}

// What they do

Json TeamCheckoutRuntimeService::acquire(const TeamCheckoutContext& context)
{
    if (context.lock_owned)
        return succeeded("already_owned");
    const auto lock = context.lock_manager();
    const auto attempt = lock.acquire();
    if (!attempt.acquired) {
        const auto diagnostics = lock.get_lock_diagnostics(attempt.record);
        auto payload = flag_at(diagnostics, "stale")
            ? failed("stale_lock_detected",
                "Checkout-Lock ist verwaist und muss übernommen oder bereinigt werden.")
            : failed("lock_exists",
                trimmed("Checkout-Lock konnte nicht erworben werden. " + text_at(attempt.record, "error")));
        payload["lock_info"] = attempt.record;
        payload["lock"] = diagnostics;
        return payload;
    }

    const auto state = context.state_service();
    const auto roll_back = [&](const std::string& code, const std::string& error) {
        state.set_workspace_state({{"workspace_ready", false}, {"last_error", error}});
        state.mark_lock_released();
        auto payload = failed(code, error);
        payload["rollback_lock_released"] = lock.release();
        return payload;
    };
    try {
        activate_checkout(context, attempt.record);
        auto payload = succeeded("acquired");
        payload["checkout_id"] = checkout_id_of(context);
        payload["workspace"]
            = replacing_workspace(context, "reacquire_prepare", [&] { return open_workspace(context); });
        return payload;
    } catch (const CheckoutError& error) {
        return roll_back(error.code(), reason_of(error, context));
    } catch (const std::exception& error) {
        return roll_back("workspace_prepare_failed",
            "Arbeitskopie konnte nicht aufgebaut werden: " + reason_of(error, context));
    }
}

Json TeamCheckoutRuntimeService::release(const TeamCheckoutContext& context)
{
    if (!context.lock_owned)
        return failed("lock_not_owned", "Checkout-Lock gehört nicht dem aktuellen Prozess.");
    if (find_open_changes(context).dirty_state())
        return failed("dirty_open", "Lokale Änderungen zuerst zurückschreiben.");
    if (!context.lock_manager().release())
        return failed("release_failed", "Checkout-Lock konnte nicht freigegeben werden.");
    context.state_service().mark_lock_released();
    return succeeded("released");
}

Json TeamCheckoutRuntimeService::sync(const TeamCheckoutContext& context)
{
    if (!context.lock_owned)
        return failed(
            "lock_not_owned", "Arbeitskopie darf nur mit eigenem Checkout-Lock synchronisiert werden.");
    if (TeamCheckoutStateService::is_write_blocked(context.state))
        return failed(
            "write_blocked", "Checkout ist inkonsistent/blockiert und kann nicht synchronisiert werden.");
    if (find_open_changes(context).dirty_state())
        return failed("dirty_open",
            "Lokale Änderungen sind offen; Arbeitskopie-Sync ist nur im sauberen Zustand erlaubt.");
    try {
        auto payload = succeeded("workspace_synced");
        payload["workspace"] = replacing_workspace(
            context, "workspace_sync_prepare", [&] { return take_fresh_copy(context); });
        return payload;
    } catch (const CheckoutError&) {
        throw;
    } catch (const std::exception& error) {
        return failed("workspace_sync_failed", reason_of(error, context));
    }
}

Json TeamCheckoutRuntimeService::refresh_lock(const TeamCheckoutContext& context)
{
    if (context.lock_info.empty())
        return succeeded("no_lock");
    if (!context.lock_owned)
        return failed("lock_not_owned", "Checkout-Lock gehört nicht dem aktuellen Prozess.");
    const auto lock = context.lock_manager();
    const bool refreshed = lock.refresh();
    const auto diagnostics = lock.get_lock_diagnostics();
    auto payload = refreshed              ? succeeded("lock_refreshed")
        : !flag_at(diagnostics, "exists") ? failed("lock_missing", "Checkout-Lock ist nicht mehr vorhanden.")
        : !flag_at(diagnostics, "owned_by_self")
        ? failed("lock_not_owned", "Checkout-Lock gehört nicht mehr dem aktuellen Prozess.")
        : flag_at(diagnostics, "stale")
        ? failed("stale_lock_detected", "Checkout-Lock ist verwaist.")
        : failed("lock_refresh_failed", "Checkout-Lock konnte nicht aktualisiert werden.");
    payload["lock"] = diagnostics;
    const bool noted = context.state_service().change([&](Json& state) {
        state["last_error"] = text_at(payload, "error");
        if (refreshed)
            state["last_heartbeat"] = diagnostics["last_heartbeat"];
    });
    if (refreshed && !noted)
        return failed(
            "state_update_failed", "Lock wurde aktualisiert, aber State konnte nicht geschrieben werden.");
    if (refreshed)
        notice_changes(context);
    return payload;
}

// Customers, payments and the like enter no journal: the first of them is found here, so that the window soon
// offers the commit.
void TeamCheckoutRuntimeService::notice_changes(const TeamCheckoutContext& context)
{
    const std::unique_lock idle(work_mutex_, std::try_to_lock);
    if (!idle || !context.workspace_ready)
        return;
    try {
        const auto open = context.journal().get_open_status(checkout_id_of(context));
        if (open && !open->dirty_state() && context.workspace().has_new_rows())
            find_open_changes(context);
    } catch (const std::exception& error) {
        LOG.warning("Open changes not counted: {}", error.what());
    }
}

Json TeamCheckoutRuntimeService::replacing_workspace(
    const TeamCheckoutContext& context, const char* scope, const std::function<Json()>& replace)
{
    Json summary{{"db_id", context.db_id}, {"db_path", from_path(context.db_path)},
        {"working_db_path", from_path(context.working_db_path)}};
    const auto log = [&](const char* stage, const std::string& error = {}) {
        host_.log_binding(describe_stage(stage, scope, summary, error));
    };
    log("workspace_rebuild_replace_start");
    try {
        auto workspace = replace();
        summary["working_db_path"] = text_at(workspace, "working_db_path");
        log("workspace_rebuild_replace_done");
        return workspace;
    } catch (const std::exception& error) {
        if (is_access_denied(error)) {
            log("workspace_rebuild_replace_failed_access_denied", error.what());
            log("stale_local_session_handle_detected", error.what());
        }
        throw;
    }
}

}
