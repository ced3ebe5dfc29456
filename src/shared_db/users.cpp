/*
 * Keeps the accounts in the users table and checks passwords against them. A read opens a
 * connection of its own for one query. A change runs as a function inside change_under_meta_lock,
 * so that a check and the write that depends on it see the same state. Input is normalised and
 * passwords are hashed before that lock is asked for. A new password and a deactivation also end
 * the user's rows in user_sessions, within the same change.
 */
#include "shared_db/users.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "shared_db/locked_change.h"
#include "shared_db/roles.h"
#include "shared_db/secrets.h"

namespace orvedo::shared_db {

namespace {

const Logger LOG("user_service");

constexpr const char* SELECT_USERS = "SELECT id, username, display_name, role, is_active,"
                                     " must_change_password, created_utc, updated_utc FROM users ";

// The condition is appended to the statement as it stands. Callers therefore pass fixed text and
// hand over what comes from outside through the values. An ORDER BY alone works as well as a
// WHERE, because nothing follows it.
std::vector<User> read_users(
    const std::filesystem::path& db_path, const std::string& condition, const database::Values& values = {})
{
    auto db = database::open_connection(db_path, database::Access::read, DATABASE_WAIT);
    std::vector<User> users;
    for (const auto& row : database::query(db, SELECT_USERS + condition, values))
        users.push_back({
            .id = row["id"].get<long long>(),
            .username = text_at(row, "username"),
            .display_name = text_at(row, "display_name"),
            .role = text_at(row, "role"),
            .is_active = flag_at(row, "is_active"),
            .must_change_password = flag_at(row, "must_change_password"),
            .created_utc = text_at(row, "created_utc"),
            .updated_utc = text_at(row, "updated_utc"),
        });
    return users;
}

// What stands in the new row. Hashing takes a while: it is done before any lock is taken.
struct NewUser {
    // In the order of the placeholders in insert: name, display name, role, hash, and one moment
    // twice, for created and updated. The name must stay first, as insert takes it from there to
    // look for a duplicate.
    database::Values values;

    // The cheap checks come before the hash, so a refused entry costs no hashing. Name and role
    // are compared in the form in which they are stored: " Editor " becomes "editor".
    NewUser(std::string_view username, std::string_view display_name, std::string_view role,
        std::string_view password_plain)
    {
        const auto name = normalize_username(username);
        const auto role_name = to_lower(trimmed(role));
        if (name.empty())
            throw UserError("Username fehlt.");
        if (!is_valid_role(role_name))
            throw UserError("Ungültige Rolle.");
        // The password is not trimmed: blanks are part of it, and one made of blanks alone passes.
        if (password_plain.empty())
            throw UserError("Passwort fehlt.");
        const auto now = utc_now_iso();
        values = {name, trimmed(display_name), role_name, hash_password_pbkdf2(password_plain), now, now};
    }

    // Must run under the meta lock. Otherwise another workstation could take the name between the
    // lookup and the insert. The lookup gives the user a text he understands instead of a database
    // error.
    long long insert(SQLite::Database& db) const
    {
        if (!database::query_value(db, "SELECT 1 FROM users WHERE username = ?", {values.front()}).is_null())
            throw UserError("Diesen Benutzernamen gibt es schon.");
        database::execute(db,
            "INSERT INTO users (username, display_name, role, password_hash, is_active,"
            " must_change_password, created_utc, updated_utc) VALUES (?, ?, ?, ?, 1, 0, ?, ?)",
            values);
        return db.getLastInsertRowid();
    }
};

// The rows stay and only lose their active mark. It works on the caller's connection, so that the
// logins end together with the change that calls for it or not at all.
void end_sessions(SQLite::Database& db, long long user_id, std::string_view kept_session_id = {})
{
    database::execute(db,
        "UPDATE user_sessions SET is_active = 0 WHERE user_id = ? AND is_active = 1 AND session_id <> ?",
        {user_id, trimmed(kept_session_id)});
}

// Must be asked before the change and in the same transaction. With the active administrators 1
// and 2, user 1 may go, since one other remains; after that user 2 is refused, since the count of
// the others is 0. An editor, an inactive administrator or an unknown id passes at the first
// count.
void ensure_admin_remains(SQLite::Database& db, long long without_user)
{
    constexpr const char* ACTIVE_ADMINS
        = "SELECT count(*) FROM users WHERE role = 'admin' AND is_active = 1 AND id ";
    const bool is_active_admin
        = database::query_value(db, std::string(ACTIVE_ADMINS) + "= ?", {without_user}) != 0;
    if (is_active_admin
        && database::query_value(db, std::string(ACTIVE_ADMINS) + "<> ?", {without_user}) == 0)
        throw UserError("Der letzte aktive Administrator muss Administrator und aktiv bleiben.");
}

}

std::string normalize_username(std::string_view username)
{
    return to_lower(trimmed(username));
}

UserService::UserService(const std::filesystem::path& db_path) : db_path_(expand_path(from_path(db_path))) { }

int UserService::count_users() const
{
    auto db = database::open_connection(db_path_, database::Access::read, DATABASE_WAIT);
    return database::query_value(db, "SELECT count(*) FROM users").get<int>();
}

std::vector<User> UserService::list_users() const
{
    return read_users(db_path_, "ORDER BY username");
}

std::optional<User> UserService::get_user(long long user_id) const
{
    return database::first(read_users(db_path_, "WHERE id = ?", {user_id}));
}

std::optional<User> UserService::get_user_by_username(std::string_view username) const
{
    // The name is brought into its stored form first, or "Anna " would not find "anna".
    return database::first(read_users(db_path_, "WHERE username = ?", {normalize_username(username)}));
}

long long UserService::create_user(std::string_view username, std::string_view display_name,
    std::string_view role, std::string_view password_plain)
{
    const NewUser user(username, display_name, role, password_plain);
    return change_under_meta_lock(db_path_, [&](SQLite::Database& db) { return user.insert(db); });
}

std::optional<long long> UserService::create_first_admin(
    std::string_view username, std::string_view display_name, std::string_view password_plain)
{
    // Hashed even if it then turns out that there is a user already: the price for holding the
    // lock only briefly.
    const NewUser admin(username, display_name, "admin", password_plain);
    return change_under_meta_lock(db_path_, [&](SQLite::Database& db) -> std::optional<long long> {
        // Counted under the lock. Of two workstations that both found an empty table, the second
        // one sees the row of the first here and adds nothing.
        if (database::query_value(db, "SELECT count(*) FROM users") != 0)
            return std::nullopt;
        return admin.insert(db);
    });
}

void UserService::set_password(
    long long user_id, std::string_view password_plain, bool must_change, std::string_view kept_session_id)
{
    const auto hash = hash_password_pbkdf2(password_plain);
    change_under_meta_lock(db_path_, [&](SQLite::Database& db) {
        database::execute(db,
            "UPDATE users SET password_hash = ?, must_change_password = ?, updated_utc = ? WHERE id = ?",
            {hash, int(must_change), utc_now_iso(), user_id});
        // Belongs to the same change as the new hash, so there is no moment in which the new
        // password holds and the old logins still run.
        end_sessions(db, user_id, kept_session_id);
    });
}

void UserService::set_role(long long user_id, std::string_view role)
{
    const auto role_name = to_lower(trimmed(role));
    if (!is_valid_role(role_name))
        throw UserError("Ungültige Rolle.");
    change_under_meta_lock(db_path_, [&](SQLite::Database& db) {
        // Only a step away from "admin" can cost the last administrator. Setting "admin" again
        // needs no count.
        if (role_name != "admin")
            ensure_admin_remains(db, user_id);
        // An id without a row changes nothing and is not reported.
        database::execute(db, "UPDATE users SET role = ?, updated_utc = ? WHERE id = ?",
            {role_name, utc_now_iso(), user_id});
    });
}

void UserService::set_active(long long user_id, bool is_active)
{
    change_under_meta_lock(db_path_, [&](SQLite::Database& db) {
        if (!is_active)
            ensure_admin_remains(db, user_id);
        database::execute(db, "UPDATE users SET is_active = ?, updated_utc = ? WHERE id = ?",
            {int(is_active), utc_now_iso(), user_id});
        if (!is_active)
            end_sessions(db, user_id);
    });
}

std::optional<long long> UserService::authenticate(std::string_view username, std::string_view password_plain)
{
    Json row;
    {
        // The block closes the connection before the password is checked. The check takes a while,
        // and no open read should lie on the shared file meanwhile, nor during the renewal below.
        auto db = database::open_connection(db_path_, database::Access::read, DATABASE_WAIT);
        row = database::query_row(db,
            "SELECT id, password_hash FROM users WHERE username = ? AND is_active = 1",
            {normalize_username(username)});
    }
    if (row.is_null())
        return std::nullopt;
    const auto stored_hash = text_at(row, "password_hash");
    const auto check = verify_password_pbkdf2(password_plain, stored_hash);
    if (!check.ok)
        return std::nullopt;
    // The plain password is at hand only now, so this is the moment to renew the hash. The login
    // has already succeeded: a busy or failing database is logged and does not turn it down.
    if (check.needs_rehash) {
        try {
            const auto hash = hash_password_pbkdf2(password_plain);
            // Unless an administrator has set another password at this moment.
            change_under_meta_lock(db_path_, [&](SQLite::Database& db) {
                // The old hash is part of the condition. If it has changed since it was read, no
                // row matches and the newer password stays.
                database::execute(db,
                    "UPDATE users SET password_hash = ?, updated_utc = ? WHERE id = ? AND password_hash = ?",
                    {hash, utc_now_iso(), row["id"], stored_hash});
            });
        } catch (const std::exception& error) {
            LOG.warning("Password hash not renewed: {}", error.what());
        }
    }
    return row["id"].get<long long>();
}

}
