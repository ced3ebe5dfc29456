#pragma once

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo::shared_db {

struct User {
    long long id = 0;
    std::string username;
    std::string display_name;
    std::string role; // "admin", "editor" or "viewer"
    bool is_active = true;
    bool must_change_password = false;
    std::string created_utc;
    std::string updated_utc;
};

// A refused change. The texts are German and meant for the user.
class UserError : public std::invalid_argument {
public:
    using std::invalid_argument::invalid_argument;
};

// Trimmed and lower-case, as names are stored and looked up.
std::string normalize_username(std::string_view username);

// The accounts of a shared database. Each change is a short transaction under the database's meta lock.
// Database errors and MetaLockTimeoutError reach the caller.
class UserService {
public:
    explicit UserService(const std::filesystem::path& db_path);

    int count_users() const;
    std::vector<User> list_users() const; // by user name
    std::optional<User> get_user(long long user_id) const;

    // Answers the new id. Throws UserError for a missing name or password and for an unknown role.
    long long create_user(std::string_view username, std::string_view display_name, std::string_view role,
        std::string_view password_plain);
    // Nothing when there is a user by now: two workstations may set up the same database.
    std::optional<long long> create_first_admin(
        std::string_view username, std::string_view display_name, std::string_view password_plain);

    // Whoever knew the old password is out: it ends the user's logins, except the one that changes it.
    void set_password(long long user_id, std::string_view password_plain, bool must_change = false,
        std::string_view kept_session_id = {});
    // These two throw UserError rather than leave the database without an active administrator.
    void set_role(long long user_id, std::string_view role);
    // A deactivated user's logins end for good: they don't come back with him.
    void set_active(long long user_id, bool is_active);

    // The user's id; nothing for an unknown or inactive user and for a wrong password.
    std::optional<long long> authenticate(std::string_view username, std::string_view password_plain);

    // Called by nothing yet.
    std::optional<User> get_user_by_username(std::string_view username) const;

private:
    std::filesystem::path db_path_;
};

}
