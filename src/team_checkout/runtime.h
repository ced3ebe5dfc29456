#pragma once

#include "database/repository_provider.h"
#include "team_checkout/conflicts.h"
#include "team_checkout/context.h"
#include "team_checkout/diagnostics.h"
#include "team_checkout/open_changes.h"
#include "team_checkout/phases.h"
#include "team_checkout/recovery.h"

#include <chrono>
#include <functional>
#include <mutex>

namespace orvedo::team_checkout {

struct TeamCheckoutRuntimeSnapshot {
    CheckoutSummary summary;
    CheckoutCapabilities capabilities;
    bool cache_hit = false;
};

struct TeamCheckoutActionResult : Outcome {
    bool is_partial = false;
    // After the action
    CheckoutSummary summary;
    CheckoutCapabilities capabilities;
};

struct OpenCheckout {
    std::filesystem::path accounts_db; // who may log in, as the team's database said it last
    int waiting_changes = 0;
};

// The team checkout of this process. Instead of writing to the team database, a workstation takes its
// checkout lock, works on a copy and carries its changes home with a commit.
//
// Every operation may wait for a network folder: call them on a worker. One action at a time, and nobody may
// write to the working copy meanwhile; snapshots and the heartbeat may run beside it. Nothing here throws, if
// it does not say so.
class TeamCheckoutRuntimeService {
public:
    // The host must outlive the service.
    explicit TeamCheckoutRuntimeService(database::BindingHost& host) : host_(host) { }

    // A snapshot not older than that; 0 looks anew.
    TeamCheckoutRuntimeSnapshot get_runtime_snapshot(
        std::chrono::milliseconds max_age = std::chrono::milliseconds(750));

    // Takes the lock and a fresh working copy. Changes that an earlier checkout has left open are kept.
    TeamCheckoutActionResult acquire_checkout();
    // Refused while changes are open.
    TeamCheckoutActionResult release_checkout();
    // Takes a fresh working copy; refused while changes are open.
    TeamCheckoutActionResult sync_workspace();
    TeamCheckoutActionResult commit_pending();
    TeamCheckoutActionResult retry_last_commit();
    // What both sides have changed, and on which side the user is, in the same order. The next commit carries
    // the rest. Both throw.
    std::vector<OpenConflict> list_conflicts() const;
    void settle_conflicts(const std::vector<Side>& sides);
    // The user has read these notes of a result. Until then they come with each, over new starts too.
    void mark_read(const std::vector<std::string>& notes);
    TeamCheckoutActionResult resume_checkout();
    // Gives up the checkout and its open changes.
    TeamCheckoutActionResult abort_checkout(
        const std::string& reason, Workspace workspace = Workspace::remove);
    // For administrators: takes the lock from whoever holds it.
    TeamCheckoutActionResult force_takeover_checkout(const std::string& reason);
    // Without the share: the checkout that this user has left open on this PC; nothing when there is none.
    std::optional<OpenCheckout> find_open_checkout() const;
    // Makes it his again. Once the share is back, he takes the lock up with `resume_checkout`.
    TeamCheckoutActionResult continue_offline();
    // Every few seconds while this process holds the lock.
    TeamCheckoutActionResult refresh_checkout_lock();
    // Compares the working copy with its original: a changed setting enters no journal, and snapshots may not
    // know of it yet. False when that fails.
    bool count_changes();

private:
    using Work = std::function<Outcome(const TeamCheckoutContext& context)>;

    TeamCheckoutActionResult run(const char* action, OperationState operation, const Work& work);
    TeamCheckoutActionResult result_of(Outcome outcome);
    void set_operation_state(const TeamCheckoutContext& context, OperationState operation);
    static void add_open_points(const TeamCheckoutContext& context, Outcome& outcome);
    void record_event(const TeamCheckoutContext& context, const char* action, const Outcome& outcome) const;

    CheckoutSummary build_summary();
    void add_operation_state(CheckoutSummary& summary, const TeamCheckoutContext& context, const Json& state,
        const std::string& app_instance_id);
    void apply_transient_context_policy(CheckoutSummary& summary);

    Outcome acquire(const TeamCheckoutContext& context);
    Outcome release(const TeamCheckoutContext& context);
    Outcome sync(const TeamCheckoutContext& context);
    Outcome refresh_lock(const TeamCheckoutContext& context);
    void notice_changes(const TeamCheckoutContext& context);
    // Reports that the working copy is replaced, and when a program still holds the former one.
    WorkingCopy replacing_workspace(
        const TeamCheckoutContext& context, const char* scope, const std::function<WorkingCopy()>& replace);

    struct ContextFailures {
        int count = 0;
        std::chrono::steady_clock::time_point last_at;
    };

    database::BindingHost& host_;
    std::mutex work_mutex_; // one action, or one look for changes, at a time
    std::mutex mutex_; // for what follows; never held while files or databases are used
    TeamCheckoutRuntimeSnapshot cached_;
    std::chrono::steady_clock::time_point cached_at_;
    OperationState operation_ = OperationState::idle;
    ContextFailures context_failures_;
    MarkerLog markers_;
};

// What the summary allows. Tested without a checkout.
CheckoutCapabilities build_capabilities(const CheckoutSummary& summary, bool is_admin);

}
