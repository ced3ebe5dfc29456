/*
 * Follows login sessions from creation to their end: by expiry, logout, a new password,
 * deactivation or a newer login. The fixture creates an admin and an editor, and the tests change
 * users through one service and check sessions through the other, both on the same database. A
 * session is checked by id and token together, and the answer says why it no longer holds.
 */
#include "database/meta_lock.h"
#include "foundation/time.h"
#include "shared_database.h"
#include "shared_db/sessions.h"
#include "shared_db/users.h"

namespace orvedo::shared_db {
namespace {

using namespace std::chrono_literals;

const Workplace OFFICE = {"buero", "anna", "app-1"};

class Sessions : public SharedDatabase {
protected:
    SessionState state(const LoginSession& session) const
    {
        return sessions_.validate_session(session.session_id, session.token).state;
    }
    // Moves the expiry of every session in the table; a negative time puts it in the past, which
    // saves waiting.
    void expire_in(std::chrono::seconds time) const
    {
        run("UPDATE user_sessions SET expires_utc = ?",
            {to_utc_iso(std::chrono::system_clock::now() + time)});
    }

    // Members are initialised in the order they are declared, so users_ must stand before the two
    // ids it creates.
    UserService users_{db_path_};
    const long long admin_ = users_.create_user("chef", "", "admin", "geheim-1");
    const long long anna_ = users_.create_user("anna", "", "editor", "geheim-2");
    SessionService sessions_{db_path_};
};

TEST_F(Sessions, AnswerTheUserAsHeIsNow)
{
    const auto session = sessions_.create_session(anna_, OFFICE);
    EXPECT_EQ(session.token.size(), 43u);
    // The token itself must not be found in the table; only the caller gets it.
    EXPECT_EQ(value("SELECT count(*) FROM user_sessions WHERE token_hash = ?", {session.token}), 0);

    auto check = sessions_.validate_session(session.session_id, session.token);
    EXPECT_TRUE(check.ok());
    EXPECT_EQ(check.user_id, anna_);
    EXPECT_EQ(check.role, "editor");
    users_.set_role(anna_, "viewer");
    EXPECT_EQ(sessions_.validate_session(session.session_id, session.token).role, "viewer");

    // A wrong token and an unknown id get the same answer, so the caller cannot tell which of the
    // two was wrong.
    EXPECT_EQ(state({session.session_id, "geraten"}), SessionState::ended);
    EXPECT_EQ(state({"unbekannt", session.token}), SessionState::ended);
}

TEST_F(Sessions, EndByExpiryLogoutAndDeactivation)
{
    auto session = sessions_.create_session(anna_, OFFICE);
    expire_in(2s);
    EXPECT_EQ(state(session), SessionState::valid);
    EXPECT_EQ(sessions_.count_active_sessions(), 1);
    expire_in(-2s);
    EXPECT_EQ(state(session), SessionState::expired);
    EXPECT_EQ(sessions_.count_active_sessions(), 0);
    sessions_.cleanup_expired_sessions();
    EXPECT_EQ(value("SELECT is_active FROM user_sessions"), 0);
    // Cleaning up clears is_active, but the user is still told that the session expired and not
    // merely that it ended.
    EXPECT_EQ(state(session), SessionState::expired);

    session = sessions_.create_session(anna_, OFFICE);
    users_.set_active(anna_, false);
    EXPECT_EQ(state(session), SessionState::user_inactive);
    users_.set_active(anna_, true);
    EXPECT_EQ(state(session), SessionState::ended) << "it must not come back with the user";

    session = sessions_.create_session(anna_, OFFICE);
    // Host and app both differ from OFFICE; otherwise this login would already end the first
    // session and the password change would prove nothing.
    const auto at_home = sessions_.create_session(anna_, {"laptop", "anna", "app-9"});
    users_.set_password(anna_, "grüße-2027", false, at_home.session_id);
    EXPECT_EQ(state(session), SessionState::ended);
    EXPECT_EQ(state(at_home), SessionState::valid) << "there she has changed it";
    sessions_.logout_session(at_home.session_id);
    EXPECT_EQ(state(at_home), SessionState::ended);
}

TEST_F(Sessions, ReplaceTheEarlierLoginFromTheSamePlace)
{
    // The same app is enough to replace a login, and so are host and second field together. The
    // host alone is not, as the last case with its empty fields shows.
    const struct {
        Workplace workplace;
        bool replaces;
    } cases[] = {
        {{"andere", "anna", "app-1"}, true},
        {{"buero", "anna", "app-2"}, true},
        {{"andere", "anna", "app-2"}, false},
        {{"buero", "", ""}, false},
    };
    for (const auto& [workplace, replaces] : cases) {
        const auto first = sessions_.create_session(anna_, OFFICE);
        // Same place but another user: this session must outlast every case.
        const auto other_user = sessions_.create_session(admin_, OFFICE);
        sessions_.create_session(anna_, workplace);
        EXPECT_EQ(state(first), replaces ? SessionState::ended : SessionState::valid) << workplace.host;
        EXPECT_EQ(state(other_user), SessionState::valid);
        run("DELETE FROM user_sessions");
    }
}

TEST_F(Sessions, LastAWorkingDayUnlessToldOtherwise)
{
    // Zero asks for the default of 480 minutes, eight hours; a negative time is raised to one
    // minute.
    const struct {
        int asked;
        int minutes;
    } cases[] = {{0, 480}, {-5, 1}, {30, 30}};
    for (const auto& [asked, minutes] : cases) {
        sessions_.create_session(anna_, OFFICE, asked);
        // julianday counts in days, so the difference times 1440 gives minutes. The tolerance of
        // 0.01 is 0.6 seconds and absorbs rounding.
        EXPECT_THAT(value("SELECT (julianday(expires_utc) - julianday(created_utc)) * 1440 FROM user_sessions"
                          " ORDER BY id DESC LIMIT 1")
                        .get<double>(),
            testing::DoubleNear(minutes, 0.01))
            << asked;
    }
}

TEST_F(Sessions, AreTouchedOnlyWhenThatIsQuick)
{
    const auto session = sessions_.create_session(anna_, OFFICE);
    run("UPDATE user_sessions SET last_seen_utc = 'frueher'");
    {
        // While this lock is held, touching must give up within four seconds and leave the row
        // alone. The lock goes at the end of the block, and the same call then writes.
        const database::MetaLock elsewhere(db_path_);
        const auto start = std::chrono::steady_clock::now();
        sessions_.touch_session(session.session_id);
        EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
    }
    EXPECT_EQ(value("SELECT last_seen_utc FROM user_sessions"), "frueher");
    sessions_.touch_session(session.session_id);
    EXPECT_NE(value("SELECT last_seen_utc FROM user_sessions"), "frueher");
}

}
}
