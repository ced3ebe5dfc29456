/*
 * Keeps the state of a checkout in one JSON file, together with the rules by which it changes.
 * Content read from the file and content written to it pass through normalize_checkout_state,
 * which gives the known fields their types and derives what is missing. The transitions hand a
 * small edit to change(), which reads, edits and writes under one lock. A file that exists but
 * can't be used turns into a state that asks for recovery, and that in turn blocks writing. A
 * write that fails is logged and comes back as false.
 */
#include "team_checkout/state/checkout_state.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <algorithm>
#include <cmath>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("checkout_state");

enum class Kind { text, number, flag, path, record };

// One entry of the state and the type it is brought to; without a kind it is text.
struct Field {
    const char* name;
    Kind kind = Kind::text;
};

// The fields that a normalized state is sure to have. Names not listed here are carried along
// unchanged. Code below reads some of these without asking for their type, so a number has to be
// marked as one here.
constexpr Field FIELDS[] = {
    {"state_version", Kind::number},
    {"db_id"},
    {"checkout_id"},
    {"user"},
    {"host"},
    {"pid", Kind::number},
    {"started_at"},
    {"base_revision", Kind::number},
    {"base_db_hash"},
    {"checkout_active", Kind::flag},
    {"lock_owned", Kind::flag},
    {"lock_owner"},
    {"last_heartbeat"},
    {"checkout_status"},
    {"dirty_state", Kind::flag},
    {"dirty_count", Kind::number},
    {"data_dirty_count", Kind::number},
    {"dirty_files_count", Kind::number},
    {"dirty_status"},
    {"dirty_journal_path", Kind::path},
    {"journal_write_failed", Kind::flag},
    {"recovery_required", Kind::flag},
    {"recovery_code"},
    {"last_commit_status"},
    {"last_commit_error"},
    {"last_commit_at"},
    {"last_commit_scope"},
    {"last_commit_revision_before", Kind::number},
    {"last_commit_revision_after", Kind::number},
    {"last_file_transfer_at"},
    {"last_file_transfer_error"},
    {"last_journal_error"},
    {"last_error"},
    {"last_inconsistent_at"},
    {"workspace_ready", Kind::flag},
    {"workspace_root", Kind::path},
    {"working_db_path", Kind::path},
    {"source_db_path", Kind::path},
    {"workspace_last_sync_at"},
    {"workspace_base_db_mtime"},
    {"workspace_base_db_size", Kind::number},
    {"workspace_base_fingerprint"},
    {"workspace_lock_info", Kind::record},
    {"aborted_at"},
    {"aborted_by"},
    {"aborted_reason"},
    {"takeover_at"},
    {"takeover_by"},
    {"takeover_reason"},
    {"takeover_from"},
    {"last_recovery_action"},
    {"last_recovery_action_at"},
    {"last_recovery_note"},
    {"resume_count", Kind::number},
};

// Takes integers, floats and text, and gives 0 for anything else: 12.9 becomes 12, " 7 " becomes
// 7, null becomes 0.
int64_t whole_number(const Json& value)
{
    if (value.is_number_integer())
        return value.get<int64_t>();
    // Casting a double beyond the range of int64_t is undefined. 9e15 lies far below that limit
    // and just below 2^53, up to which a double holds each whole number exactly. NaN fails the
    // comparison as well and ends as 0.
    if (value.is_number_float() && std::abs(value.get<double>()) < 9e15)
        return static_cast<int64_t>(value.get<double>());
    return value.is_string() ? parse_integer(trimmed(value.get_ref<const std::string&>())).value_or(0) : 0;
}

// Stored paths are absolute already; asking the file system about one on a network folder can take long.
std::string absolute_path(const std::string& text)
{
    const auto path = trimmed(text);
    // An empty path stays empty, so that it still reads as not set.
    return path.empty() || platform::is_absolute_path(to_path(path)) ? path : from_path(expand_path(path));
}

Json normalized(const Json& value, Kind kind)
{
    // There is no default, so a compiler can warn when a new Kind has no case.
    switch (kind) {
    case Kind::number:
        return whole_number(value);
    case Kind::flag:
        return as_flag(value);
    case Kind::path:
        return absolute_path(as_text(value));
    case Kind::record:
        return value.is_object() ? value : Json::object();
    case Kind::text:
        break;
    }
    return as_text(value);
}

// A known status wins, whatever the flags say; only an empty or unknown one is derived. An abort
// then comes before a takeover, and a takeover counts only while the checkout is active: with
// takeover_at set but both flags false, the result is "inactive".
std::string normalized_status(const Json& state)
{
    const auto status = to_lower(trimmed_at(state, "checkout_status"));
    for (const char* known : {"active", "aborted", "inactive", "taken_over"})
        if (status == known)
            return status;
    const bool active = flag_at(state, "checkout_active");
    if (!trimmed_at(state, "aborted_at").empty())
        return "aborted";
    if (!trimmed_at(state, "takeover_at").empty() && active)
        return "taken_over";
    return active || flag_at(state, "lock_owned") ? "active" : "inactive";
}

// Hashes the values that describe the database the working copy came from. Their order is part of
// the result: adding or moving a name gives a different fingerprint for the same basis.
std::string fingerprint_of_basis(const Json& state)
{
    std::vector<std::string> parts;
    for (const char* name :
        {"db_id", "source_db_path", "base_db_hash", "workspace_base_db_mtime", "workspace_base_db_size"})
        parts.push_back(is_unset(get(state, name)) ? "" : text_at(state, name));
    const auto text = join(parts, "|");
    return text == "||||" ? std::string() : sha256_hex(text);
}

// "aborted" and "taken_over" outlast a mere change of flags, so a commit after a takeover still
// leaves "taken_over". Transitions that are meant to end such a status, like activate_checkout and
// mark_resume, write checkout_status themselves.
void set_active_status(Json& state)
{
    const auto status = text_at(state, "checkout_status");
    if (status != "aborted" && status != "taken_over")
        state["checkout_status"] = flag_at(state, "checkout_active") ? "active" : "inactive";
}

// Holds the latest step only; each call overwrites the one before. The time is passed in so that
// mark_abort and mark_force_takeover can store the same moment in their own fields.
void note_recovery_action(Json& state, const char* action, const std::string& time, const std::string& note)
{
    state["last_recovery_action"] = action;
    state["last_recovery_action_at"] = time;
    state["last_recovery_note"] = note;
}

void set_texts(Json& state, std::initializer_list<const char*> names, const std::string& text)
{
    for (const char* name : names)
        state[name] = text;
}

void set_flags(Json& state, std::initializer_list<const char*> names, bool value)
{
    for (const char* name : names)
        state[name] = value;
}

// Sets both together, so that the flag can't contradict the count. dirty_status is left to the
// callers, because it can also be "unknown".
void set_open_changes(Json& state, int64_t count)
{
    state["dirty_count"] = count;
    state["dirty_state"] = count > 0;
}

// Names outside the list are dropped silently, and listed names that are absent from the given
// fields keep their stored value. Values are copied as they are and get their type only when the
// state is written.
void copy_fields(Json& state, const Json& fields, std::initializer_list<std::string_view> allowed)
{
    for (const auto& [name, value] : fields.items())
        if (std::ranges::find(allowed, name) != allowed.end())
            state[name] = value;
}

// Valid JSON that is no object, such as a list, counts as damaged too.
bool is_state(const JsonFile& file)
{
    return file.ok() && file.value.is_object();
}

}

TeamCheckoutStateService::TeamCheckoutStateService(const std::filesystem::path& state_path)
    : path_(expand_path(from_path(state_path)))
{
}

Json TeamCheckoutStateService::normalize_checkout_state(const Json& state)
{
    Json result = state.is_object() ? state : Json::object();
    // The types come first: the status and the fingerprint are derived from typed fields, and
    // resume_count is read below as an integer without a check.
    for (const auto& [name, kind] : FIELDS)
        result[name] = normalized(get(result, name), kind);
    // A stored version is replaced by the current one, not compared with it.
    result["state_version"] = STATE_VERSION;
    result["resume_count"] = std::max<int64_t>(0, result["resume_count"].get<int64_t>());
    result["checkout_status"] = normalized_status(result);
    if (text_at(result, "dirty_status").empty())
        result["dirty_status"] = "clean";
    // Only an empty fingerprint is computed; a given one is kept as it stands.
    if (text_at(result, "workspace_base_fingerprint").empty())
        result["workspace_base_fingerprint"] = fingerprint_of_basis(result);
    return result;
}

// An empty object means that there is no state file. A file that is there but can't be used gives
// a full state with recovery_required instead, so callers can tell the two apart and
// is_write_blocked stops writing.
Json TeamCheckoutStateService::read_checkout_state() const
{
    const auto file = read_json_file(path_);
    if (file.status == JsonFile::Status::missing)
        return Json::object();
    if (is_state(file))
        return normalize_checkout_state(file.value);
    // "state_damaged" means that the file was read but holds no usable object, "state_unreadable"
    // that its content could not be had at all. write_checkout_state draws the same line: it
    // replaces the first and leaves the second alone.
    const bool readable = file.status != JsonFile::Status::unreadable;
    return normalize_checkout_state({
        {"recovery_required", true},
        {"recovery_code", readable ? "state_damaged" : "state_unreadable"},
        {"last_error", file.error},
    });
}

// For callers that need the known fields to be present: a missing file gives their defaults here,
// not an empty object.
Json TeamCheckoutStateService::read_runtime_state() const
{
    auto state = read_checkout_state();
    return state.empty() ? normalize_checkout_state() : state;
}

bool TeamCheckoutStateService::write_checkout_state(const Json& state) const
{
    try {
        // change() calls this while it holds the lock for the same path, so lock_file_changes has
        // to allow nesting within a thread.
        const auto lock = lock_file_changes(path_);
        const auto present = read_json_file(path_);
        // An unreadable file may still hold a good state, so it must not be overwritten. The throw
        // ends in the catch below, and the caller gets false.
        if (present.status == JsonFile::Status::unreadable)
            throw std::runtime_error(present.error);
        // The write below would destroy what is left of a damaged file, so that is kept aside
        // first.
        if (present.status != JsonFile::Status::missing && !is_state(present))
            LOG.warning("Damaged checkout state kept as {}", from_path(keep_damaged_aside(path_)));
        write_json_file(path_, normalize_checkout_state(state));
        return true;
    } catch (const std::exception& error) {
        LOG.warning("Checkout state not written: {}", error.what());
        return false;
    }
}

// The lock spans reading and writing. If it were let go in between, two transitions could start
// from the same old state, and the later write would lose the earlier edit.
bool TeamCheckoutStateService::change(const std::function<void(Json& state)>& change) const
{
    const auto lock = lock_file_changes(path_);
    // The edit gets a normalized state. After a damaged file this is the recovery state, so
    // recovery_required stays set unless the edit itself clears it.
    auto state = read_runtime_state();
    change(state);
    return write_checkout_state(state);
}

// A file that is already gone is a success: remove then returns false but sets no error.
bool TeamCheckoutStateService::clear_checkout_state() const
{
    const auto lock = lock_file_changes(path_);
    std::error_code error;
    std::filesystem::remove(path_, error);
    return !error;
}

// The flag alone is not enough: the fingerprint of the basis and the working copy on disk must be
// there too. The file system is asked last, and if it fails, the copy counts as not ready.
bool TeamCheckoutStateService::is_workspace_ready(const Json& state)
{
    std::error_code ignored;
    const auto working_db = trimmed_at(state, "working_db_path");
    return flag_at(state, "workspace_ready") && !trimmed_at(state, "workspace_base_fingerprint").empty()
        && !working_db.empty() && std::filesystem::exists(to_path(working_db), ignored);
}

// Any one of the three signs blocks. Clearing recovery_required is therefore not enough while the
// journal has failed or the changes are "unknown".
bool TeamCheckoutStateService::is_write_blocked(const Json& state)
{
    return flag_at(state, "recovery_required") || flag_at(state, "journal_write_failed")
        || to_lower(trimmed_at(state, "dirty_status")) == "unknown";
}

Json TeamCheckoutStateService::get_recovery_diagnostics(const Json& given) const
{
    // Normalizing first lets a partial or empty state be given. The loop below looks names up in a
    // const object, where a missing one is not allowed, so a name added there has to be in FIELDS
    // as well.
    const auto state = normalize_checkout_state(given);
    Json result = Json::object();
    for (const char* name : {"checkout_status", "recovery_code", "recovery_required", "journal_write_failed",
             "dirty_status", "dirty_state", "dirty_count", "data_dirty_count", "dirty_files_count",
             "last_commit_status", "last_commit_error", "last_error", "last_journal_error",
             "last_file_transfer_error", "last_inconsistent_at", "aborted_at", "aborted_by", "aborted_reason",
             "takeover_at", "takeover_by", "takeover_reason", "takeover_from", "last_recovery_action",
             "last_recovery_action_at", "last_recovery_note", "workspace_ready", "working_db_path"})
        result[name] = state[name];
    result["state_path"] = from_path(path_);
    result["resume_count"] = state["resume_count"];
    result["write_blocked"] = is_write_blocked(state);
    return result;
}

// Transitions

bool TeamCheckoutStateService::activate_checkout(const Activation& activation) const
{
    return change([&](Json& state) {
        const std::pair<const char*, const std::string&> given[]
            = {{"checkout_id", activation.checkout_id}, {"db_id", activation.db_id},
                {"source_db_path", activation.db_path}, {"started_at", activation.started_at},
                {"lock_owner", activation.lock_owner}, {"last_heartbeat", activation.last_heartbeat}};
        // An empty value means not given and leaves the stored one in place.
        for (const auto& [name, value] : given)
            if (!value.empty())
                state[name] = value;
        // A start time already in the state is kept; the present time only fills a gap.
        if (text_at(state, "started_at").empty())
            state["started_at"] = utc_now_iso();
        state["user"] = platform::user_name();
        state["host"] = platform::host_name();
        state["pid"] = platform::process_id();
        set_flags(state, {"checkout_active", "lock_owned"}, true);
        // Written directly, since set_active_status would hold on to "aborted" or "taken_over"
        // from an earlier checkout.
        state["checkout_status"] = "active";
    });
}

// Gives up the lock and nothing else: open changes, working copy and recovery fields stay as they
// are.
bool TeamCheckoutStateService::mark_lock_released() const
{
    return change([](Json& state) {
        set_flags(state, {"checkout_active", "lock_owned"}, false);
        set_active_status(state);
    });
}

// Changes the working copy, its basis and the errors around it. The checkout status, the change
// counts and recovery_code are not among the names and are ignored when given.
bool TeamCheckoutStateService::set_workspace_state(const Json& fields) const
{
    return change([&](Json& state) {
        copy_fields(state, fields,
            {"workspace_ready", "working_db_path", "workspace_last_sync_at", "workspace_base_db_mtime",
                "workspace_base_db_size", "base_db_hash", "workspace_base_fingerprint", "base_revision",
                "last_error", "last_journal_error", "last_file_transfer_error", "last_commit_error",
                "last_inconsistent_at", "recovery_required", "journal_write_failed", "workspace_root",
                "dirty_journal_path", "source_db_path"});
    });
}

// dirty_state is not derived from dirty_count here, as set_open_changes does it; whoever gives one
// has to give the matching other.
bool TeamCheckoutStateService::set_dirty_status(const Json& fields) const
{
    return change([&](Json& state) {
        copy_fields(state, fields,
            {"dirty_state", "dirty_count", "dirty_status", "journal_write_failed", "recovery_required",
                "data_dirty_count", "dirty_files_count", "last_journal_error", "last_error",
                "last_inconsistent_at", "recovery_code", "dirty_journal_path"});
    });
}

bool TeamCheckoutStateService::mark_recovery_classification(const Classification& classification) const
{
    return change([&](Json& state) {
        state["recovery_code"] = to_lower(trimmed(classification.recovery_code));
        state["recovery_required"] = classification.recovery_required;
        // An empty error keeps the earlier one, while the code and the note are replaced even by
        // empty ones.
        if (!classification.last_error.empty())
            state["last_error"] = classification.last_error;
        note_recovery_action(state, "classify", utc_now_iso(), classification.note);
    });
}

bool TeamCheckoutStateService::mark_resume(
    const std::string& lock_owner, const std::string& note, Recovery recovery) const
{
    return change([&](Json& state) {
        set_flags(state, {"checkout_active", "lock_owned"}, true);
        state["checkout_status"] = "active";
        if (!lock_owner.empty())
            state["lock_owner"] = lock_owner;
        note_recovery_action(state, "resume", utc_now_iso(), note);
        state["resume_count"] = state["resume_count"].get<int64_t>() + 1;
        // With Recovery::keep the checkout is active again, but whatever blocked writing goes on
        // blocking it.
        if (recovery == Recovery::keep)
            return;
        state["recovery_required"] = false;
        state["recovery_code"] = "";
        // "unknown" is settled by the stored count, 3 giving "dirty" and 0 giving "clean". After a
        // failed journal write it stays "unknown", as that count may have missed changes.
        if (text_at(state, "dirty_status") == "unknown" && !flag_at(state, "journal_write_failed"))
            state["dirty_status"] = whole_number(state["dirty_count"]) > 0 ? "dirty" : "clean";
    });
}

// Ends the checkout with nothing left open: the signs that block writing are cleared, and the
// counts go to 0. recovery_code keeps "aborted" as a trace, and the stored paths and the basis are
// not touched.
bool TeamCheckoutStateService::mark_abort(
    const std::string& reason, const std::string& actor, const std::string& cleanup_note) const
{
    return change([&](Json& state) {
        const auto now = utc_now_iso();
        set_flags(state,
            {"checkout_active", "lock_owned", "workspace_ready", "recovery_required", "journal_write_failed"},
            false);
        state["checkout_status"] = "aborted";
        state["aborted_at"] = now;
        state["aborted_by"] = actor;
        state["aborted_reason"] = reason.empty() ? "Abort requested" : reason;
        // The cleanup note goes before the reason. With neither, this note stays empty, although
        // aborted_reason gets its default text.
        note_recovery_action(state, "abort", now, cleanup_note.empty() ? reason : cleanup_note);
        state["recovery_code"] = "aborted";
        state["dirty_status"] = "clean";
        set_open_changes(state, 0);
        state["data_dirty_count"] = 0;
        state["dirty_files_count"] = 0;
        set_texts(state,
            {"last_commit_status", "last_journal_error", "last_commit_error", "last_file_transfer_error",
                "last_error"},
            "");
    });
}

// Changes who holds the checkout, not what is in it: the change counts, the working copy and
// recovery_required stay, so a block on writing outlasts the takeover.
bool TeamCheckoutStateService::mark_force_takeover(
    const std::string& reason, const std::string& actor, const std::string& previous_lock_owner) const
{
    return change([&](Json& state) {
        const auto now = utc_now_iso();
        set_flags(state, {"checkout_active", "lock_owned"}, true);
        state["checkout_status"] = "taken_over";
        state["takeover_at"] = now;
        state["takeover_by"] = actor;
        state["takeover_reason"] = reason;
        state["takeover_from"] = previous_lock_owner;
        note_recovery_action(state, "force_takeover", now, reason);
        state["recovery_code"] = "";
    });
}

// Sets all three signs that is_write_blocked looks for. mark_resume lifts only recovery_required,
// so writing stays blocked afterwards until journal_write_failed and the "unknown" status are
// cleared too.
bool TeamCheckoutStateService::mark_journal_inconsistency(const std::string& error) const
{
    return change([&](Json& state) {
        set_flags(state, {"journal_write_failed", "recovery_required"}, true);
        state["recovery_code"] = "journal_write_failed";
        state["dirty_status"] = "unknown";
        set_texts(state, {"last_journal_error", "last_error"}, error);
        state["last_inconsistent_at"] = utc_now_iso();
        set_active_status(state);
    });
}

bool TeamCheckoutStateService::mark_commit_result(const Json& result) const
{
    return change([&](Json& state) {
        const bool success = flag_at(result, "success");
        const auto status = trimmed_at(result, "status");
        // Has to come before the counting below, which falls back on data_dirty_count and
        // dirty_files_count and should see the values of this result.
        copy_fields(state, result,
            {"last_commit_at", "last_error", "last_commit_error", "last_file_transfer_error",
                "last_journal_error", "last_file_transfer_at", "last_inconsistent_at", "data_dirty_count",
                "dirty_files_count", "base_revision", "last_commit_revision_before",
                "last_commit_revision_after", "workspace_base_db_size", "last_commit_scope", "base_db_hash",
                "workspace_base_db_mtime"});
        state["last_commit_status"] = status;
        // Without a total in the result the parts are added: 2 data changes and 1 file give 3. A
        // part that the result leaves out counts with its stored value.
        const auto open = is_missing(result, "dirty_count")
            ? whole_number(state["data_dirty_count"]) + whole_number(state["dirty_files_count"])
            : whole_number(get(result, "dirty_count"));
        set_open_changes(state, open);
        // While changes remain, dirty_status keeps its value.
        if (open <= 0)
            state["dirty_status"] = "clean";

        if (!success) {
            // A commit that has changed nothing may simply be tried again.
            const bool recovery
                = is_missing(result, "recovery_required") || flag_at(result, "recovery_required");
            // A failure that says nothing about recovery counts as needing it; only an explicit
            // false lifts it.
            state["recovery_required"] = recovery;
            // A failure without a status keeps the earlier code as long as recovery is needed.
            // When it is not, the code is cleared.
            if (!status.empty() || !recovery)
                state["recovery_code"] = recovery ? status : "";
        } else if (open <= 0) {
            // Reached only when nothing is left open. A success with changes remaining leaves both
            // the flag and the code as they were.
            state["recovery_required"] = false;
            // Only these statuses clear the code as well; with any other, the flag falls and the
            // code stays.
            for (const char* settled :
                {"success", "files_committed", "nothing_to_commit", "data_clean_files_pending"})
                if (status == settled)
                    state["recovery_code"] = "";
        }
        set_active_status(state);
    });
}

}
