/*
 * Decides from the runtime state whether an action may write, and words the refusal if not.
 * refuse_write() goes through the obstacles in a fixed order and returns the first that applies,
 * from the local database through checkout, connection, login and role to the right to write. Most
 * explanations come from team_sentence(), so refusals and the rest of the window say the same. A
 * way out is offered in the last case alone, where refuse_reader() picks an action the user can
 * take at once.
 */
#include "ui/shell/write_rules.h"

#include "database/repository_provider.h"
#include "database/upkeep/queued_restore.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "shared_db/roles.h"
#include "ui/shell/team_sentence.h"

namespace orvedo::ui {

namespace {

constexpr const char* UNREACHABLE = "Team-Datenbank nicht erreichbar";

std::string paragraphs(std::initializer_list<std::string> parts)
{
    return join(std::vector<std::string>(parts), "\n\n");
}

// Another workstation writes, or nobody does. Whoever has the right by now may give it back at any moment.
WriteRefusal refuse_reader(const RuntimeMode& state, const std::string& label)
{
    const bool is_free = !get(state.shared_db_lock_info, "actor").is_object();
    WriteRefusal refusal{"Nur Lesen",
        paragraphs({label + " ist nur mit dem Schreibrecht möglich.",
            is_free ? "Niemand schreibt gerade." : team_sentence(state)}),
        {}};
    // A free lock, a present writer and the user's own interrupted session all lead to a request.
    // A silent writer leaves an admin the takeover by force; others get no way out and read that
    // an administrator can help.
    if (is_free || state.shared_db_lock_holder != LockHolder::silent)
        refusal.way_out = {MultiUserAction::request_write_access, "Schreibrecht anfordern"};
    else if (shared_db::meets_role(state.auth.role, "admin"))
        refusal.way_out = {MultiUserAction::force_write_access, "Forcieren (Admin)"};
    return refusal;
}

}

std::optional<WriteRefusal> refuse_write(const RuntimeMode& state, const std::string& label)
{
    // Asked when no shared database is in use: the waiting backup replaces the local database at
    // the next start, and anything written until then would be lost with it.
    if (!state.shared_db_enabled && database::restore_is_pending())
        return WriteRefusal{"Neustart erforderlich",
            paragraphs({label + " ist blockiert, weil eine Sicherung auf ihre Wiederherstellung wartet.",
                "Sie ersetzt beim nächsten Start die Datenbank. Bitte starten Sie das Programm neu."}),
            {}};
    if (!state.local_db_read_only.empty())
        return WriteRefusal{"Datenbank nur lesbar",
            paragraphs({label + " ist gerade nicht möglich.", "Grund: " + state.local_db_read_only,
                "Bitte schließen Sie andere Programme, die die Datenbank benutzen, und prüfen Sie "
                "Schreibrechte und freien Platz. Ihre Eingaben bleiben hier."}),
            {}};
    const bool checkout = current_operating_mode(state) == TEAM_CHECKOUT_MODE;
    // The text is worded anew from the state, so it can name a more basic cause than the title: a
    // missing login in checkout mode appears under "Team Checkout".
    const auto refused = [&](const char* title) {
        return WriteRefusal{
            title, paragraphs({label + " ist gerade nicht möglich.", team_sentence(state)}), {}};
    };
    // Has to stand before the check for a shared database, which lets writing pass when none is
    // enabled. A checkout that is not ready would otherwise slip through there.
    if (checkout && !state.team_checkout_summary.is_write_ready())
        return refused("Team Checkout");
    if (is_startup_blocked(state))
        return refused(UNREACHABLE);
    // Working alone needs no login, role or lock, so the remaining checks do not apply.
    if (!state.shared_db_enabled)
        return {};
    if (!state.auth.logged_in())
        return refused("Anmeldung erforderlich");
    // The role is checked before the lock, so nobody is offered a request for a right that the
    // role rules out.
    if (!shared_db::meets_role(state.auth.role, "editor"))
        return WriteRefusal{"Nur Lesen",
            paragraphs({label + " ist nicht möglich: Ihre Rolle erlaubt keine Änderungen.",
                "Bitte wenden Sie sich an Ihren Administrator."}),
            {}};
    // A checkout is exempt because its work goes into the working copy, which does not need the
    // connection.
    if (!checkout && !state.shared_db_answers)
        return refused(UNREACHABLE);
    if (!state.repository_problem.empty())
        return WriteRefusal{"Nur Lesen",
            paragraphs({label + " ist nicht möglich, weil die gemeinsame Datenbank nicht beschreibbar ist.",
                state.repository_problem, "Bitte Verbindung prüfen und erneut verbinden."}),
            {}};
    // The lock on the live database does not bind a checkout, which has already shown above that
    // it is ready to write.
    if (checkout || !is_shared_db_read_only(state))
        return {};
    return refuse_reader(state, label);
}

}
