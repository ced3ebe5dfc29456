/*
 * Turns the mode and a binding into the choice of a database file, and words the outcome for the
 * user. Both functions only compute from their arguments and open nothing; the caller has to act
 * on `fail_closed`.
 */
#include "ui/shell/runtime_database.h"

#include "foundation/safe_path.h"

namespace orvedo::ui {

namespace {

// A binding made for another kind of database is left over from before the last change.
bool is_for_mode(const BindingContext& binding, const std::string& mode)
{
    return is_shared_live(binding.operating_mode) == is_shared_live(mode)
        && (binding.operating_mode == TEAM_CHECKOUT_MODE) == (mode == TEAM_CHECKOUT_MODE);
}

}

RuntimeDatabase choose_runtime_database(const RuntimeMode& state, const BindingContext& binding)
{
    const auto mode = current_operating_mode(state);
    const bool valid = binding.context_valid && binding.binding_origin != "context_invalid"
        && !binding.db_path.empty() && is_for_mode(binding, mode);
    // db_path stays empty here, so the caller must put a substitute in before opening stores.
    if (!valid)
        return {.fail_closed = true,
            .reason
            = binding.binding_reason.empty() ? "team_checkout_context_invalid" : binding.binding_reason};

    RuntimeDatabase chosen;
    chosen.db_path = binding.db_path;
    // In a team checkout a read-only shared database does not close the working file; only the
    // binding's own flag does. In the other modes either one is enough.
    chosen.read_only = binding.read_only || (mode != TEAM_CHECKOUT_MODE && is_shared_db_read_only(state));
    chosen.shared_mode = binding.shared_mode || is_startup_blocked(state);
    chosen.reason = binding.binding_reason;
    return chosen;
}

AppliedMode describe_applied_mode(const RuntimeMode& state, const std::filesystem::path& db_path)
{
    const auto path = from_path(db_path);
    // Asked first, since a blocked state may also have the shared database enabled and would then
    // be reported as applied.
    if (is_startup_blocked(state))
        return {"Shared-Live ist nicht erreichbar und bleibt blockiert.",
            "Die Shared-DB-Konfiguration ist gespeichert, die Datenbank ist aber nicht erreichbar.\n"
                + state.shared_db_startup_blocked_reason,
            false};
    if (current_operating_mode(state) == TEAM_SERVICE_MODE)
        return {"Team-Service-Modus wurde gespeichert und vorbereitet.",
            "Team-Service-Modus ist gespeichert und vorbereitet.\n"
            "In diesem Stand wird keine aktive Service-Verbindung gestartet."};
    // The two closing values are ok and start_login; only this case leads on to the login.
    if (state.shared_db_enabled)
        return {"Shared-/Team-Modus wurde zur Laufzeit angewendet.",
            "Shared-DB wurde angewendet.\nAktive DB: " + path
                + "\nFalls die Anmeldung benötigt wird, öffnet sich der Login im nächsten Schritt.",
            true, true};
    return {"Lokaler Modus wurde zur Laufzeit aktiviert.",
        "Shared-DB ist jetzt deaktiviert.\nAktive DB: " + path};
}

}
