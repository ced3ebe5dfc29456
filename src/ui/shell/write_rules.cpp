#include "ui/shell/write_rules.h"

#include "database/admin.h"
#include "database/repository_provider.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

namespace orvedo::ui {

namespace {

std::string paragraphs(std::initializer_list<std::string> parts)
{
    return join(std::vector<std::string>(parts), "\n\n");
}

WriteRefusal checkout_refusal(const Json& summary, const std::string& label)
{
    std::string reason = "Checkout ist nicht schreibbereit.";
    for (const char* key : {"blocking_reason", "state_reason", "error_hint", "context_error"})
        if (const auto text = trimmed_at(summary, key); !text.empty()) {
            reason = text;
            break;
        }
    const auto status = trimmed_at(summary, "status_label");
    return {"Team Checkout",
        paragraphs({label + " ist im Team-Checkout-Modus blockiert.",
            (status.empty() ? "Team Checkout" : status) + ": " + reason,
            "Bitte zuerst Checkout-Schreibrecht anfordern oder den Recovery-Pfad verwenden."})};
}

WriteRefusal startup_refusal(const RuntimeMode& state, const std::string& label)
{
    const auto reason = trimmed(state.shared_db_startup_blocked_reason);
    return {"Shared-Live nicht erreichbar",
        paragraphs({label + " ist blockiert, weil Shared Live beim Start nicht erreichbar war.",
            reason.empty() ? SHARED_DB_UNREACHABLE : reason,
            "Bitte Verbindung pruefen und erneut verbinden (Assistent/Retry)."})};
}

}

std::optional<WriteRefusal> refuse_write(const RuntimeMode& state, const std::string& label)
{
    if (!state.shared_db_enabled && database::restore_is_pending())
        return WriteRefusal{"Neustart erforderlich",
            paragraphs({label + " ist blockiert, weil eine Sicherung auf ihre Wiederherstellung wartet.",
                "Sie ersetzt beim nächsten Start die Datenbank. Bitte starten Sie das Programm neu."})};
    const bool checkout = current_operating_mode(state) == TEAM_CHECKOUT_MODE;
    if (checkout && !database::is_checkout_write_ready(state.team_checkout_summary))
        return checkout_refusal(state.team_checkout_summary, label);
    if (state.shared_db_enabled && !state.auth.logged_in())
        return WriteRefusal{"Anmeldung erforderlich",
            paragraphs({label + " ist im Shared-DB-Modus blockiert.",
                "Bitte zuerst mit einem DB-Benutzer anmelden."})};
    if (state.shared_db_enabled && to_lower(state.auth.role) == "viewer")
        return WriteRefusal{"Nur Lesen",
            paragraphs({label + " ist fuer die Rolle 'viewer' blockiert.",
                "Viewer duerfen im Shared-DB-Modus niemals schreiben."})};
    if (state.shared_db_enabled && !state.repository_problem.empty())
        return WriteRefusal{"Nur Lesen",
            paragraphs({label + " ist blockiert, weil die gemeinsame Datenbank nicht beschreibbar ist.",
                state.repository_problem, "Bitte Verbindung prüfen und erneut verbinden."})};
    if (checkout)
        return {};
    if (is_startup_blocked(state))
        return startup_refusal(state, label);
    if (!is_shared_db_read_only(state))
        return {};
    return WriteRefusal{"Nur Lesen",
        paragraphs({label + " ist im Shared-DB Reader-Modus blockiert.",
            format_reader_text(state.shared_db_lock_info),
            "Bitte Schreibrecht anfordern oder warten, bis das aktive Schreibrecht freigegeben wird."})};
}

}
