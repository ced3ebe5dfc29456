#include "team.h"

#include "foundation/time.h"
#include "platform/identity.h"

namespace orvedo::team_checkout {

TEST(CheckoutPhase, FollowsFromTheSummary)
{
    const Json ready{{"workspace_ready", true}, {"working_db_exists", true}};
    const auto with = [](Json summary, const Json& more) {
        summary.update(more);
        return summary;
    };
    const Json own = with(ready, {{"lock_exists", true}, {"lock_owned", true}});
    const struct {
        Json summary;
        const char* phase;
        const char* reason;
    } cases[] = {
        {{{"operating_mode", "LOCAL_SINGLE"}}, phase::RELEASED_OR_INACTIVE,
            "TEAM_CHECKOUT_MODE ist nicht aktiv."},
        {{{"context_pending", true}, {"context_ok", false}}, phase::CONTEXT_PENDING,
            "Team-Checkout-Kontext wird aktualisiert."},
        {{{"context_ok", false}, {"context_error_code", "db_id_missing"}, {"context_error", "Keine DB-ID."}},
            phase::CONTEXT_ERROR, "Keine DB-ID."},
        {{{"operation_state", "sync_in_progress"}}, phase::CONTEXT_PENDING,
            "Team-Checkout-Operation läuft (Arbeitskopie synchronisieren)."},
        {{{"operation_state", "commit_in_progress"}, {"stuck_operation_detected", true}},
            phase::RECOVERY_REQUIRED,
            "Vorherige Team-Checkout-Operation wurde unterbrochen (Änderungen zurückschreiben)."},
        {{{"write_blocked", true}, {"recovery_code", "files_pending"},
             {"last_commit_status", "files_pending"}, {"last_error", "Eine Datei fehlt."}},
            phase::RECOVERY_REQUIRED, "Eine Datei fehlt."},
        {{{"last_commit_status", "data_committed_files_pending"}, {"last_commit_error", "x"}},
            phase::COMMIT_PARTIAL_PENDING, "x"},
        {{{"lock_exists", true}, {"lock_owned", true}}, phase::RECOVERY_REQUIRED,
            "Checkout-Lock ist aktiv, aber die Arbeitskopie ist nicht bereit."},
        {with(own, {{"dirty_status", "dirty"}}), phase::CHECKOUT_ACTIVE_DIRTY,
            "Lokale Änderungen sind offen."},
        {own, phase::CHECKOUT_ACTIVE_CLEAN, "Checkout aktiv und sauber."},
        {{{"lock_exists", true}, {"lock_stale", true}, {"lock_stale_reason", "process_missing"}},
            phase::STALE_LOCK_DETECTED, "Das Programm, das den Checkout hatte, läuft nicht mehr."},
        {with(ready, {{"lock_exists", true}, {"lock_owner", "bernd@buero-2"}}), phase::LOCKED_BY_OTHER,
            "Checkout-Lock gehört bernd@buero-2. Lokale Session bleibt nur lesend verfügbar."},
        {{{"checkout_active", true}}, phase::RECOVERY_REQUIRED,
            "Lokaler Checkout-Status aktiv, aber kein gültiger Lock vorhanden."},
        {Json::object(), phase::READY_FOR_CHECKOUT, "Kein aktiver Checkout-Lock vorhanden."},
    };
    for (const auto& [given, phase, reason] : cases) {
        const auto summary = with({{"operating_mode", "TEAM_CHECKOUT_MODE"}, {"active", true}}, given);
        const auto derived = derive_checkout_phase(summary);
        EXPECT_EQ(derived.phase, phase) << given;
        EXPECT_EQ(derived.state_reason, reason) << given;
        EXPECT_EQ(enforce_forbidden_phase_combinations(summary, derived).phase, phase) << given;
    }
}

TEST(CheckoutPhase, ContradictionsAreContextErrors)
{
    const Json summary{{"operating_mode", "TEAM_CHECKOUT_MODE"}, {"lock_owned", true}};
    const std::pair<const char*, const char*> cases[] = {
        {"Foo", "Unbekannte Checkout-Phase erkannt: foo."},
        {"", "Unbekannte Checkout-Phase erkannt: leer."},
        {phase::LOCKED_BY_OTHER,
            "Eigener Lock darf nicht als fremder oder verwaister Lock klassifiziert werden."},
        {phase::CHECKOUT_ACTIVE_CLEAN,
            "Checkout ist als aktiv markiert, aber die Arbeitskopie ist nicht bereit."},
    };
    for (const auto& [phase, reason] : cases) {
        const auto result = enforce_forbidden_phase_combinations(summary, {phase, "", ""});
        EXPECT_EQ(result.phase, phase::CONTEXT_ERROR);
        EXPECT_EQ(result.blocking_reason, reason);
    }
}

TEST(CheckoutOperation, IsStuckWhenItsProcessHasEnded)
{
    const auto now = std::chrono::system_clock::now();
    const int self = platform::process_id();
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
    for (const char* expected : {phase::CONTEXT_PENDING, phase::CONTEXT_PENDING, phase::CONTEXT_ERROR})
        EXPECT_EQ(text_at(checkout.get_runtime_snapshot({}).summary, "checkout_phase"), expected);
    EXPECT_TRUE(checkout.get_runtime_snapshot().cache_hit);
    EXPECT_EQ(checkout.acquire_checkout().code, "path_unreachable");

    team.state().operating_mode = LOCAL_SINGLE;
    const auto local = checkout.acquire_checkout();
    EXPECT_EQ(local.code, "mode_inactive");
    EXPECT_EQ(text_at(local.capabilities, "capability_block_reason"),
        "no_capability_path:phase=released_or_inactive");
}

}
