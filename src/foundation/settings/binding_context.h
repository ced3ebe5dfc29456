#pragma once

#include "foundation/settings/checkout_summary.h"

#include <filesystem>

namespace orvedo {

// The operating modes, as settings and records spell them.
inline constexpr const char* LOCAL_SINGLE = "LOCAL_SINGLE";
inline constexpr const char* SHARED_SINGLE_WRITER = "SHARED_SINGLE_WRITER";
inline constexpr const char* SHARED_TEAM = "SHARED_TEAM";
inline constexpr const char* TEAM_CHECKOUT_MODE = "TEAM_CHECKOUT_MODE";
inline constexpr const char* TEAM_SERVICE_MODE = "TEAM_SERVICE_MODE";

// Which database and which folders the program works on, and whether it may write there.
struct BindingContext {
    std::string operating_mode = LOCAL_SINGLE;
    std::filesystem::path db_path; // empty when the team-checkout context is invalid
    std::filesystem::path artifacts_root;
    std::filesystem::path attachments_root;
    bool read_only = false;
    bool shared_mode = false;
    std::string binding_origin = "runtime_db";
    std::string binding_reason;
    std::string db_id;
    std::filesystem::path state_path;
    bool workspace_ready = false;
    bool lock_owned = false;
    bool write_allowed = false;
    std::filesystem::path working_db_path;
    bool using_working_db = false;
    bool context_valid = true;
    CheckoutSummary summary;
    bool write_blocked = false;
    bool local_session_available = false;
    bool local_session_writable = false;
    bool local_session_read_only = false;
    bool team_basis_explicit_only = false;
    std::string session_scope;
    bool local_session_transition_active = false;
    std::string local_session_transition_scope;
    std::string local_session_transition_reason;
};

// The binding in force for the whole process. Readers get a copy; only the repository provider publishes.
BindingContext get_active_context();
void publish_active_context(BindingContext context);

}
