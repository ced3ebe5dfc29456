#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace orvedo::shared_db {

inline constexpr int DEFAULT_SESSION_TTL_MINUTES = 480;

struct LoginSession {
    std::string session_id;
    std::string token; // the database keeps only its digest
};

enum class SessionState {
    valid,
    expired,
    ended, // logged out, replaced by a later login, or never there
    user_inactive,
};

struct SessionCheck {
    SessionState state = SessionState::ended;
    // Set while the session is valid. The role is the one of this moment, not of the login.
    long long user_id = 0;
    std::string role;

    bool ok() const { return state == SessionState::valid; }
};

// From where a user logs in. A new login from the same place ends the earlier one.
struct Workplace {
    std::string host;
    std::string os_user;
    std::string app_instance_id;
};

std::string hash_session_token(std::string_view token_plain);

// The logins to a shared database. Database errors reach the caller unless stated otherwise.
class SessionService {
public:
    explicit SessionService(const std::filesystem::path& db_path);

    // 0 minutes mean the default.
    LoginSession create_session(
        long long user_id, const Workplace& workplace, int ttl_minutes = DEFAULT_SESSION_TTL_MINUTES);
    // Ask regularly and before write rights are given: expiry, logout elsewhere and a deactivated user end
    // the work of this one.
    SessionCheck validate_session(std::string_view session_id, std::string_view token_plain) const;
    // Notes that the user is still there. Skipped when the database is busy; never throws.
    void touch_session(std::string_view session_id);
    void logout_session(std::string_view session_id);
    void cleanup_expired_sessions();

    // Called by nothing yet.
    int count_active_sessions() const;

private:
    std::filesystem::path db_path_;
};

}
