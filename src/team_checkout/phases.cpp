#include "team_checkout/phases.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/settings/binding_context.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"

#include <algorithm>

namespace orvedo::team_checkout {

namespace {

constexpr std::pair<std::string_view, const char*> LABELS[] = {
    {phase::CONTEXT_PENDING, "Checkout wird vorbereitet"},
    {phase::CONTEXT_ERROR, "Checkout blockiert (Kontextfehler)"},
    {phase::READY_FOR_CHECKOUT, "Checkout frei"},
    {phase::LOCKED_BY_OTHER, "Fremder Checkout aktiv"},
    {phase::CHECKOUT_ACTIVE_CLEAN, "Checkout aktiv"},
    {phase::CHECKOUT_ACTIVE_DIRTY, "Checkout aktiv – Änderungen offen"},
    {phase::RECOVERY_REQUIRED, "Recovery erforderlich"},
    {phase::COMMIT_PARTIAL_PENDING, "Commit unvollständig"},
    {phase::STALE_LOCK_DETECTED, "Verwaister Checkout-Lock"},
    {phase::RELEASED_OR_INACTIVE, "Checkout inaktiv"},
};

struct Operation {
    const char* name;
    const char* title; // German
};
constexpr Operation OPERATIONS[] = {
    // as in OperationState
    {"idle", "keine"},
    {"acquire_in_progress", "Checkout anfordern"},
    {"sync_in_progress", "Arbeitskopie synchronisieren"},
    {"commit_in_progress", "Änderungen zurückschreiben"},
    {"release_in_progress", "Checkout freigeben"},
    {"takeover_in_progress", "Checkout übernehmen"},
    {"recovery_action_in_progress", "Checkout wiederherstellen"},
};

constexpr std::pair<std::string_view, const char*> STALE_REASONS[] = {
    {"process_missing", "Das Programm, das den Checkout hatte, läuft nicht mehr."},
    {"heartbeat_expired", "Der Arbeitsplatz, der den Checkout hat, meldet sich nicht mehr."},
};

// What an unavailable team database is called when the context does not say it better.
constexpr std::pair<std::string_view, const char*> CONTEXT_ERRORS[] = {
    {"path_missing", "Team-Checkout ist blockiert: Team-Basis-Pfad fehlt."},
    {"path_unreachable", "Team-Checkout ist blockiert: Team-Basis-Pfad ist nicht erreichbar."},
    {"state_path_missing", "Team-Checkout ist blockiert: lokaler State-Pfad fehlt."},
};

constexpr std::string_view INCOMPLETE_COMMITS[] = {"files_pending", "file_commit_failed",
    "data_committed_files_pending", "data_committed_state_sync_failed"};

constexpr std::chrono::seconds OPERATION_TIME_LIMIT{30};

bool is_incomplete_commit(std::string_view status)
{
    return std::ranges::find(INCOMPLETE_COMMITS, status) != std::end(INCOMPLETE_COMMITS);
}

std::string first_or(const Json& record, std::initializer_list<std::string_view> names, std::string fallback)
{
    const auto text = first_text(record, names);
    return text.empty() ? std::move(fallback) : text;
}

CheckoutPhase blocked(const char* phase, const std::string& reason)
{
    return {phase, reason, reason};
}

CheckoutPhase context_phase(const Json& summary)
{
    const auto code = to_lower(trimmed_at(summary, "context_error_code"));
    std::string fallback = "Team-Checkout-Kontext ist ungültig.";
    for (const auto& [known, text] : CONTEXT_ERRORS)
        if (code == known)
            fallback = text;
    return blocked(phase::CONTEXT_ERROR, first_or(summary, {"context_error"}, fallback));
}

CheckoutPhase operation_phase(const Json& summary, const std::string& title)
{
    if (!flag_at(summary, "stuck_operation_detected"))
        return blocked(phase::CONTEXT_PENDING, "Team-Checkout-Operation läuft (" + title + ").");
    return {phase::RECOVERY_REQUIRED,
        first_or(summary, {"stuck_operation_reason"},
            "Vorherige Team-Checkout-Operation wurde unterbrochen (" + title + ")."),
        "Recovery oder Übernahme ist erforderlich."};
}

bool is_workspace_usable(const Json& summary)
{
    return flag_at(summary, "workspace_ready") && flag_at(summary, "working_db_exists");
}

// Then the work goes on without the share.
bool is_working_copy_ours(const Json& summary)
{
    return flag_at(summary, "lock_owned") && is_workspace_usable(summary);
}

CheckoutPhase own_lock_phase(const Json& summary)
{
    if (!is_workspace_usable(summary))
        return blocked(
            phase::RECOVERY_REQUIRED, "Checkout-Lock ist aktiv, aber die Arbeitskopie ist nicht bereit.");
    if (is_dirty(summary))
        return {phase::CHECKOUT_ACTIVE_DIRTY, "Lokale Änderungen sind offen.",
            "Änderungen müssen zurückgeschrieben oder verworfen werden."};
    return {phase::CHECKOUT_ACTIVE_CLEAN, "Checkout aktiv und sauber.", ""};
}

CheckoutPhase foreign_lock_phase(const Json& summary, bool local_session)
{
    const std::string still_readable = local_session ? " Lokale Session bleibt nur lesend verfügbar." : "";
    if (flag_at(summary, "lock_stale")) {
        std::string reason = "Checkout-Lock ist verwaist.";
        for (const auto& [code, text] : STALE_REASONS)
            if (text_at(summary, "lock_stale_reason") == code)
                reason = text;
        return {phase::STALE_LOCK_DETECTED, reason + still_readable,
            "Verwaister Lock muss übernommen oder bereinigt werden."};
    }
    const auto owner = trimmed_at(summary, "lock_owner");
    return blocked(phase::LOCKED_BY_OTHER,
        "Checkout-Lock gehört " + (owner.empty() ? "einem anderen Benutzer" : owner) + "." + still_readable);
}

}

std::string status_label_for_phase(std::string_view phase)
{
    const auto name = to_lower(trimmed(phase));
    for (const auto& [known, label] : LABELS)
        if (name == known)
            return label;
    return "Checkout";
}

bool is_dirty(const Json& summary)
{
    return as_int(get(summary, "dirty_count")) > 0 || flag_at(summary, "dirty_state")
        || to_lower(trimmed_at(summary, "dirty_status")) == "dirty";
}

CheckoutPhase derive_checkout_phase(const Json& summary)
{
    if (to_upper(trimmed_at(summary, "operating_mode")) != TEAM_CHECKOUT_MODE || !flag_at(summary, "active"))
        return {phase::RELEASED_OR_INACTIVE, "TEAM_CHECKOUT_MODE ist nicht aktiv.", ""};
    if (flag_at(summary, "context_pending"))
        return blocked(phase::CONTEXT_PENDING,
            first_or(summary, {"pending_reason"}, "Team-Checkout-Kontext wird aktualisiert."));
    if (!is_missing(summary, "context_ok") && !flag_at(summary, "context_ok")
        && !is_working_copy_ours(summary))
        return context_phase(summary);
    if (const auto operation = operation_state_from(text_at(summary, "operation_state"));
        operation != OperationState::idle)
        return operation_phase(summary, title_of(operation));
    if (flag_at(summary, "recovery_required") || flag_at(summary, "write_blocked"))
        return blocked(phase::RECOVERY_REQUIRED,
            first_or(summary, {"last_error", "last_commit_error"},
                "Recovery-/Inkonsistenzstatus blockiert den Checkout."));
    if (is_incomplete_commit(to_lower(trimmed_at(summary, "last_commit_status"))))
        return {phase::COMMIT_PARTIAL_PENDING,
            first_or(summary, {"last_file_transfer_error", "last_commit_error"},
                "Commit ist nur teilweise abgeschlossen."),
            "Commit ist unvollständig und erfordert Retry/Recovery."};

    const bool local_session = flag_at(summary, "local_session_available") || is_workspace_usable(summary);
    if (flag_at(summary, "lock_exists"))
        return flag_at(summary, "lock_owned") ? own_lock_phase(summary)
                                              : foreign_lock_phase(summary, local_session);
    if (flag_at(summary, "checkout_active"))
        return blocked(
            phase::RECOVERY_REQUIRED, "Lokaler Checkout-Status aktiv, aber kein gültiger Lock vorhanden.");
    return {phase::READY_FOR_CHECKOUT,
        local_session ? "Lokale Session verfügbar (nur Lesen bis Checkout erneut übernommen wird)."
                      : "Kein aktiver Checkout-Lock vorhanden.",
        ""};
}

CheckoutPhase enforce_forbidden_phase_combinations(const Json& summary, CheckoutPhase derived)
{
    derived.phase = to_lower(trimmed(derived.phase));
    const auto is = [&](const char* name) { return derived.phase == name; };
    const auto mode = to_upper(trimmed_at(summary, "operating_mode"));
    const bool active = is(phase::CHECKOUT_ACTIVE_CLEAN) || is(phase::CHECKOUT_ACTIVE_DIRTY);

    if (std::ranges::find(LABELS, derived.phase, [](const auto& entry) { return entry.first; })
        == std::end(LABELS))
        return blocked(phase::CONTEXT_ERROR,
            "Unbekannte Checkout-Phase erkannt: " + (derived.phase.empty() ? "leer" : derived.phase) + ".");
    if (mode != TEAM_CHECKOUT_MODE && !is(phase::RELEASED_OR_INACTIVE))
        return blocked(phase::CONTEXT_ERROR, "Ungültige Modus-/Phase-Kombination erkannt.");
    if (flag_at(summary, "lock_owned") && (is(phase::LOCKED_BY_OTHER) || is(phase::STALE_LOCK_DETECTED)))
        return blocked(phase::CONTEXT_ERROR,
            "Eigener Lock darf nicht als fremder oder verwaister Lock klassifiziert werden.");
    if (active && !is_workspace_usable(summary))
        return blocked(
            phase::CONTEXT_ERROR, "Checkout ist als aktiv markiert, aber die Arbeitskopie ist nicht bereit.");
    return derived;
}

const char* name_of(OperationState state)
{
    return OPERATIONS[static_cast<size_t>(state)].name;
}

const char* title_of(OperationState state)
{
    return OPERATIONS[static_cast<size_t>(state)].title;
}

OperationState operation_state_from(std::string_view name)
{
    const auto wanted = to_lower(trimmed(name));
    const auto* known = std::ranges::find(OPERATIONS, wanted, &Operation::name);
    return known == std::end(OPERATIONS) ? OperationState::idle
                                         : static_cast<OperationState>(known - OPERATIONS);
}

bool is_operation_stuck(
    const Json& state, const std::string& app_instance_id, std::chrono::system_clock::time_point now)
{
    if (operation_state_from(text_at(state, "operation_state")) == OperationState::idle)
        return false;
    if (const auto since = parse_utc_iso(text_at(state, "operation_state_at"));
        since && now - *since >= OPERATION_TIME_LIMIT)
        return true;
    const int pid = as_int(get(state, "operation_actor_pid"));
    const auto app = trimmed_at(state, "operation_actor_app");
    if (pid <= 0)
        return app.empty();
    // A process of the same id may have run before the machine was started anew.
    if (pid == platform::process_id())
        return !app.empty() && !app_instance_id.empty() && app != app_instance_id;
    return !platform::process_alive(pid);
}

Json succeeded(const char* status)
{
    return {{"ok", true}, {"status", status}, {"code", status}};
}

std::string classify_event_status(const Json& payload)
{
    const auto status = to_lower(trimmed(first_text(payload, {"status", "code"})));
    if (status == "commit_partial_pending" || is_incomplete_commit(status))
        return "partial";
    return flag_at(payload, "ok") ? "success" : "failed";
}

std::string compose_transition_reason(const Json& payload)
{
    return first_or(payload, {"error", "message", "reason", "code", "status"}, "ok");
}

}
