/*
 * Keeps logins as rows of user_sessions in the shared database. create_session() hands out the
 * token once and stores only its SHA-256; validate_session() hashes the token it gets and
 * compares. Changes run in one transaction under the meta lock, while the checks only read. Rows
 * are not deleted here but marked with is_active = 0, and times are compared as ISO texts, so they
 * must all have the same format.
 */
#include "shared_db/sessions.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "shared_db/locked_change.h"
#include "shared_db/secrets.h"

#include <algorithm>

namespace orvedo::shared_db {

namespace {

const Logger LOG("session_service");

// A heartbeat that gets no turn within these short waits is dropped instead of holding up the
// caller.
constexpr Patience TOUCH = {std::chrono::milliseconds(200), std::chrono::milliseconds(500)};
constexpr Patience CLEANUP = {std::chrono::seconds(5), DATABASE_WAIT};

void end_expired(SQLite::Database& db)
{
    database::execute(db, "UPDATE user_sessions SET is_active = 0 WHERE is_active = 1 AND expires_utc < ?",
        {utc_now_iso()});
}

// One login for each program and for each place: the others were left without a logout.
void end_earlier_logins(
    SQLite::Database& db, long long user_id, const Workplace& workplace, const std::string& now)
{
    // The tests for '' keep logins without a known place from ending each other. Two programs with
    // different ids on one host and account still match by the second half, so the earlier login
    // ends.
    database::execute(db,
        "UPDATE user_sessions SET is_active = 0, last_seen_utc = ?1 WHERE user_id = ?2 AND is_active = 1"
        " AND ((?3 <> '' AND app_instance_id = ?3) OR (?4 <> '' AND ?5 <> '' AND host = ?4"
        " AND os_user = ?5))",
        {now, user_id, workplace.app_instance_id, workplace.host, workplace.os_user});
}

}

// Changing this ends the sessions that exist: their stored hashes would no longer match.
std::string hash_session_token(std::string_view token_plain)
{
    return sha256_hex(token_plain);
}

SessionService::SessionService(const std::filesystem::path& db_path)
    : db_path_(expand_path(from_path(db_path)))
{
}

LoginSession SessionService::create_session(long long user_id, const Workplace& workplace, int ttl_minutes)
{
    const LoginSession session{random_uuid(), new_session_token()};
    // 0 asks for the default, and anything negative becomes one minute: -5 gives 1.
    const auto lifetime
        = std::chrono::minutes(ttl_minutes == 0 ? DEFAULT_SESSION_TTL_MINUTES : std::max(ttl_minutes, 1));
    const auto created = std::chrono::system_clock::now();
    const auto now = to_utc_iso(created);
    const Workplace place{
        trimmed(workplace.host), trimmed(workplace.os_user), trimmed(workplace.app_instance_id)};
    change_under_meta_lock(db_path_, [&](SQLite::Database& db) {
        end_expired(db);
        // Must come before the INSERT, or the new login would match its own user and place and be
        // ended at once.
        end_earlier_logins(db, user_id, place, now);
        database::execute(db,
            "INSERT INTO user_sessions (user_id, session_id, token_hash, created_utc, last_seen_utc,"
            " expires_utc, host, os_user, app_instance_id, is_active) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 1)",
            {user_id, session.session_id, hash_session_token(session.token), now, now,
                to_utc_iso(created + lifetime), place.host, place.os_user, place.app_instance_id});
    });
    return session;
}

SessionCheck SessionService::validate_session(std::string_view session_id, std::string_view token_plain) const
{
    auto db = database::open_connection(db_path_, database::Access::read, DATABASE_WAIT);
    const auto row = database::query_row(db,
        "SELECT s.user_id, s.token_hash, s.expires_utc, s.is_active, u.is_active AS user_is_active, u.role"
        " FROM user_sessions s JOIN users u ON u.id = s.user_id WHERE s.session_id = ?",
        {trimmed(session_id)});
    // An unknown session_id gives no row and so no hash that could match: it ends like a wrong
    // token.
    if (!is_same_secret(text_at(row, "token_hash"), hash_session_token(token_plain)))
        return {SessionState::ended};
    if (!flag_at(row, "user_is_active"))
        return {SessionState::user_inactive};
    // Before the mark of an ended session: the next login of anybody sets it on expired ones as well.
    if (text_at(row, "expires_utc") < utc_now_iso())
        return {SessionState::expired};
    if (!flag_at(row, "is_active"))
        return {SessionState::ended};
    // The role comes from users and not from the session, so a changed one counts at the next
    // check.
    return {SessionState::valid, row["user_id"].get<long long>(), text_at(row, "role")};
}

void SessionService::touch_session(std::string_view session_id)
{
    const auto id = trimmed(session_id);
    if (id.empty())
        return;
    try {
        change_under_meta_lock(
            db_path_,
            [&](SQLite::Database& db) {
                // Leaves expires_utc alone: activity does not prolong a session. One that has
                // ended keeps its last time.
                database::execute(db,
                    "UPDATE user_sessions SET last_seen_utc = ? WHERE session_id = ? AND is_active = 1",
                    {utc_now_iso(), id});
            },
            TOUCH);
    } catch (const database::MetaLockTimeoutError& error) {
        LOG.debug("Session touch übersprungen: {}", error.what());
    } catch (const std::exception& error) {
        LOG.warning("Session touch fehlgeschlagen: {}", error.what());
    }
}

// Unlike touch_session(), lets a failure reach the caller.
void SessionService::logout_session(std::string_view session_id)
{
    change_under_meta_lock(db_path_, [&](SQLite::Database& db) {
        database::execute(db,
            "UPDATE user_sessions SET is_active = 0, last_seen_utc = ? WHERE session_id = ?",
            {utc_now_iso(), trimmed(session_id)});
    });
}

void SessionService::cleanup_expired_sessions()
{
    try {
        change_under_meta_lock(db_path_, end_expired, CLEANUP);
    } catch (const database::MetaLockTimeoutError& error) {
        LOG.warning("Session-Cleanup übersprungen: {}", error.what());
    }
}

int SessionService::count_active_sessions() const
{
    auto db = database::open_connection(db_path_, database::Access::read, DATABASE_WAIT);
    // Does not look at users, so sessions of a deactivated user count as well.
    return database::query_value(
        db, "SELECT count(*) FROM user_sessions WHERE is_active = 1 AND expires_utc >= ?", {utc_now_iso()})
        .get<int>();
}

}
