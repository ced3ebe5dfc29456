/*
 * Derives the runtime state from the settings and answers what that state means. load_runtime_mode
 * takes over path and stale time, lets bind choose a branch by switch, mode, path and probe, and
 * copies the outcome into the login record. Mode, enabled flag, read-only flag and start block
 * belong together, so each branch sets the ones it depends on, and the functions at the end read
 * them in combination. Callers that look at operating_mode alone miss the cases in which a shared
 * mode is not active.
 */
#include "ui/contracts/mode/operating_mode.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("operating_mode");

constexpr const char* LOCAL_DB = "Lokale DB";
constexpr const char* CHECKOUT_BLOCKED = "Team Checkout blockiert";

// Leaves shared_db_path as it is, so a path in the state does not prove that a shared database is
// in use.
void bind_local(RuntimeMode& state)
{
    state.operating_mode = LOCAL_SINGLE;
    state.shared_db_enabled = false;
    state.shared_db_read_only = false;
    state.shared_db_status_text = LOCAL_DB;
}

void bind_team_service(RuntimeMode& state)
{
    state.operating_mode = TEAM_SERVICE_MODE;
    state.shared_db_enabled = false;
    state.shared_db_read_only = false;
    state.shared_db_status_text = "Team-Service vorbereitet";
}

// Read-only in both cases; `usable` decides whether the database counts as enabled. It is false
// without a path and after an error.
void bind_team_checkout(RuntimeMode& state, bool usable)
{
    state.operating_mode = TEAM_CHECKOUT_MODE;
    state.shared_db_enabled = usable;
    state.shared_db_read_only = true;
    state.shared_db_status_text = usable ? "Team Checkout" : CHECKOUT_BLOCKED;
}

// A workstation on a shared database starts as a reader; the right to write is taken later.
void bind_reader(RuntimeMode& state, const std::string& mode, const SharedDbAccess& access)
{
    // Any other mode that comes this far, LOCAL_SINGLE with a path for instance, runs as
    // SHARED_SINGLE_WRITER.
    state.operating_mode = is_shared_live(mode) ? mode : SHARED_SINGLE_WRITER;
    state.shared_db_enabled = true;
    state.shared_db_read_only = true;
    state.shared_db_lock_info = access.read_lock_info(state.shared_db_path);
    state.shared_db_status_text = format_reader_text(state.shared_db_lock_info);
}

void bind(RuntimeMode& state, const std::string& mode, const SharedDbAccess& access)
{
    const bool has_path = !state.shared_db_path.empty();
    // The switch goes before the mode: while it is off, even team service and team checkout end on
    // the local database.
    if (!state.settings.enabled)
        return bind_local(state);
    if (mode == TEAM_SERVICE_MODE)
        return bind_team_service(state);
    if (mode == TEAM_CHECKOUT_MODE)
        return bind_team_checkout(state, has_path);
    if (!has_path)
        return bind_local(state);
    // Calling an empty std::function would throw. The test stands after the team modes because
    // they need neither function.
    if (!access.probe || !access.read_lock_info)
        return set_startup_block(state,
            "Shared-Live konnte nicht aktiviert werden, weil Runtime-Komponenten nicht verfügbar sind.",
            mode);
    if (is_shared_live(mode))
        if (const auto probe = access.probe(state.shared_db_path); !probe.ok)
            return set_startup_block(
                state, "Shared-DB Verbindungsprüfung fehlgeschlagen. " + probe.message, mode);
    bind_reader(state, mode, access);
}

void bind_after_error(RuntimeMode& state, const std::string& mode, const std::string& error)
{
    LOG.warning("Shared-DB Init fehlgeschlagen: {}", error);
    if (mode == TEAM_CHECKOUT_MODE)
        bind_team_checkout(state, false);
    else
        set_startup_block(state, "Shared-Live Initialisierung fehlgeschlagen: " + error, mode);
}

}

bool is_shared_live(std::string_view mode)
{
    return mode == SHARED_TEAM || mode == SHARED_SINGLE_WRITER;
}

std::string mode_variant(std::string_view mode)
{
    if (is_shared_live(mode))
        return "shared_live";
    if (mode == TEAM_CHECKOUT_MODE)
        return "team_checkout";
    return mode == TEAM_SERVICE_MODE ? "team_service" : "";
}

// Local and unknown modes have no variant and share the key of "shared_live".
std::string last_path_setting(std::string_view mode)
{
    return "shared_db.last_path_by_mode." + text_or(mode_variant(mode), "shared_live");
}

RuntimeMode load_runtime_mode(const SharedDbSettings& settings, const SharedDbAccess& access)
{
    RuntimeMode state;
    state.settings = settings;
    state.shared_db_path = trimmed(settings.db_path);
    // Zero and negative values become one minute.
    state.shared_db_stale_minutes = std::max(1, settings.stale_minutes);
    const auto mode = to_upper(trimmed(settings.mode));
    try {
        bind(state, mode, access);
    } catch (const std::exception& e) {
        // bind_reader enables the database before it reads the lock, which may throw. Both ways
        // out of an error therefore set the enabled flag back to false.
        bind_after_error(state, mode, e.what());
    }
    // After the try block, so that the login record also matches a state that was bound after an
    // error.
    state.auth.mode = state.operating_mode;
    state.auth.user_management_enabled = state.shared_db_enabled;
    state.auth.shared_db_path = state.shared_db_path;
    return state;
}

void set_startup_block(RuntimeMode& state, std::string_view reason, std::string_view mode)
{
    const auto text = trimmed(reason);
    state.operating_mode = is_shared_live(mode) ? std::string(mode) : SHARED_SINGLE_WRITER;
    state.shared_db_enabled = false;
    state.shared_db_read_only = true;
    state.shared_db_startup_blocked = true;
    // A reason of nothing but blanks gives way to the standard text, so that the user is told
    // something.
    state.shared_db_startup_blocked_reason = text.empty() ? SHARED_DB_UNREACHABLE : text;
    state.shared_db_status_text = "Shared-Live nicht erreichbar";
    state.shared_db_lock_info = Json::object();
    LOG.warning("Shared-Live Start fail-closed: {}", state.shared_db_startup_blocked_reason);
}

std::string current_operating_mode(const RuntimeMode& state)
{
    // A blocked start is also not enabled, but keeps its shared mode; otherwise it would pass for
    // normal local operation. Team modes are returned unchanged, enabled or not.
    if (is_shared_live(state.operating_mode) && !state.shared_db_enabled && !state.shared_db_startup_blocked)
        return LOCAL_SINGLE;
    return state.operating_mode;
}

bool is_startup_blocked(const RuntimeMode& state)
{
    return state.shared_db_startup_blocked && is_shared_live(state.operating_mode);
}

bool is_shared_db_read_only(const RuntimeMode& state)
{
    // The start block must be asked separately, since it switches shared_db_enabled off. Team
    // service is not enabled either and gives false, a usable team checkout true.
    return is_startup_blocked(state) || (state.shared_db_enabled && state.shared_db_read_only);
}

std::string format_reader_text(const Json& lock_info, bool stale)
{
    // Without an actor nobody holds the lock, and `stale` has no effect.
    if (!get(lock_info, "actor").is_object())
        return "Nur Lesen - niemand schreibt gerade";
    const auto owner = format_lock_owner(lock_info);
    return stale ? "Nur Lesen - verwaistes Lock erkannt (" + owner + ")"
                 : "Nur Lesen - gesperrt durch " + owner;
}

}
