#pragma once

#include "foundation/settings/binding_context.h"

#include <memory>

namespace orvedo::database {

// The logged-in user of a shared database. Without a login, user and role are empty.
struct AuthContext {
    std::string mode = LOCAL_SINGLE;
    bool user_management_enabled = false;
    std::filesystem::path shared_db_path;
    std::string user_id;
    std::string user_name;
    std::string display_name;
    std::string role; // "admin", "editor" or "viewer"
    std::string session_id;
    std::string session_token;
    bool must_change_password = false;

    bool logged_in() const { return !user_id.empty(); }
};

// Everything that code below the window must know of the multi-user operation. One immutable copy is
// published after each change, so that any thread can read it without asking the window.
struct MultiUserState {
    std::string operating_mode = LOCAL_SINGLE;
    bool shared_db_enabled = false;
    std::string shared_db_path;
    bool shared_db_read_only = false;
    bool shared_db_startup_blocked = false;
    AuthContext auth;
    std::string app_instance_id;

    CheckoutSummary team_checkout_summary;
    CheckoutCapabilities team_checkout_capabilities;
    bool local_session_transition_active = false;
    std::string local_session_transition_scope;
    std::string local_session_transition_reason;
};

class MultiUserStateSource {
public:
    virtual ~MultiUserStateSource() = default;
    virtual std::shared_ptr<const MultiUserState> multi_user_state() const = 0;
};

}
