/*
 * Carries out what the user can do with a checkout and answers with the outcome and a fresh
 * snapshot. Most actions go through run, which checks context and role, notes the operation in the
 * stored state, turns exceptions into outcomes and sets the operation back to idle. work_mutex_ is
 * held for the whole length of such an action, mutex_ only for moments, to guard the cached
 * snapshot and the current operation. The heartbeat in refresh_checkout_lock goes past run, so
 * that it can renew the lock while a long action is still working.
 */
#include "team_checkout/runtime.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"
#include "shared_db/roles.h"
#include "team_checkout/commit.h"
#include "team_checkout/open_changes.h"

#include <algorithm>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("team_checkout");

// Errors of std::filesystem are system errors too and are recognised here. Comparing with
// std::errc covers the platform's own codes for a denied access.
bool is_access_denied(const std::exception& error)
{
    const auto* system = dynamic_cast<const std::system_error*>(&error);
    return system && system->code() == std::errc::permission_denied;
}

// Buttons may be disabled; what counts is who asks.
std::optional<Outcome> refused(const database::AuthContext& auth, OperationState operation)
{
    if (!auth.logged_in())
        return failed(CheckoutCode::not_logged_in, "Bitte zuerst anmelden.");
    // A takeover takes the lock from somebody else and needs an admin; every other operation is
    // open to editors.
    const char* needed = operation == OperationState::takeover_in_progress ? "admin" : "editor";
    if (!shared_db::meets_role(auth.role, needed))
        return failed(CheckoutCode::role_not_allowed, "Ihre Rolle erlaubt diese Aktion nicht.");
    return std::nullopt;
}

// An empty result means that the context can be used.
std::optional<Outcome> unusable(const TeamCheckoutContext& context)
{
    if (!context.active)
        return failed(CheckoutCode::mode_inactive, "TEAM_CHECKOUT_MODE ist nicht aktiv.");
    return context.ok ? std::nullopt : std::optional(failed(context.error_code, context.error));
}

// The order picks the reason: a lock that is both foreign and stale is reported as lost to another
// process, not as stale.
Outcome not_refreshed(const Json& lock_diagnostics)
{
    if (!flag_at(lock_diagnostics, "exists"))
        return failed(CheckoutCode::lock_missing, "Checkout-Lock ist nicht mehr vorhanden.");
    if (!flag_at(lock_diagnostics, "owned_by_self"))
        return failed(CheckoutCode::lock_not_owned, "Checkout-Lock gehört nicht mehr dem aktuellen Prozess.");
    if (flag_at(lock_diagnostics, "stale"))
        return failed(CheckoutCode::stale_lock_detected, "Checkout-Lock ist verwaist.");
    return failed(CheckoutCode::lock_refresh_failed, "Checkout-Lock konnte nicht aktualisiert werden.");
}

}

// Snapshots

TeamCheckoutRuntimeSnapshot TeamCheckoutRuntimeService::get_runtime_snapshot(
    std::chrono::milliseconds max_age)
{
    // Taken before the summary is built, so that the age in the cache includes the time of
    // building and a slow build does not look fresher than it is.
    const auto now = std::chrono::steady_clock::now();
    {
        const std::lock_guard lock(mutex_);
        // An entry that is 400 ms old serves a caller who allows 500 ms, but not one who allows 0.
        // An entry that was never filled is not known and does not count.
        if (cached_.summary.is_known && now - cached_at_ < max_age) {
            auto snapshot = cached_;
            snapshot.cache_hit = true;
            return snapshot;
        }
    }
    TeamCheckoutRuntimeSnapshot snapshot;
    // Built without holding mutex_, so that other threads can still read the cache meanwhile. Two
    // callers may build at the same time; the one that stores last stays in the cache.
    snapshot.summary = build_summary();
    const auto role = host_.multi_user_state()->auth.role;
    snapshot.capabilities = build_capabilities(snapshot.summary, role == "admin");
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
    // Context and role are settled before the operation is noted. A refused action therefore
    // leaves the stored operation alone, though it is still recorded as the last event below.
    auto outcome = unusable(context);
    if (!outcome)
        outcome = refused(state->auth, operation);
    if (!outcome) {
        // Held until the operation is idle again. Without it, a second action could overwrite the
        // operation of the first and reset it too early.
        const std::lock_guard one_at_a_time(work_mutex_);
        set_operation_state(context, operation);
        try {
            outcome = work(context);
        } catch (const CheckoutError& error) {
            // CheckoutError is itself a std::exception, so it must be caught first, or its code
            // would be lost to action_failed.
            outcome = failed(error.code(), reason_of(error, context));
        } catch (const std::exception& error) {
            outcome = failed(CheckoutCode::action_failed, reason_of(error, context));
        }
        add_open_points(context, *outcome);
        // Reached after a caught exception as well. If the state kept the operation,
        // is_operation_stuck would later take it for the remains of a crash.
        set_operation_state(context, OperationState::idle);
    }
    record_event(context, action, *outcome);
    LOG.info("{}: ok={} code={}", action, outcome->ok, name_of(outcome->code));
    return result_of(std::move(*outcome));
}

// Also what an earlier run of the program could not tell any more.
void TeamCheckoutRuntimeService::add_open_points(const TeamCheckoutContext& context, Outcome& outcome)
{
    // An action may have put these notes in its outcome already, as the abort does; equal texts
    // are not told twice.
    for (auto& note : unread_notes(context))
        if (std::ranges::find(outcome.notes, note) == outcome.notes.end())
            outcome.notes.push_back(std::move(note));
    // Conflicts that the action itself reports go first; those that are stored only fill an empty
    // list.
    if (!outcome.conflicts.empty())
        return;
    try {
        for (auto& conflict : team_checkout::list_conflicts(context.workspace()))
            outcome.conflicts.push_back(std::move(conflict.name));
    } catch (const std::exception& error) {
        // The action is over by now, so a failure to read the conflicts is only logged and does
        // not change its outcome.
        LOG.warning("Conflicts not listed: {}", error.what());
    }
}

std::vector<OpenConflict> TeamCheckoutRuntimeService::list_conflicts() const
{
    return team_checkout::list_conflicts(resolve_runtime_context(*host_.multi_user_state()).workspace());
}

void TeamCheckoutRuntimeService::settle_conflicts(const std::vector<Side>& sides)
{
    const auto context = resolve_runtime_context(*host_.multi_user_state());
    // Waits for a running action, such as a commit that works with the same conflicts.
    const std::lock_guard one_at_a_time(work_mutex_);
    team_checkout::settle_conflicts(context.workspace(), sides);
}

void TeamCheckoutRuntimeService::mark_read(const std::vector<std::string>& notes)
{
    const auto context = resolve_runtime_context(*host_.multi_user_state());
    // Reading the notes, filtering them and writing them back must be one step, or a note that an
    // action adds in between would be lost.
    const std::lock_guard one_at_a_time(work_mutex_);
    try {
        auto unread = context.workspace().open_points().notes;
        const auto is_read
            = [&](const std::string& note) { return std::ranges::find(notes, note) != notes.end(); };
        // Notes are matched by their whole text. With A and B unread and B and C marked as read, A
        // stays. When nothing matches, nothing is written.
        if (std::erase_if(unread, is_read) > 0)
            context.workspace().set_notes(unread);
    } catch (const std::exception& error) {
        LOG.warning("Notes stay unread: {}", error.what());
    }
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::result_of(Outcome outcome)
{
    // Asks for an age of 0, so that the answer shows the checkout after the action and not a
    // snapshot from before it.
    auto snapshot = get_runtime_snapshot(std::chrono::milliseconds(0));
    const bool is_partial = is_incomplete_commit(outcome.code);
    return {std::move(outcome), is_partial, std::move(snapshot.summary), std::move(snapshot.capabilities)};
}

// The stored state tells the next start that this one has ended in the middle.
void TeamCheckoutRuntimeService::set_operation_state(
    const TeamCheckoutContext& context, OperationState operation)
{
    auto previous = operation;
    {
        const std::lock_guard lock(mutex_);
        // After the swap operation_ holds the new operation and previous the old one. Going from a
        // commit to idle, previous is the commit and is logged below.
        std::swap(previous, operation_);
        // Dropped under the same lock as the change, so that nobody gets a cached snapshot that
        // belongs to the former operation.
        cached_ = {};
    }
    const bool idle = operation == OperationState::idle;
    if (idle && previous != operation)
        LOG.info("operation_state_reset: previous={}", name_of(previous));
    const auto app = host_.multi_user_state()->app_instance_id;
    // is_operation_stuck reads these four fields. The instance id is stored beside the process id
    // because a later run of the program can be given the same process id. Idle clears both.
    context.state_service().change([&](Json& state) {
        state["operation_state"] = name_of(operation);
        state["operation_state_at"] = utc_now_iso();
        state["operation_actor_pid"] = idle ? 0 : platform::process_id();
        state["operation_actor_app"] = idle ? "" : app;
    });
}

void TeamCheckoutRuntimeService::record_event(
    const TeamCheckoutContext& context, const char* action, const Outcome& outcome) const
{
    // A context that could not be resolved may have no state file; then there is nowhere to record
    // the event.
    if (context.state_path.empty())
        return;
    context.state_service().change([&](Json& state) {
        state["last_event"] = action;
        // Tested before ok, so that a commit with files still pending is recorded as partial and
        // not as a success.
        state["last_event_status"] = is_incomplete_commit(outcome.code) ? "partial"
            : outcome.ok                                                ? "success"
                                                                        : "failed";
        state["last_transition_reason"] = text_or(outcome.error, name_of(outcome.code));
        state["last_transition_at"] = utc_now_iso();
        state["last_transition_code"] = name_of(outcome.code);
    });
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
    else if (result.code == CheckoutCode::dirty_open)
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
    // Unlike retry_last_commit this uses the default choices of the commit, so that missing files
    // and undecided conflicts are not settled in the user's name by the call itself.
    auto result
        = run("commit_pending", OperationState::commit_in_progress, [](const TeamCheckoutContext& context) {
              return TeamCheckoutCommitService(context).commit_data_delta();
          });
    if (result.ok)
        markers_.log(
            "commit_success_state_transition", result.summary, std::string("code=") + name_of(result.code));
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

// Answers only while the context is not usable, for example when the share cannot be reached, and
// a working copy of this PC could carry on. With a usable context the result is empty, as the
// normal actions apply.
std::optional<OpenCheckout> TeamCheckoutRuntimeService::find_open_checkout() const
{
    auto context = resolve_runtime_context(*host_.multi_user_state());
    if (!context.ok && !context.workspace_ready && !context.lock_info.empty())
        try { // the program may have ended while it was replaced
            find_open_changes(context);
            // The context describes the moment it was resolved. It must be resolved again to see
            // whether the comparison has made the copy ready.
            context = resolve_runtime_context(*host_.multi_user_state());
        } catch (const std::exception& error) {
            LOG.warning("The working copy is not complete: {}", error.what());
        }
    if (context.ok || !context.workspace_ready || context.lock_info.empty())
        return std::nullopt;
    const auto lock = context.lock_manager().get_lock_diagnostics(context.lock_info);
    // A lock left behind by an earlier run of the same user on this machine counts like an own
    // one.
    if (!context.lock_owned && !TeamCheckoutRecoveryService::may_take_lock(lock))
        return std::nullopt;
    // The number of changes is the one last stored in the state; it is not counted anew here.
    return OpenCheckout{context.workspace().paths().pristine_db, as_int(get(context.state, "dirty_count"))};
}

TeamCheckoutActionResult TeamCheckoutRuntimeService::continue_offline()
{
    const auto context = resolve_runtime_context(*host_.multi_user_state());
    if (!find_open_checkout())
        return result_of(failed(CheckoutCode::no_checkout, "Auf diesem PC ist kein Checkout offen."));
    try {
        // The team's lock is not asked for. The record names only this process as the actor, which
        // is enough to activate the checkout on this PC.
        activate_checkout(context, {{"actor", shared_db::LockActor::self().to_json()}});
        return result_of(succeeded(CheckoutCode::continued_offline));
    } catch (const CheckoutError& error) {
        return result_of(failed(error.code(), error.what()));
    }
}

// Another action may be running: its operation state is none of the heartbeat's business.
TeamCheckoutActionResult TeamCheckoutRuntimeService::refresh_checkout_lock()
{
    const auto context = resolve_runtime_context(*host_.multi_user_state());
    auto outcome = unusable(context);
    return result_of(outcome ? std::move(*outcome) : refresh_lock(context));
}

// What they do

Outcome TeamCheckoutRuntimeService::acquire(const TeamCheckoutContext& context)
{
    // Returns before the copy is touched, so that a second click does not rebuild it.
    if (context.lock_owned)
        return succeeded(CheckoutCode::already_owned);
    const auto lock = context.lock_manager();
    const auto attempt = lock.acquire();
    // A stale lock gets a code of its own, because the user can take it over, whereas a living one
    // makes him wait.
    if (!attempt.acquired)
        return flag_at(lock.get_lock_diagnostics(attempt.record), "stale")
            ? failed(CheckoutCode::stale_lock_detected,
                "Checkout-Lock ist verwaist und muss übernommen oder bereinigt werden.")
            : failed(CheckoutCode::lock_exists,
                trimmed("Checkout-Lock konnte nicht erworben werden. " + text_at(attempt.record, "error")));

    const auto state = context.state_service();
    // Undoes a checkout that has the lock but no usable copy. The state is corrected before the
    // lock is let go, so that it does not claim a lock that another workstation may already have.
    const auto roll_back = [&](CheckoutCode code, const std::string& error) {
        state.set_workspace_state({{"workspace_ready", false}, {"last_error", error}});
        state.mark_lock_released();
        lock.release();
        return failed(code, error);
    };
    try {
        activate_checkout(context, attempt.record);
        auto outcome = succeeded(CheckoutCode::acquired);
        outcome.missing_files = replacing_workspace(context, "reacquire_prepare", [&] {
            return open_workspace(context);
        }).missing_files;
        return outcome;
    } catch (const CheckoutError& error) {
        // An error with a code of its own keeps it; everything else becomes
        // workspace_prepare_failed below.
        return roll_back(error.code(), reason_of(error, context));
    } catch (const std::exception& error) {
        return roll_back(CheckoutCode::workspace_prepare_failed,
            "Arbeitskopie konnte nicht aufgebaut werden: " + reason_of(error, context));
    }
}

Outcome TeamCheckoutRuntimeService::release(const TeamCheckoutContext& context)
{
    if (!context.lock_owned)
        return failed(CheckoutCode::lock_not_owned, "Checkout-Lock gehört nicht dem aktuellen Prozess.");
    // Compares the databases instead of trusting the journal, which does not hear of every change,
    // customers and payments among them. It has to happen while the lock is held, since afterwards
    // the changes could no longer be committed.
    if (find_open_changes(context).dirty_state())
        return failed(CheckoutCode::dirty_open, "Lokale Änderungen zuerst zurückschreiben.");
    if (!context.lock_manager().release())
        return failed(CheckoutCode::release_failed, "Checkout-Lock konnte nicht freigegeben werden.");
    // Only after the lock is really gone. If releasing fails, the state goes on showing the
    // checkout as held.
    context.state_service().mark_lock_released();
    return succeeded(CheckoutCode::released);
}

Outcome TeamCheckoutRuntimeService::sync(const TeamCheckoutContext& context)
{
    if (!context.lock_owned)
        return failed(CheckoutCode::lock_not_owned,
            "Arbeitskopie darf nur mit eigenem Checkout-Lock synchronisiert werden.");
    if (TeamCheckoutStateService::is_write_blocked(context.state))
        return failed(CheckoutCode::write_blocked,
            "Checkout ist inkonsistent/blockiert und kann nicht synchronisiert werden.");
    // The sync throws the former copy away, so a single open change forbids it.
    if (find_open_changes(context).dirty_state())
        return failed(CheckoutCode::dirty_open,
            "Lokale Änderungen sind offen; Arbeitskopie-Sync ist nur im sauberen Zustand erlaubt.");
    try {
        auto outcome = succeeded(CheckoutCode::workspace_synced);
        outcome.missing_files = replacing_workspace(context, "workspace_sync_prepare", [&] {
            return take_fresh_copy(context);
        }).missing_files;
        return outcome;
    } catch (const CheckoutError&) {
        // Passed on to run, which keeps the code of the error. Other exceptions are answered here
        // as a failed sync.
        throw;
    } catch (const std::exception& error) {
        return failed(CheckoutCode::workspace_sync_failed, reason_of(error, context));
    }
}

Outcome TeamCheckoutRuntimeService::refresh_lock(const TeamCheckoutContext& context)
{
    // Having nothing to refresh is no failure, so a heartbeat without a checkout reports success.
    if (context.lock_info.empty())
        return succeeded(CheckoutCode::no_lock);
    if (!context.lock_owned)
        return failed(CheckoutCode::lock_not_owned, "Checkout-Lock gehört nicht dem aktuellen Prozess.");
    const auto lock = context.lock_manager();
    const bool refreshed = lock.refresh();
    // Read after the refresh, so that the heartbeat copied into the state below is the new one.
    const auto diagnostics = lock.get_lock_diagnostics();
    auto outcome = refreshed ? succeeded(CheckoutCode::lock_refreshed) : not_refreshed(diagnostics);
    const bool noted = context.state_service().change([&](Json& state) {
        // Written on success too: the text is empty then and clears an older error.
        state["last_error"] = outcome.error;
        if (refreshed)
            state["last_heartbeat"] = diagnostics["last_heartbeat"];
    });
    // Only a successful refresh is turned into this failure. If the refresh itself failed, its own
    // reason is the more important one and is returned.
    if (refreshed && !noted)
        return failed(CheckoutCode::state_update_failed,
            "Lock wurde aktualisiert, aber State konnte nicht geschrieben werden.");
    if (refreshed)
        notice_changes(context);
    return outcome;
}

// Customers, payments and the like enter no journal: the first of them is found here, so that the window soon
// offers the commit.
void TeamCheckoutRuntimeService::notice_changes(const TeamCheckoutContext& context)
{
    // Only tries the mutex: the heartbeat must not wait for a long action. If one is running, the
    // count is skipped and a later heartbeat gets another chance.
    const std::unique_lock idle(work_mutex_, std::try_to_lock);
    if (!idle || !context.workspace_ready)
        return;
    try {
        const auto open = context.journal().get_open_status(checkout_id_of(context));
        // The full comparison reads both databases whole, so it runs only while the journal shows
        // nothing and new rows have turned up. Once the journal is dirty, the commit is offered
        // anyway and no more counting is needed.
        if (open && !open->dirty_state() && context.workspace().has_new_rows())
            find_open_changes(context);
    } catch (const std::exception& error) {
        LOG.warning("Open changes not counted: {}", error.what());
    }
}

// Returns whether the open changes could be determined, not whether there are any. Without a ready
// copy or an own lock there is nothing to count, which is true as well; a journal without a status
// or an exception gives false.
bool TeamCheckoutRuntimeService::count_changes()
{
    const auto context = resolve_runtime_context(*host_.multi_user_state());
    if (!context.workspace_ready || !context.lock_owned)
        return true;
    // Waits for a running action, unlike notice_changes, because the caller needs an answer.
    const std::lock_guard one_at_a_time(work_mutex_);
    try {
        const auto open = context.journal().get_open_status(checkout_id_of(context));
        // Compares whenever the journal is clean, without asking for new rows first, so that
        // changed and removed rows are found too.
        if (open && !open->dirty_state())
            find_open_changes(context);
        return open.has_value();
    } catch (const std::exception& error) {
        LOG.warning("Open changes not counted: {}", error.what());
        return false;
    }
}

// Runs the replacement between log entries for its start and its end, and passes every exception
// on to the caller. The scope tells in the log which action was replacing the copy.
WorkingCopy TeamCheckoutRuntimeService::replacing_workspace(
    const TeamCheckoutContext& context, const char* scope, const std::function<WorkingCopy()>& replace)
{
    // A copy that serves the log entries alone; changing it below does not alter the host's state.
    auto summary = host_.multi_user_state()->team_checkout_summary;
    summary.db_id = context.db_id;
    summary.db_path = context.db_path;
    summary.working_db_path = context.working_db_path;
    {
        const std::lock_guard lock(mutex_);
        // Taken from operation_ because the host's summary may date from before this action began.
        summary.operation_state = operation_;
    }
    const auto log = [&](const char* stage, const std::string& error = {}) {
        host_.log_binding(describe_stage(stage, scope, summary, error));
    };
    log("workspace_rebuild_replace_start");
    try {
        auto workspace = replace();
        summary.working_db_path = workspace.path;
        summary.local_session_available = summary.local_session_writable = false; // until it is bound
        log("workspace_rebuild_replace_done");
        return workspace;
    } catch (const std::exception& error) {
        if (is_access_denied(error)) {
            // A denied access gets a second entry, as a session that still has the former copy
            // open can be the cause. Other errors are logged by whoever catches them.
            log("workspace_rebuild_replace_failed_access_denied", error.what());
            log("stale_local_session_handle_detected", error.what());
        }
        throw;
    }
}

}
