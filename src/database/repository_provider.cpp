/*
 * Turns a snapshot of the multi-user state into a binding: the database path, the folders for
 * artifacts and attachments beside it, and the right to write. Local and shared databases are
 * settled from the state alone, whereas a team checkout first chooses between the user's working
 * copy and the team's shared database. `rebind` runs this under the provider's lock, keeps the
 * result and publishes it for the process. The JSON record is built from the published context,
 * without a provider, so it shows whatever was published last.
 */
#include "database/repository_provider.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

namespace orvedo::database {

namespace {

namespace fs = std::filesystem;

// Serves both as the origin of a failed binding and as the session scope reported for it.
constexpr const char* CONTEXT_INVALID = "context_invalid";
// Both regular outcomes of `resolve` carry this key, so a host that logs once per key records only
// the one that comes first.
constexpr const char* FIRST_REFRESH = "first_binding_refresh";

// Invalid until an origin is set: a binding built from a reason alone counts as failed, and
// `invalid()` and the exception path rely on that.
struct TeamBinding {
    fs::path db_path;
    bool using_working_db = false;
    std::string origin = CONTEXT_INVALID;
    std::string reason;

    bool valid() const { return origin != CONTEXT_INVALID; }
};

// Never null: a host without a state yields the defaults, local single mode without a shared
// database. The returned pointer keeps the snapshot alive while a newer one is published.
std::shared_ptr<const MultiUserState> state_of(const BindingHost& host)
{
    auto state = host.multi_user_state();
    return state ? state : std::make_shared<const MultiUserState>();
}

// Nothing for an empty text, where the working folder would be a surprise.
fs::path path_of(std::string_view text)
{
    const auto name = trimmed(text);
    return name.empty() ? fs::path() : expand_path(name);
}

// Local and shared databases

BindingContext general_context(const MultiUserState& state, const std::string& mode)
{
    // The startup block counts in these two modes only. It then brings in the shared path even
    // when sharing is not enabled, and `read_only` below forbids writing there.
    const bool blocked
        = state.shared_db_startup_blocked && (mode == SHARED_TEAM || mode == SHARED_SINGLE_WRITER);
    // Even a look at its path can take minutes when the share is away: the local mode does without.
    const auto shared_path = state.shared_db_enabled || blocked ? path_of(state.shared_db_path) : fs::path();
    const bool on_shared_file = !shared_path.empty();

    BindingContext context;
    context.operating_mode = mode;
    context.db_path = on_shared_file ? shared_path : get_db_path();
    // Both folders sit beside the database in use: a shared `/srv/team/a.db` gives
    // `/srv/team/artifacts` and `/srv/team/attachments`.
    const auto folder = on_shared_file ? shared_path.parent_path() : get_data_dir();
    context.artifacts_root = folder / "artifacts";
    context.attachments_root = folder / "attachments";
    context.binding_origin = on_shared_file ? "shared_db" : "local_single";
    // Sharing that is enabled with a blank path still counts as shared mode, although the local
    // database is bound: the origin is then `local_single` and the scope `shared_live`.
    context.shared_mode = on_shared_file || state.shared_db_enabled;
    context.session_scope = context.shared_mode ? "shared_live" : "local_single";
    context.read_only = blocked || (state.shared_db_enabled && state.shared_db_read_only);
    context.write_allowed = !context.read_only;
    return context;
}

// Team checkout

class TeamBindingResolver {
public:
    TeamBindingResolver(
        BindingHost& host, const MultiUserState& state, const CheckoutSummary& summary, std::string callback)
        : host_(host), state_(state), summary_(summary), callback_(std::move(callback))
    {
    }

    // The order matters: an active transition is tested first, so that the working copy is not
    // bound while the local session is being changed, even if its lock is still owned.
    TeamBinding resolve() const
    {
        if (state_.local_session_transition_active)
            return transition_binding();
        // A copy that was given back shows yesterday's documents; one with open changes is still the user's
        // work.
        const bool is_in_use = summary_.lock_owned || summary_.is_dirty();
        // Being bound to the working copy does not grant writing; `team_context` decides that from
        // the summary.
        if (!summary_.working_db_path.empty() && is_in_use && summary_.has_working_copy()) {
            log({.stage = "binding_refresh",
                .details = "working_db_local_session",
                .once_key = FIRST_REFRESH});
            return {summary_.working_db_path, true, "working_db_local_session", ""};
        }
        // On failure the binding carries the reason of the failure instead of this one and has
        // been logged already, hence the test before logging.
        auto binding = team_basis("team_basis", "local_session_unavailable");
        if (binding.valid())
            log({.stage = "binding_refresh",
                .details = "team_basis_no_local_session",
                .once_key = FIRST_REFRESH});
        return binding;
    }

private:
    TeamBinding transition_binding() const
    {
        const auto& scope = state_.local_session_transition_scope;
        const auto& reason = state_.local_session_transition_reason;
        // A given reason is taken as it is. Otherwise one is built: scope `checkin` gives
        // `local_session_transition_active:checkin`, and an empty scope ends in
        // `local_session_rebuild`.
        auto binding = team_basis("team_basis_transition",
            reason.empty()
                ? "local_session_transition_active:" + (scope.empty() ? "local_session_rebuild" : scope)
                : reason);
        if (binding.valid())
            log({.stage = "binding_refresh",
                .details = "team_basis_transition:" + scope,
                .force = true,
                .min_interval_sec = 0.2});
        return binding;
    }

    TeamBinding team_basis(const char* origin, std::string reason) const
    {
        const auto path = path_of(state_.shared_db_path);
        if (path.empty())
            return invalid("team_basis_path_missing");
        // A missing file or a folder gives false here. A status query that fails, for instance for
        // lack of access rights, throws and is turned into an invalid context by
        // `team_checkout_context`.
        if (!fs::is_regular_file(path))
            return invalid("team_basis_path_invalid:" + from_path(path));
        return {path, false, origin, std::move(reason)};
    }

    TeamBinding invalid(const std::string& reason) const
    {
        log({.stage = "binding_context_invalid", .details = reason, .force = true, .min_interval_sec = 1.0});
        return {.reason = reason};
    }

    // Takes a copy to fill in who asked for the binding, so the callers above leave `callback`
    // out.
    void log(BindingDiagnostic diagnostic) const
    {
        diagnostic.callback = callback_;
        host_.log_binding(diagnostic);
    }

    // The three references belong to the caller, which must keep the snapshot alive for as long as
    // the resolver is used.
    BindingHost& host_;
    const MultiUserState& state_;
    const CheckoutSummary& summary_;
    std::string callback_;
};

// Also accepts an invalid binding, so that a failure still yields a full context with its reason,
// and without the right to write.
BindingContext team_context(
    const MultiUserState& state, const CheckoutSummary& summary, const TeamBinding& binding)
{
    const bool in_transition = state.local_session_transition_active;
    BindingContext context;
    context.operating_mode = TEAM_CHECKOUT_MODE;
    context.db_path = binding.db_path;
    context.using_working_db = binding.using_working_db;
    context.binding_origin = binding.origin;
    context.binding_reason = binding.reason;
    context.context_valid = binding.valid();
    // The team's database is never writable in this mode: without the working copy, a summary that
    // is ready for writing changes nothing.
    context.write_allowed = binding.using_working_db && summary.is_write_ready();
    context.read_only = !context.write_allowed;
    context.shared_mode = state.shared_db_enabled && !binding.using_working_db;

    // An available session is either writable or read-only, never both; without one, all three
    // flags are false. A bound working copy that is not ready for writing gives true, false, true.
    context.local_session_available = !in_transition && binding.using_working_db;
    context.local_session_writable = context.local_session_available && context.write_allowed;
    context.local_session_read_only = context.local_session_available && !context.write_allowed;
    context.team_basis_explicit_only = context.local_session_available;
    // Invalidity outranks the transition: a transition whose team database is missing reports
    // `context_invalid`.
    context.session_scope = !binding.valid() ? CONTEXT_INVALID
        : in_transition                      ? "local_session_transition"
        : context.local_session_available    ? "local_session"
                                             : "team_basis";

    // Taken from the summary even when the team's database is bound, so this path can differ from
    // `db_path`.
    context.working_db_path = summary.working_db_path;
    context.state_path = summary.state_path;
    // The parent of an empty path is empty too, which would leave relative folders in the working
    // folder.
    if (binding.valid()) {
        context.artifacts_root = binding.db_path.parent_path() / "artifacts";
        context.attachments_root = binding.db_path.parent_path() / "attachments";
    }

    context.summary = summary;
    context.write_blocked = summary.write_blocked;
    context.workspace_ready = summary.workspace_ready;
    context.lock_owned = summary.lock_owned;
    context.db_id = summary.db_id;

    context.local_session_transition_active = in_transition;
    context.local_session_transition_scope = state.local_session_transition_scope;
    // The fallback is the text built by `transition_binding`, or the reason of the failure if the
    // binding is invalid.
    if (in_transition)
        context.local_session_transition_reason = state.local_session_transition_reason.empty()
            ? binding.reason
            : state.local_session_transition_reason;
    return context;
}

BindingContext team_checkout_context(
    BindingHost& host, std::shared_ptr<const MultiUserState> state, const std::string& callback_name)
{
    const auto callback
        = callback_name.empty() ? std::string("resolve_team_checkout_effective_binding") : callback_name;
    // An exception here becomes an invalid context, so `rebind` publishes that instead of keeping
    // the former binding.
    try {
        // The refresh publishes a new state and leaves this snapshot as it was, so it must be
        // fetched again. There is one attempt; a summary that stays unknown is used as it is.
        if (!state->team_checkout_summary.is_known) {
            host.refresh_team_checkout_summary();
            state = state_of(host);
        }
        // Refers into the snapshot, so it may be taken only after `state` has been replaced.
        const auto& summary = state->team_checkout_summary;
        return team_context(*state, summary, TeamBindingResolver(host, *state, summary, callback).resolve());
    } catch (const std::exception& error) {
        host.log_binding({.stage = "binding_exception",
            .callback = callback,
            .details = std::string("binding_resolve_exception:") + error.what(),
            .force = true,
            .min_interval_sec = 1.0,
            .error = error.what()});
        return team_context(*state, {}, {.reason = std::string("binding_resolve_exception:") + error.what()});
    }
}

// The record of the binding

Json path_value(const fs::path& path)
{
    return path.empty() ? Json() : Json(from_path(path));
}

// Holds every key in every mode, with neutral values for the checkout; `add_checkout_state`
// overwrites those for a team checkout.
Json binding_record(const BindingContext& context)
{
    return {{"active", false}, {"mode", context.operating_mode}, {"ok", true}, {"error", ""},
        {"db_path", path_value(context.db_path)}, {"db_id", context.db_id},
        {"state_path", path_value(context.state_path)},
        {"working_db_path", path_value(context.working_db_path)},
        {"workspace_ready", context.workspace_ready}, {"lock_owned", context.lock_owned},
        {"lock_info", context.summary.lock}, {"read_only", context.read_only},
        {"write_allowed", context.write_allowed}, {"write_blocked", context.write_blocked},
        {"shared_mode", context.shared_mode}, {"binding_origin", context.binding_origin},
        {"binding_reason", context.binding_reason}, {"artifacts_root", path_value(context.artifacts_root)},
        {"attachments_root", path_value(context.attachments_root)},
        {"local_session_available", context.local_session_available},
        {"local_session_writable", context.local_session_writable},
        {"local_session_read_only", context.local_session_read_only},
        {"team_basis_explicit_only", context.team_basis_explicit_only},
        {"session_scope", context.session_scope},
        {"local_session_transition_active", context.local_session_transition_active},
        {"local_session_transition_scope", context.local_session_transition_scope},
        {"local_session_transition_reason", context.local_session_transition_reason},
        {"base_fingerprint", ""}, {"dirty_status", "clean"}, {"dirty_state", false}, {"dirty_count", 0},
        {"recovery_required", false}, {"journal_write_failed", false}, {"last_inconsistent_at", ""},
        {"last_error", ""}, {"last_journal_error", ""}};
}

void add_checkout_state(Json& record, const BindingContext& context)
{
    const auto& summary = context.summary;
    record["active"] = true;
    record["ok"] = context.context_valid;
    // A valid binding to the team's database has a reason as well, such as
    // `local_session_unavailable`, so this may hold text while `ok` is true.
    record["error"] = text_or(summary.context_error, context.binding_reason);
    record["base_fingerprint"] = summary.workspace_base_fingerprint;
    record["dirty_status"] = name_of(summary.dirty_status);
    record["dirty_state"] = summary.is_dirty();
    record["dirty_count"] = summary.dirty_count;
    record["recovery_required"] = summary.recovery_required;
    record["journal_write_failed"] = summary.journal_write_failed;
    record["last_inconsistent_at"] = summary.last_inconsistent_at;
    record["last_error"] = summary.last_error;
    record["last_journal_error"] = summary.last_journal_error;
}

// Empty text means no objection. The first failed test wins: with neither lock nor workspace, only
// the lock is reported.
std::string reason_against_writing(const BindingContext& context, const Json& record)
{
    if (!context.lock_owned)
        return "TEAM_CHECKOUT_MODE ist nicht schreibbereit: der Checkout-Lock gehört nicht dem aktuellen "
               "Prozess.";
    if (context.write_blocked)
        return "TEAM_CHECKOUT_MODE ist blockiert: Dirty-/Recovery-Status ist inkonsistent und muss vor "
               "weiteren Schreibvorgängen geklärt werden.";
    if (!context.workspace_ready)
        return "TEAM_CHECKOUT_MODE ist nicht schreibbereit: workspace_ready ist nicht gesetzt oder die "
               "lokale Arbeitskopie fehlt.";
    // With an error code, a failing query counts as a missing file instead of throwing.
    std::error_code ignored;
    const auto working_copy = text_at(record, "working_db_path");
    if (working_copy.empty() || !fs::exists(to_path(working_copy), ignored))
        return "TEAM_CHECKOUT_MODE ist nicht schreibbereit: working.db wurde nicht gefunden.";
    return {};
}

}

RepositoryProvider::RepositoryProvider(BindingHost& host) : host_(host)
{
    // Calls the host already, which must therefore be ready to answer before the provider is
    // built.
    rebind();
}

// Neither locks nor stores anything, but in a team checkout it can make the host refresh its
// summary and log.
BindingContext RepositoryProvider::compute_context(const std::string& callback_name) const
{
    const auto state = state_of(host_);
    const auto mode = to_upper(trimmed(state->operating_mode));
    if (mode == TEAM_CHECKOUT_MODE)
        return team_checkout_context(host_, state, callback_name);
    return general_context(*state, mode.empty() ? LOCAL_SINGLE : mode);
}

BindingContext RepositoryProvider::rebind(const std::string& callback_name)
{
    // Held until after publishing, so that concurrent rebinds publish in the order in which they
    // store. The mutex is recursive, so a host may call back on the same thread.
    const std::lock_guard lock(mutex_);
    context_ = compute_context(callback_name);
    publish_active_context(context_);
    return context_;
}

BindingContext RepositoryProvider::get_context() const
{
    const std::lock_guard lock(mutex_);
    return context_;
}

Json get_active_runtime_context(Readiness required)
{
    const auto context = get_active_context();
    Json record = binding_record(context);
    // Outside a team checkout `required` has no effect: `ok` stays true for a read-only database,
    // and `write_allowed` tells the difference.
    if (context.operating_mode != TEAM_CHECKOUT_MODE)
        return record;
    add_checkout_state(record, context);
    // Must follow `add_checkout_state`, which would otherwise overwrite the refusal in `ok` and
    // `error`.
    const auto reason
        = required == Readiness::writable ? reason_against_writing(context, record) : std::string();
    if (!reason.empty()) {
        record["ok"] = false;
        record["error"] = reason;
    }
    return record;
}

}
