#pragma once

#include "ui/contracts/mode/operating_mode.h"

namespace orvedo::ui {

// The mode that the settings ask for beside the one in force, with what the user may do and why not more. The
// status chips and the log show it.
struct RuntimeModeContext {
    std::string requested_user_mode = "single_user"; // or "multi_user"
    std::string requested_multi_user_variant;
    std::string resolved_runtime_mode = LOCAL_SINGLE;
    std::string mode_context_state = "ready"; // or "pending", "blocked", "error", "prepared"
    std::string access_state = "read_write";
    std::string status_label = "Lokal";
    std::string state_reason;
    std::string blocking_reason;
    std::string last_event;
    std::string last_event_status;
    std::string last_transition_reason;
    std::string last_transition_at;
    std::string last_transition_code;
    std::string db_instance_id;
    std::string lock_owner;
    bool workspace_ready = false;
    bool local_session_available = false;
    bool local_session_writable = false;
    bool local_session_read_only = false;
    bool recovery_required = false;
    bool stale_state = false;
    bool read_only_state = false;
    std::string checkout_phase;
    std::string operation_state;
};

// Something that happened to the mode; every text may be empty.
struct ModeEvent {
    std::string name;
    std::string status;
    std::string reason;
    std::string code;
};

struct RequestedMode {
    std::string user_mode;
    std::string variant;
};
RequestedMode requested_mode(const SharedDbSettings& settings);

// The context of that state. An event that is not given is carried over from the previous context.
RuntimeModeContext build_mode_context(
    const RuntimeMode& state, const ModeEvent& event = {}, const RuntimeModeContext& previous = {});
// False when nothing changed that a reader of the log wants to know.
bool is_worth_logging(const RuntimeModeContext& now, const RuntimeModeContext& before);
std::string describe(const RuntimeModeContext& context);

}
