#pragma once

#include "database/repository_provider.h"
#include "team_checkout/context.h"
#include "team_checkout/phases.h"

#include <chrono>
#include <mutex>

namespace orvedo::team_checkout {

// Where a checkout stands and what may be done about it, as the window shows it. Both are records, because
// the binding reads them by key: `checkout_phase`, `status_label`, `state_reason`, `blocking_reason`,
// `lock_owned`, `workspace_ready`, `dirty_count` … and `can_acquire_checkout`, `can_commit` …
struct TeamCheckoutRuntimeSnapshot {
    Json summary = Json::object();
    Json capabilities = Json::object();
    std::string timestamp_utc;
    bool cache_hit = false;
};

struct TeamCheckoutActionResult {
    bool ok = false;
    std::string action;
    std::string code;
    std::string status; // "ok" or "error" when the action has no word of its own
    std::string error; // German
    std::string last_event_status; // "success", "partial" or "failed"
    std::string last_transition_reason;
    Json result = Json::object(); // all that the action has answered
    Json summary = Json::object(); // after the action
    Json capabilities = Json::object();
};

// The team checkout of this process. Instead of writing to the team database, a workstation takes its
// checkout lock, works on a copy and carries its changes home with a commit.
//
// Every operation may wait for a network folder: call them on a worker. One action at a time; snapshots and
// the heartbeat may run beside it. Expected failures are results; a share that vanishes in the middle may
// also throw.
class TeamCheckoutRuntimeService {
public:
    // The host must outlive the service.
    explicit TeamCheckoutRuntimeService(database::BindingHost& host) : host_(host) { }

    // A snapshot not older than that; 0 looks anew.
    TeamCheckoutRuntimeSnapshot get_runtime_snapshot(
        std::chrono::milliseconds max_age = std::chrono::milliseconds(750));
    TeamCheckoutContext resolve_runtime_context() const;

    // Takes the lock and a fresh working copy. Changes that an earlier checkout has left open are kept.
    TeamCheckoutActionResult acquire_checkout();
    // Refused while changes are open.
    TeamCheckoutActionResult release_checkout();
    // Takes a fresh working copy; refused while changes are open.
    TeamCheckoutActionResult sync_workspace();
    TeamCheckoutActionResult commit_pending();
    TeamCheckoutActionResult retry_last_commit();
    TeamCheckoutActionResult resume_checkout();
    enum class Workspace { keep, remove };
    // Gives up the checkout and its open changes.
    TeamCheckoutActionResult abort_checkout(
        const std::string& reason, Workspace workspace = Workspace::remove);
    // For administrators: takes the lock from whoever holds it.
    TeamCheckoutActionResult force_takeover_checkout(const std::string& reason);
    // Every few seconds while this process holds the lock.
    TeamCheckoutActionResult refresh_checkout_lock();

private:
    struct ContextFailures {
        int count = 0;
        std::chrono::steady_clock::time_point last_at;
    };

    Json build_summary();
    Json build_capabilities(const Json& summary);
    void add_journal_reading(Json& summary, const TeamCheckoutContext& context) const;
    void add_operation_state(Json& summary, const TeamCheckoutContext& context);
    void apply_transient_context_policy(Json& summary);

    void set_operation_state(OperationState state, const TeamCheckoutContext& context);
    TeamCheckoutActionResult run(const char* action, OperationState state,
        const std::function<Json(const TeamCheckoutContext& context, const Json& summary)>& work);
    TeamCheckoutActionResult finish(const char* action, Json payload, const TeamCheckoutContext* recorded);
    void log_marker(const char* marker, const Json& summary, const std::string& extra);
    void log_lifecycle(const char* stage, const TeamCheckoutContext& context, const std::string& extra = {});

    database::BindingHost& host_;
    std::mutex mutex_; // for what follows; never held while files or databases are used
    TeamCheckoutRuntimeSnapshot cached_;
    std::chrono::steady_clock::time_point cached_at_;
    OperationState operation_state_ = OperationState::idle;
    ContextFailures context_failures_;
    std::map<std::string, std::chrono::steady_clock::time_point> marker_times_;
};

}
