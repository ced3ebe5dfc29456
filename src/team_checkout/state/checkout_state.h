#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <functional>
#include <string>

namespace orvedo::team_checkout {

inline constexpr int STATE_VERSION = 2;

// What a workstation remembers of its checkout of one team database, across restarts: one JSON record, of
// which readers always get every key. Each change reads, changes and writes the whole record under one lock
// of the process. Nothing here throws.
//
// A state that cannot be read is never overwritten; a damaged one is kept aside, and its successor says that
// a recovery is needed.
class TeamCheckoutStateService {
public:
    explicit TeamCheckoutStateService(const std::filesystem::path& state_path);

    const std::filesystem::path& path() const { return path_; }

    static Json normalize_checkout_state(const Json& state = Json::object());

    // Empty when there is no state.
    Json read_checkout_state() const;
    // The defaults when there is no state.
    Json read_runtime_state() const;
    bool write_checkout_state(const Json& state) const;
    bool change(const std::function<void(Json& state)>& change) const;

    static bool is_workspace_ready(const Json& state);
    // Open changes are not known for sure, or a recovery is due: saving would make it worse.
    static bool is_write_blocked(const Json& state);

    struct Activation {
        std::string checkout_id;
        std::string db_id;
        std::string db_path;
        std::string lock_owner;
        std::string started_at;
        std::string last_heartbeat;
    };
    bool activate_checkout(const Activation& activation) const;
    bool mark_lock_released() const;
    // These two take over the fields that belong to them and ignore others.
    bool set_workspace_state(const Json& fields) const;
    bool set_dirty_status(const Json& fields) const;

    enum class Recovery { keep, clear };
    bool mark_resume(const std::string& lock_owner, const std::string& note, Recovery recovery) const;
    bool mark_abort(
        const std::string& reason, const std::string& actor, const std::string& cleanup_note = {}) const;
    bool mark_force_takeover(
        const std::string& reason, const std::string& actor, const std::string& previous_lock_owner) const;
    // A change is stored in the working copy but missing in the dirty journal.
    bool mark_journal_inconsistency(const std::string& error) const;
    // `success`, `status` and what is known of the commit, named like the state's own fields.
    bool mark_commit_result(const Json& result) const;

    // Called by nothing yet.
    bool clear_checkout_state() const;
    Json get_recovery_diagnostics(const Json& state) const;
    struct Classification {
        std::string recovery_code;
        std::string note;
        bool recovery_required = true;
        std::string last_error;
    };
    bool mark_recovery_classification(const Classification& classification) const;

private:
    std::filesystem::path path_;
};

}
