/*
 * Turns the runtime state into a flat record of texts and flags that sets the mode asked for
 * beside the one in force. build_mode_context works out both modes, lets the describe function for
 * the mode in force fill the record, and adds the last event at the end. If the settings ask for
 * several users but the program runs locally, the record tells of an error; plain local operation
 * keeps the defaults of the record. The previous context is read for gaps in the event alone, so
 * the rest is derived afresh each time.
 */
#include "ui/contracts/mode/mode_context.h"

#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

// Shared by two cases: the start was blocked, or the share stopped answering later.
constexpr const char* UNREACHABLE_LABEL = "Shared-Live (nicht erreichbar)";

struct PhaseState {
    const char* mode_context_state;
    const char* access_state;
};

// Looks at the phase alone; describe_team_checkout refines the access afterwards. A value without
// a label of its own leaves the switch and is answered like released_or_inactive.
PhaseState state_in(CheckoutPhase phase)
{
    switch (phase) {
    case CheckoutPhase::context_pending:
        return {"pending", "pending"};
    case CheckoutPhase::context_error:
        return {"blocked", "context_invalid"};
    case CheckoutPhase::ready_for_checkout:
        return {"ready", "checkout_available"};
    case CheckoutPhase::locked_by_other:
        return {"blocked", "read_only"};
    case CheckoutPhase::checkout_active_clean:
        return {"ready", "checkout_active"};
    case CheckoutPhase::checkout_active_dirty:
        return {"ready", "checkout_active_dirty"};
    case CheckoutPhase::recovery_required:
    case CheckoutPhase::commit_partial_pending:
        return {"blocked", "recovery_required"};
    case CheckoutPhase::stale_lock_detected:
        return {"blocked", "stale_lock"};
    case CheckoutPhase::released_or_inactive:
        break;
    }
    return {"ready", "checkout_inactive"};
}

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> values)
{
    return std::ranges::find(values, text) != values.end();
}

// The order counts: whether a session is available decides whether it is writable, both decide
// whether it is read-only, and that enters read_only_state and the access at the end.
void describe_team_checkout(RuntimeModeContext& context, const RuntimeMode& state)
{
    using enum CheckoutPhase;
    const auto& summary = state.team_checkout_summary;
    const auto& capabilities = state.team_checkout_capabilities;
    const auto phase = summary.checkout_phase;
    context.checkout_phase = name_of(phase);
    context.operation_state = name_of(summary.operation_state);
    context.status_label = "Team Checkout";
    context.state_reason = text_or(summary.state_reason, summary.error_hint);
    context.blocking_reason = summary.blocking_reason;
    context.db_instance_id = summary.db_id;
    context.lock_owner = summary.lock_owner;
    context.workspace_ready = summary.workspace_ready;
    // A working copy counts as a session even when the summary's own flag is off.
    context.local_session_available = summary.local_session_available || summary.has_working_copy();
    // Being ready to write counts only together with an available session, while the summary's own
    // flag is enough by itself.
    context.local_session_writable
        = summary.local_session_writable || (context.local_session_available && summary.is_write_ready());
    context.local_session_read_only = context.local_session_available && !context.local_session_writable;
    context.recovery_required
        = summary.recovery_required || phase == recovery_required || phase == commit_partial_pending;
    context.stale_state = phase == stale_lock_detected;
    // Either capability lifts the second condition: with can_release_checkout but without
    // can_commit the state is not read-only, unless the local session is.
    context.read_only_state
        = context.local_session_read_only || (!capabilities.can_commit && !capabilities.can_release_checkout);

    const auto known = state_in(phase);
    context.mode_context_state = known.mode_context_state;
    context.access_state = known.access_state;
    // A local session replaces just these three answers, so that "recovery_required" or
    // "stale_lock" stays visible. With locked_by_other and a writable session, "read_only" becomes
    // "local_session_write", while mode_context_state stays "blocked".
    if (context.local_session_available
        && is_one_of(context.access_state, {"read_only", "checkout_inactive", "checkout_available"}))
        context.access_state
            = context.local_session_read_only ? "local_session_read_only" : "local_session_write";
    const auto code = summary.context_error_code;
    // Both codes concern the path itself, which tells the user more than the "context_invalid"
    // that state_in gives for this phase.
    if (phase == context_error
        && (code == CheckoutCode::path_missing || code == CheckoutCode::path_unreachable))
        context.access_state = "path_unreachable";
}

void describe_team_service(RuntimeModeContext& context)
{
    context.mode_context_state = "prepared";
    context.access_state = "service_prepared";
    context.status_label = "Team Service";
    context.state_reason = "Team-Service-Modus ist gespeichert und vorbereitet.";
    context.read_only_state = true;
}

// The first obstacle found is the one that is shown: blocked start, missing login, silent share,
// foreign or missing writer lock. Whoever is not logged in therefore sees "auth_required" even
// while the share does not answer.
void describe_shared_live(RuntimeModeContext& context, const RuntimeMode& state)
{
    // Gives both reasons the same text; the empty one of the last branch means that nothing stands
    // in the way.
    const auto set = [&](const char* mode_state, const char* access, const std::string& reason) {
        context.mode_context_state = mode_state;
        context.access_state = access;
        context.state_reason = context.blocking_reason = reason;
    };
    context.status_label = "Shared-Live";
    if (is_startup_blocked(state)) {
        context.status_label = UNREACHABLE_LABEL;
        set("error", "path_unreachable",
            state.shared_db_startup_blocked_reason.empty()
                ? "Shared-Live konnte beim Start nicht verbunden werden."
                : state.shared_db_startup_blocked_reason);
    } else if (!state.auth.logged_in()) {
        set("pending", "auth_required", "Anmeldung für Shared-Live erforderlich.");
    } else if (!state.shared_db_answers) {
        context.status_label = UNREACHABLE_LABEL;
        set("error", "path_unreachable", SHARED_DB_UNREACHABLE);
    } else if (state.shared_db_read_only) {
        set("blocked", "read_only", format_reader_text(state.shared_db_lock_info));
    } else {
        set("ready", "read_write", "");
    }
    // A missing login counts as read-only even when the state's own flag is off.
    context.read_only_state = state.shared_db_read_only
        || is_one_of(context.access_state, {"blocked", "read_only", "auth_required"});
}

// Reached when the mode in force is local although the settings ask for more. Shared live that is
// switched on without a path is such a case: bind falls back to the local database, while
// requested_mode still answers "multi_user".
void describe_missing_multi_user(RuntimeModeContext& context)
{
    const auto& variant = context.requested_multi_user_variant;
    context.mode_context_state = "error";
    context.access_state = "blocked";
    context.status_label = variant == "team_checkout" ? "Team Checkout"
        : variant == "team_service"                   ? "Team Service"
                                                      : "Shared-Live";
    context.state_reason = context.blocking_reason
        = "Angeforderter Multi-User-Modus ist aktuell nicht aktiv.";
    context.read_only_state = true;
}

void set_event(RuntimeModeContext& context, const RuntimeMode& state, const ModeEvent& event,
    const RuntimeModeContext& previous)
{
    // Outside team checkout an empty summary is read, so that leftovers of a checkout do not pass
    // for events of another mode. It is static because the reference below must stay valid.
    static const CheckoutSummary NOTHING;
    const auto& summary
        = context.resolved_runtime_mode == TEAM_CHECKOUT_MODE ? state.team_checkout_summary : NOTHING;
    // Each text is chosen on its own: what the caller gives, then what the summary holds, then
    // what was known before. An event with a name but no reason can therefore show a reason from
    // the summary or the previous context.
    const auto choose = [](const std::string& given, const std::string& read, const std::string& former) {
        return text_or(given, text_or(read, former));
    };
    context.last_event = to_upper(choose(event.name, summary.last_event, previous.last_event));
    context.last_event_status
        = to_lower(choose(event.status, summary.last_event_status, previous.last_event_status));
    context.last_transition_reason
        = choose(event.reason, summary.last_transition_reason, previous.last_transition_reason);
    context.last_transition_code
        = to_lower(choose(event.code, summary.last_transition_code, previous.last_transition_code));
    // A named event is stamped now. One that is carried over keeps its former time, so that
    // building the context again does not make it look new; without any event the time stays
    // empty.
    if (!event.name.empty())
        context.last_transition_at = utc_now_iso();
    else if (!context.last_event.empty())
        context.last_transition_at = text_or(summary.last_transition_at, previous.last_transition_at);
}

}

RequestedMode requested_mode(const SharedDbSettings& settings)
{
    const auto mode = normalize_shared_db_mode(settings.mode, LOCAL_SINGLE);
    // Comes before the look at `enabled`: team service counts as asked for even while the shared
    // database is switched off.
    if (mode == TEAM_SERVICE_MODE)
        return {"multi_user", "team_service"};
    // A path is enough once the switch is on: LOCAL_SINGLE with a path gives "multi_user" and
    // "shared_live", without one "single_user". Blanks do not count as a path.
    const bool asked = settings.enabled && (mode != LOCAL_SINGLE || !trimmed(settings.db_path).empty());
    if (!asked)
        return {"single_user", ""};
    return {"multi_user", mode == LOCAL_SINGLE ? "shared_live" : mode_variant(mode)};
}

RuntimeModeContext build_mode_context(
    const RuntimeMode& state, const ModeEvent& event, const RuntimeModeContext& previous)
{
    RuntimeModeContext context;
    const auto requested = requested_mode(state.settings);
    context.requested_user_mode = requested.user_mode;
    context.requested_multi_user_variant = requested.variant;
    // Not the raw operating_mode: a shared mode that is neither enabled nor blocked counts as
    // local here and so reaches describe_missing_multi_user.
    context.resolved_runtime_mode = current_operating_mode(state);

    if (context.resolved_runtime_mode == TEAM_CHECKOUT_MODE)
        describe_team_checkout(context, state);
    else if (context.resolved_runtime_mode == TEAM_SERVICE_MODE)
        describe_team_service(context);
    else if (is_shared_live(context.resolved_runtime_mode))
        describe_shared_live(context, state);
    else if (requested.user_mode == "multi_user")
        describe_missing_multi_user(context);

    // Must follow resolved_runtime_mode, which decides whether the checkout summary is read.
    set_event(context, state, event, previous);
    return context;
}

bool is_worth_logging(const RuntimeModeContext& now, const RuntimeModeContext& before)
{
    // Compares by reference, without copying the texts. Reasons, events and flags are left out, so
    // a new reason alone, such as another lock owner, is not logged. A field that shall cause a
    // log entry must be added here.
    const auto signature = [](const RuntimeModeContext& each) {
        return std::tie(each.requested_user_mode, each.requested_multi_user_variant,
            each.resolved_runtime_mode, each.mode_context_state, each.access_state, each.status_label);
    };
    return signature(now) != signature(before);
}

std::string describe(const RuntimeModeContext& context)
{
    // Placeholders and arguments are matched by position; a new field needs its place in both.
    return fmt::format(
        "RuntimeModeContext: event={} event_status={} requested={}/{} resolved={} state={} access={} "
        "status={} reason={} blocking={}",
        context.last_event, context.last_event_status, context.requested_user_mode,
        context.requested_multi_user_variant, context.resolved_runtime_mode, context.mode_context_state,
        context.access_state, context.status_label, context.state_reason, context.blocking_reason);
}

}
