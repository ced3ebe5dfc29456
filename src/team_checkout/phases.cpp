/*
 * Turns the summary of a checkout into one phase and the German sentences that explain it.
 * derive_checkout_phase asks its questions in a fixed order and the first that applies decides:
 * mode and context, a running operation, blocked or incomplete work, and last the lock.
 * enforce_forbidden_phase_combinations holds a derived phase against the summary again.
 * is_operation_stuck works on the stored state instead and judges by time and process whether the
 * operation noted there is still being worked on. Nothing here writes to the state.
 */
#include "team_checkout/phases.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"

namespace orvedo::team_checkout {

namespace {

// In the order of their enumerations.
constexpr const char* LABELS[] = {"Checkout wird vorbereitet", "Checkout blockiert (Kontextfehler)",
    "Checkout frei", "Fremder Checkout aktiv", "Checkout aktiv", "Checkout aktiv – Änderungen offen",
    "Recovery erforderlich", "Commit unvollständig", "Verwaister Checkout-Lock", "Checkout inaktiv"};
// Indexed by the numeric value of OperationState: a new state needs its title at the same
// position, or title_of reads the wrong entry or past the end.
constexpr const char* TITLES[] = {"keine", "Checkout anfordern", "Arbeitskopie synchronisieren",
    "Änderungen zurückschreiben", "Checkout freigeben", "Checkout übernehmen", "Checkout wiederherstellen"};

// The codes are compared with `stale_reason` of the lock; a code that is not listed keeps the
// general sentence.
constexpr std::pair<std::string_view, const char*> STALE_REASONS[] = {
    {"process_missing", "Das Programm, das den Checkout hatte, läuft nicht mehr."},
    {"heartbeat_expired", "Der Arbeitsplatz, der den Checkout hat, meldet sich nicht mehr."},
};

// An operation of this age counts as stuck even while its process is alive.
constexpr std::chrono::seconds OPERATION_TIME_LIMIT{30};

PhaseOfCheckout blocked(CheckoutPhase phase, const std::string& reason)
{
    return {phase, reason, reason};
}

// Expects an operation other than idle. One that is still running only makes the user wait, as
// context_pending; a stuck one asks for recovery.
PhaseOfCheckout operation_phase(const CheckoutSummary& summary)
{
    const std::string title = title_of(summary.operation_state);
    if (!summary.stuck_operation_detected)
        return blocked(CheckoutPhase::context_pending, "Team-Checkout-Operation läuft (" + title + ").");
    return {CheckoutPhase::recovery_required,
        text_or(summary.stuck_operation_reason,
            "Vorherige Team-Checkout-Operation wurde unterbrochen (" + title + ")."),
        "Recovery oder Übernahme ist erforderlich."};
}

// The copy is checked before the changes, because a dirty flag means nothing to the user while
// there is no copy to work on.
PhaseOfCheckout own_lock_phase(const CheckoutSummary& summary)
{
    if (!summary.has_working_copy())
        return blocked(CheckoutPhase::recovery_required,
            "Checkout-Lock ist aktiv, aber die Arbeitskopie ist nicht bereit.");
    if (summary.is_dirty())
        return {CheckoutPhase::checkout_active_dirty, "Lokale Änderungen sind offen.",
            "Änderungen müssen zurückgeschrieben oder verworfen werden."};
    return {CheckoutPhase::checkout_active_clean, "Checkout aktiv und sauber.", ""};
}

PhaseOfCheckout foreign_lock_phase(const CheckoutSummary& summary, bool local_session)
{
    // Whoever has given his copy back works on the team's database again.
    const std::string still_readable
        = local_session && summary.checkout_active ? " Lokale Session bleibt nur lesend verfügbar." : "";
    // A stale lock has a way out, so its blocking reason names the takeover or cleanup instead of
    // repeating the state reason.
    if (summary.lock_stale) {
        std::string reason = "Checkout-Lock ist verwaist.";
        for (const auto& [code, text] : STALE_REASONS)
            if (text_at(summary.lock, "stale_reason") == code)
                reason = text;
        return {CheckoutPhase::stale_lock_detected, reason + still_readable,
            "Verwaister Lock muss übernommen oder bereinigt werden."};
    }
    return blocked(CheckoutPhase::locked_by_other,
        "Checkout-Lock gehört " + text_or(summary.lock_owner, "einem anderen Benutzer") + "."
            + still_readable);
}

}

const char* status_label_for_phase(CheckoutPhase phase)
{
    return LABELS[static_cast<size_t>(phase)];
}

// The order of the tests is the rule here. For example, an own lock with a ready copy and open
// changes gives checkout_active_dirty, but the same summary with a sync under way gives
// context_pending, as the operation is tested before the lock.
PhaseOfCheckout derive_checkout_phase(const CheckoutSummary& summary)
{
    if (!summary.active)
        return {CheckoutPhase::released_or_inactive, "TEAM_CHECKOUT_MODE ist nicht aktiv.", ""};
    if (summary.context_pending)
        return blocked(CheckoutPhase::context_pending,
            text_or(summary.pending_reason, "Team-Checkout-Kontext wird aktualisiert."));
    // With a working copy of his own the user goes on without the share.
    if (!summary.context_ok && !(summary.lock_owned && summary.has_working_copy()))
        return blocked(CheckoutPhase::context_error,
            text_or(summary.context_error,
                summary.context_error_code == CheckoutCode::path_missing
                    ? "Team-Checkout ist blockiert: Team-Basis-Pfad fehlt."
                    : summary.context_error_code == CheckoutCode::path_unreachable
                    ? "Team-Checkout ist blockiert: Team-Basis-Pfad ist nicht erreichbar."
                    : "Team-Checkout-Kontext ist ungültig."));
    if (summary.operation_state != OperationState::idle)
        return operation_phase(summary);
    // The first text that is not empty wins: the last error, then the last commit error, then the
    // general sentence.
    if (summary.recovery_required || summary.write_blocked)
        return blocked(CheckoutPhase::recovery_required,
            text_or(summary.last_error,
                text_or(summary.last_commit_error, "Recovery-/Inkonsistenzstatus blockiert den Checkout.")));
    if (is_incomplete_commit(summary.last_commit_status))
        return {CheckoutPhase::commit_partial_pending,
            text_or(summary.last_file_transfer_error,
                text_or(summary.last_commit_error, "Commit ist nur teilweise abgeschlossen.")),
            "Commit ist unvollständig und erfordert Retry/Recovery."};

    const bool local_session = summary.local_session_available || summary.has_working_copy();
    if (summary.lock_exists)
        return summary.lock_owned ? own_lock_phase(summary) : foreign_lock_phase(summary, local_session);
    // No lock exists at this point, so a state that still calls the checkout active contradicts it
    // and needs recovery.
    if (summary.checkout_active)
        return blocked(CheckoutPhase::recovery_required,
            "Lokaler Checkout-Status aktiv, aber kein gültiger Lock vorhanden.");
    // Nobody is shown a copy that was given back without changes.
    return {CheckoutPhase::ready_for_checkout,
        local_session && summary.is_dirty()
            ? "Lokale Session verfügbar (nur Lesen bis Checkout erneut übernommen wird)."
            : "Kein aktiver Checkout-Lock vorhanden.",
        ""};
}

// A phase that derive_checkout_phase made from the same summary passes unchanged; the tests catch
// one that does not belong to this summary.
PhaseOfCheckout enforce_forbidden_phase_combinations(const CheckoutSummary& summary, PhaseOfCheckout derived)
{
    using enum CheckoutPhase;
    const auto phase = derived.phase;
    if (!summary.active && phase != released_or_inactive)
        return blocked(context_error, "Ungültige Modus-/Phase-Kombination erkannt.");
    if (summary.lock_owned && (phase == locked_by_other || phase == stale_lock_detected))
        return blocked(
            context_error, "Eigener Lock darf nicht als fremder oder verwaister Lock klassifiziert werden.");
    if ((phase == checkout_active_clean || phase == checkout_active_dirty) && !summary.has_working_copy())
        return blocked(
            context_error, "Checkout ist als aktiv markiert, aber die Arbeitskopie ist nicht bereit.");
    return derived;
}

const char* title_of(OperationState state)
{
    return TITLES[static_cast<size_t>(state)];
}

// An idle state is not stuck. Otherwise age is tested first, then the process that started the
// operation. A missing or unreadable time leaves the decision to the process alone.
bool is_operation_stuck(
    const Json& state, const std::string& app_instance_id, std::chrono::system_clock::time_point now)
{
    if (operation_state_from(text_at(state, "operation_state")) == OperationState::idle)
        return false;
    // With a start at 12:00:00 the operation is stuck from 12:00:30 on; at 12:00:29 the process
    // still decides.
    if (const auto since = parse_utc_iso(text_at(state, "operation_state_at"));
        since && now - *since >= OPERATION_TIME_LIMIT)
        return true;
    const int pid = as_int(get(state, "operation_actor_pid"));
    const auto app = trimmed_at(state, "operation_actor_app");
    // Without a process id nothing can be looked up: the operation counts as stuck only if no
    // program instance is noted either.
    if (pid <= 0)
        return app.empty();
    // A process of the same id may have run before the machine was started anew.
    if (pid == platform::process_id())
        return !app.empty() && !app_instance_id.empty() && app != app_instance_id;
    // A foreign process that has been given the same id looks alive here; then only the time limit
    // above uncovers the crash.
    return !platform::process_alive(pid);
}

}
