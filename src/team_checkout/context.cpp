/*
 * Works out where the team database, the stored state, the working copy and the lock are. look_up
 * makes its checks in order and stops at the first failure; each step uses what the one before has
 * put into the context. If it fails with a database path but no state path, recall_checkout fills
 * the context from the state stored on this machine, while ok stays false and the first error
 * stands.
 */
#include "team_checkout/context.h"

#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "shared_db/roles.h"

namespace orvedo::team_checkout {

namespace {

namespace fs = std::filesystem;

const Logger LOG("team_checkout");

// Returns nothing so that look_up can record the reason and leave in one statement.
void fail(TeamCheckoutContext& context, CheckoutCode code, const std::string& error)
{
    context.ok = false;
    context.error_code = code;
    context.error = error;
}

void read_state(TeamCheckoutContext& context)
{
    const auto file = read_json_file(context.state_path);
    // Content that is not a JSON object counts as an empty state, so the lookups that follow have
    // an object to work on.
    context.state = file.value.is_object() ? file.value : Json::object();
    if (const auto working_db = trimmed_at(context.state, "working_db_path"); !working_db.empty())
        context.working_db_path = expand_path(working_db);
    // The stored flag is not enough: if the working database has been deleted since, the workspace
    // is not ready.
    context.workspace_ready = flag_at(context.state, "workspace_ready") && !context.working_db_path.empty()
        && fs::exists(context.working_db_path);
}

void look_up(TeamCheckoutContext& context, const database::MultiUserState& state)
{
    auto db_path = trimmed(state.shared_db_path);
    if (db_path.empty())
        db_path = trimmed_at(read_shared_db_settings_raw(), "db_path");
    if (db_path.empty())
        return fail(context, CheckoutCode::path_missing,
            "TEAM_CHECKOUT_MODE ist aktiv, aber kein Team-Datenbankpfad ist konfiguriert.");
    // Both paths are set before the file is checked, because recall_checkout needs them just when
    // that check fails.
    context.configured_path = db_path;
    context.db_path = expand_path(db_path);
    if (!fs::is_regular_file(context.db_path))
        return fail(context, CheckoutCode::path_unreachable,
            "Team-Datenbankpfad ist ungültig oder nicht erreichbar: " + from_path(context.db_path));
    context.db_id = trimmed(database::get_db_instance_id(context.db_path));
    if (context.db_id.empty())
        return fail(context, CheckoutCode::db_id_missing,
            "Die Team-Datenbank enthält keine DB-ID oder ist nicht lesbar.");

    // Set only once the id is known. From here on a failure no longer leads to recall_checkout, as
    // the state path is found.
    context.state_path = find_workspace(context.db_id, context.db_path).state;
    read_state(context);
    // Must follow read_state, since the lock manager takes its stale_minutes from the state.
    const auto lock = context.lock_manager();
    context.lock_info = lock.read_lock_info();
    context.lock_owned = lock.is_lock_owned_by_self(context.lock_info);
}

// Without the team's database, the user goes on with what he has taken from it.
void recall_checkout(TeamCheckoutContext& context)
{
    const auto paths = find_checkout_of(context.configured_path);
    if (!paths)
        return;
    context.state_path = paths->state;
    read_state(context);
    // As it was called when its folder was named after it.
    context.db_path = to_path(trimmed_at(context.state, "source_db_path"));
    context.db_id = trimmed_at(context.state, "db_id");
    if (!flag_at(context.state, "lock_owned"))
        return;
    // Puts the stored owner and times into the form of a lock, so that the same ownership test
    // decides as with the team's database at hand, not the stored flag alone.
    context.lock_info = {
        {"actor",
            {{"os_user", text_at(context.state, "user")}, {"host", text_at(context.state, "host")},
                {"pid", get(context.state, "pid")}}},
        {"since", text_at(context.state, "started_at")},
        {"last_heartbeat", text_at(context.state, "last_heartbeat")},
    };
    context.lock_owned = context.lock_manager().is_lock_owned_by_self(context.lock_info);
}

}

TeamCheckoutLockManager TeamCheckoutContext::lock_manager() const
{
    return TeamCheckoutLockManager(db_path, as_int(get(state, "stale_minutes")), user);
}

TeamCheckoutDirtyJournalService TeamCheckoutContext::journal() const
{
    const auto path = trimmed_at(state, "dirty_journal_path");
    return TeamCheckoutDirtyJournalService(
        path.empty() ? state_path.parent_path() / "dirty_journal.db" : to_path(path));
}

TeamCheckoutContext resolve_runtime_context(const database::MultiUserState& state)
{
    TeamCheckoutContext context;
    // A blank mode keeps the default LOCAL_SINGLE, and the case of the letters does not matter.
    if (const auto mode = to_upper(trimmed(state.operating_mode)); !mode.empty())
        context.mode = mode;
    if (context.mode != TEAM_CHECKOUT_MODE)
        return context;
    context.active = true;
    // Needed before look_up, whose lock manager is given this user.
    context.user = shared_db::shown_name(state.auth);
    try {
        look_up(context, state);
    } catch (const std::exception& error) {
        fail(context, CheckoutCode::context_exception,
            std::string("TEAM_CHECKOUT_MODE konnte nicht geprüft werden: ") + error.what());
    }
    // An unreachable file has set db_path but no state_path, so the local checkout is recalled.
    // Without a configured path there is nothing to search by.
    if (!context.ok && !context.db_path.empty() && context.state_path.empty())
        try {
            recall_checkout(context);
        } catch (const std::exception& error) {
            LOG.warning("The local checkout was not found: {}", error.what());
        }
    return context;
}

std::string current_actor()
{
    return platform::user_name() + "@" + platform::host_name();
}

}
