/*
 * Checks how a checkout summary is turned into a phase with a German reason, and what happens to a
 * phase that contradicts its summary. The first tests fill plain summary structs and need no files
 * or service. A further one feeds operation records with chosen ages and process ids to the stuck
 * check. The last one drives the service itself on a team whose database was removed, where the
 * result depends on how often and in which order it is called.
 */
#include "team.h"
#include "team_checkout/phases.h"

#include "foundation/time.h"
#include "platform/identity.h"

namespace orvedo::team_checkout {

namespace {

using Summary = CheckoutSummary;

Summary idle()
{
    // Baseline for the phase tests: a case sets just the flags that matter to it, so its phase can
    // be traced to them. Fields not named here keep the defaults of the struct.
    Summary summary;
    summary.active = summary.context_ok = true;
    summary.context_pending = summary.write_blocked = false;
    return summary;
}

void take_copy(Summary& now)
{
    now.workspace_ready = now.working_db_exists = true;
}

void take_checkout(Summary& now)
{
    take_copy(now);
    now.lock_exists = now.lock_owned = true;
}

}

TEST(Phases, FollowFromTheSummary)
{
    using enum CheckoutPhase;
    const struct {
        void (*set)(Summary& now);
        CheckoutPhase phase;
        const char* reason;
    } cases[] = {
        {[](Summary& now) { now.active = false; }, released_or_inactive,
            "TEAM_CHECKOUT_MODE ist nicht aktiv."},
        {[](Summary& now) { now.context_pending = true; }, context_pending,
            "Team-Checkout-Kontext wird aktualisiert."},
        {[](Summary& now) {
             now.context_ok = false;
             now.context_error = "Keine DB-ID.";
         },
            context_error, "Keine DB-ID."},
        {[](Summary& now) {
             // With no error text set, the reason is worded from the code; the case above has a
             // text, which is used as it stands.
             now.context_ok = false;
             now.context_error_code = CheckoutCode::path_missing;
         },
            context_error, "Team-Checkout ist blockiert: Team-Basis-Pfad fehlt."},
        {[](Summary& now) { now.operation_state = OperationState::sync_in_progress; }, context_pending,
            "Team-Checkout-Operation läuft (Arbeitskopie synchronisieren)."},
        {[](Summary& now) {
             // A running operation alone gives context_pending, as in the case above. The stuck
             // flag makes it recovery_required, and the reason then speaks of an interrupted
             // operation.
             now.operation_state = OperationState::commit_in_progress;
             now.stuck_operation_detected = true;
         },
            recovery_required,
            "Vorherige Team-Checkout-Operation wurde unterbrochen (Änderungen zurückschreiben)."},
        {[](Summary& now) {
             now.write_blocked = true;
             now.last_commit_status = CheckoutCode::files_pending;
             now.last_error = "Eine Datei fehlt.";
         },
            recovery_required, "Eine Datei fehlt."},
        {[](Summary& now) {
             // Files are pending here as well, but without write_blocked the phase is
             // commit_partial_pending, and the text comes from last_commit_error.
             now.last_commit_status = CheckoutCode::data_committed_files_pending;
             now.last_commit_error = "x";
         },
            commit_partial_pending, "x"},
        {[](Summary& now) { now.lock_exists = now.lock_owned = true; }, recovery_required,
            "Checkout-Lock ist aktiv, aber die Arbeitskopie ist nicht bereit."},
        {[](Summary& now) {
             take_checkout(now);
             now.dirty_status = DirtyStatus::dirty;
         },
            checkout_active_dirty, "Lokale Änderungen sind offen."},
        {take_checkout, checkout_active_clean, "Checkout aktiv und sauber."},
        {[](Summary& now) {
             now.lock_exists = now.lock_stale = true;
             now.lock = {{"stale_reason", "process_missing"}};
         },
            stale_lock_detected, "Das Programm, das den Checkout hatte, läuft nicht mehr."},
        {[](Summary& now) {
             // The local status still claims an active checkout, yet lock_owned is not set, so the
             // lock of the other owner decides.
             take_copy(now);
             now.checkout_active = now.lock_exists = true;
             now.lock_owner = "bernd@buero-2";
         },
            locked_by_other,
            "Checkout-Lock gehört bernd@buero-2. Lokale Session bleibt nur lesend verfügbar."},
        {[](Summary& now) { now.checkout_active = true; }, recovery_required,
            "Lokaler Checkout-Status aktiv, aber kein gültiger Lock vorhanden."},
        {take_copy, ready_for_checkout, "Kein aktiver Checkout-Lock vorhanden."},
    };
    for (const auto& [set, phase, reason] : cases) {
        auto summary = idle();
        set(summary);
        const auto derived = derive_checkout_phase(summary);
        EXPECT_EQ(derived.phase, phase) << reason;
        EXPECT_EQ(derived.state_reason, reason);
        // A derived phase already fits its summary, so the check for contradictions has to hand it
        // back unchanged.
        EXPECT_EQ(enforce_forbidden_phase_combinations(summary, derived).phase, phase) << reason;
    }
}

TEST(Phases, ThatContradictTheSummaryAreContextErrors)
{
    auto summary = idle();
    // An own lock without a ready copy contradicts both phases below: the lock cannot be foreign,
    // and the checkout cannot be active. Either one is replaced by context_error with the
    // contradiction as blocking reason.
    summary.lock_owned = true;
    const std::pair<CheckoutPhase, const char*> cases[] = {
        {CheckoutPhase::locked_by_other,
            "Eigener Lock darf nicht als fremder oder verwaister Lock klassifiziert werden."},
        {CheckoutPhase::checkout_active_clean,
            "Checkout ist als aktiv markiert, aber die Arbeitskopie ist nicht bereit."},
    };
    for (const auto& [phase, reason] : cases) {
        const auto result = enforce_forbidden_phase_combinations(summary, {phase, "", ""});
        EXPECT_EQ(result.phase, CheckoutPhase::context_error);
        EXPECT_EQ(result.blocking_reason, reason);
    }
}

TEST(CheckoutOperation, IsStuckWhenItsProcessHasEnded)
{
    const auto now = std::chrono::system_clock::now();
    const int self = platform::process_id();
    // For the own process and app the age decides: 29 seconds is still running, 31 is stuck. The
    // other rows have age 0, so the actor decides: the own pid under another app id, no pid, or a
    // pid without a process is stuck at once, while process 1 counts as alive.
    const struct {
        int pid;
        const char* app;
        int age;
        bool stuck;
    } cases[] = {{self, "app-1", 29, false}, {self, "app-1", 31, true}, {self, "app-2", 0, true},
        {0, "", 0, true}, {99'999'999, "app-1", 0, true}, {1, "app-2", 0, false}};
    for (const auto& [pid, app, age, stuck] : cases) {
        const Json state{{"operation_state", "sync_in_progress"}, {"operation_actor_pid", pid},
            {"operation_actor_app", app},
            {"operation_state_at", to_utc_iso(now - std::chrono::seconds(age))}};
        EXPECT_EQ(is_operation_stuck(state, "app-1", now), stuck) << state;
    }
}

TEST(CheckoutContext, AShareMayPauseForAMoment)
{
    Team team;
    TeamCheckoutRuntimeService checkout(team);
    std::filesystem::remove(team.db_path);
    // The missing database is tolerated for two evaluations and becomes an error on the third. The
    // calls with {} must therefore evaluate anew, whereas the call without an argument below is
    // answered from the cache.
    for (const auto expected :
        {CheckoutPhase::context_pending, CheckoutPhase::context_pending, CheckoutPhase::context_error})
        EXPECT_EQ(checkout.get_runtime_snapshot({}).summary.checkout_phase, expected);
    EXPECT_TRUE(checkout.get_runtime_snapshot().cache_hit);
    EXPECT_EQ(checkout.acquire_checkout().code, CheckoutCode::path_unreachable);

    // The database is still missing, but the mode is looked at first, so the code changes from
    // path_unreachable to mode_inactive. The service was built before the switch and has to notice
    // it.
    team.state().operating_mode = LOCAL_SINGLE;
    const auto local = checkout.acquire_checkout();
    EXPECT_EQ(local.code, CheckoutCode::mode_inactive);
    EXPECT_EQ(local.capabilities.capability_block_reason, "no_capability_path:phase=released_or_inactive");
}

}
