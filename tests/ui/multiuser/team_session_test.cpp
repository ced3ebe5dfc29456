/*
 * Checks login, roles and the write lock of a TeamSession without a window, always by what a real
 * save is allowed to do. A test logs in, asks for the right to write and then saves an invoice
 * through the repository, where a lack of permission becomes a plain false. Colleagues are played
 * by their lock or by changes to the accounts behind the session's back. The session learns of
 * such changes when look() or check_in() is called, so most tests change something first and then
 * call one of them.
 */
#include "ui/multiuser/team_session.h"

#include "database/connection.h"
#include "database/meta_lock.h"
#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "team_checkout/state/checkout_lock.h"
#include "ui/shell/team_sentence.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>

namespace orvedo::ui {

using testing::HasSubstr;
using testing::Not;

constexpr const char* PASSWORD = "geheim-genug";

// One workstation without a window, as the program has it.
struct Workstation {
    // The mode has to be loaded before the connection is made from it, and the session is opened
    // on that connection.
    explicit Workstation(const std::filesystem::path& db_path) : team(backends)
    {
        backends.load_mode({.enabled = true, .db_path = from_path(db_path), .mode = SHARED_SINGLE_WRITER});
        backends.reconnect();
        team.open();
    }
    // False means refused for lack of permission and nothing else. Other exceptions pass through
    // and fail the test, so a broken database is not mistaken for a refusal.
    bool save(const std::string& number)
    {
        Json invoice = {
            {"meta", {{"doc_type", "INVOICE"}, {"status", "DRAFT"}}}, {"doc", {{"document_number", number}}}};
        try {
            backends.repositories().sales_repo()->save_document_snapshot(invoice);
            return true;
        } catch (const sales::PermissionError&) {
            return false;
        }
    }

    // Declared before the session that is built on it, so it is also destroyed after it.
    RuntimeBackends backends;
    TeamSession team;
};

class TeamSessionTest : public testing::Test {
protected:
    // One account for each role: administrator, editor and viewer.
    TeamSessionTest()
    {
        database::create_shared_database(db_path_);
        shared_db::UserService users(db_path_);
        users.create_first_admin("petra", "Petra Nordhell", PASSWORD);
        users.create_user("jonas", "Jonas", "editor", PASSWORD);
        users.create_user("lena", "Lena", "viewer", PASSWORD);
    }
    // The active context lives outside the fixture. Without this the next test would start with
    // the user of this one.
    ~TeamSessionTest() override { publish_active_context({}); }

    // Each action is followed by a space, also the last one, so an expected text has to end with a
    // space.
    std::string audited() const
    {
        auto db = database::open_connection(db_path_, database::Access::read);
        std::string actions;
        for (const Json& row : database::query(db, "SELECT action FROM audit_events ORDER BY id"))
            actions += text_at(row, "action") + " ";
        return actions;
    }

    test::TemporaryAppData data_;
    // The umlaut makes each test run through a path that is not plain ASCII.
    const std::filesystem::path db_path_ = data_.scratch() / "Büro" / "team.db";
};

TEST_F(TeamSessionTest, NobodyWritesWithoutLoginRoleAndLock)
{
    Workstation pc(db_path_);
    EXPECT_FALSE(pc.save("RE-1"));
    EXPECT_FALSE(pc.team.log_in("jonas", "falsch").ok);
    // Blanks around the name and capital letters do not matter: this is the account jonas.
    EXPECT_TRUE(pc.team.log_in(" Jonas ", PASSWORD).ok);
    EXPECT_FALSE(pc.save("RE-1")) << "a reader until he asks for the right";
    EXPECT_TRUE(pc.team.request_write().ok);
    EXPECT_TRUE(pc.save("RE-1"));
    EXPECT_TRUE(pc.team.release_write().ok);
    EXPECT_FALSE(pc.save("RE-2"));

    // Logging in as somebody else needs no logout before it.
    ASSERT_TRUE(pc.team.log_in("lena", PASSWORD).ok);
    EXPECT_THAT(pc.team.request_write().message, HasSubstr("Ihre Rolle"));
    // Refused saves and the viewer's refused request leave no trace, so the two new entries of
    // lena's login end the list.
    EXPECT_EQ(audited(),
        "login_failed login_success session_created lock_acquire invoice_created lock_release login_success"
        " session_created ");
}

TEST_F(TeamSessionTest, SeesWhoHasAWorkingCopy)
{
    Workstation pc(db_path_);
    ASSERT_TRUE(pc.team.log_in("jonas", PASSWORD).ok);
    // Only the lock of a checkout is set, which is all that the others can see of a laptop.
    const team_checkout::TeamCheckoutLockManager laptop(db_path_, 0, "Petra");
    laptop.acquire();
    EXPECT_TRUE(pc.team.look());
    EXPECT_THAT(team_overview(*pc.backends.mode()), HasSubstr("Petra an "));
    EXPECT_THAT(pc.team.request_write().message, Not(HasSubstr("Arbeitskopie"))) << "nothing to do with it";
    laptop.release();
    EXPECT_TRUE(pc.team.look());
    EXPECT_THAT(team_overview(*pc.backends.mode()), Not(HasSubstr("Petra")));
}

TEST_F(TeamSessionTest, TheFirstAdministratorIsNamedInTheTrail)
{
    const auto path = data_.scratch() / "neu.db";
    database::create_shared_database(path);
    // The temporary workstation is gone at the end of this line, before the database is read.
    // Nobody is logged in yet, so the entry has to carry the id of the account that it creates.
    Workstation(path).team.create_first_admin("petra", "Petra Nordhell", PASSWORD);
    auto db = database::open_connection(path, database::Access::read);
    EXPECT_EQ(database::query_value(db, "SELECT user_id FROM audit_events WHERE action = 'user_created'"),
        database::query_value(db, "SELECT id FROM users"));
}

TEST_F(TeamSessionTest, AnAdministratorTakesTheRightFromAnother)
{
    Workstation pc(db_path_);
    ASSERT_TRUE(pc.team.log_in("petra", PASSWORD).ok);
    ASSERT_TRUE(pc.team.request_write().ok);
    EXPECT_THAT(
        shared_db::holder_name(pc.backends.mode()->shared_db_lock_info), HasSubstr("Petra Nordhell an "));
    // The permit belongs to the process: another workstation is played by its lock.
    shared_db::SharedDbLockManager colleague(db_path_);
    ASSERT_TRUE(colleague.force_takeover().acquired);
    // The session still believes that it has the right. The save is refused because the lock
    // itself is looked at, not the remembered state.
    EXPECT_FALSE(pc.save("RE-1")) << "refused before anybody has told him";
    pc.team.give_up_lost_write();
    EXPECT_TRUE(pc.backends.mode()->shared_db_read_only);

    EXPECT_FALSE(pc.team.request_write().ok);
    // Being an administrator is not enough: the reason has a minimum length, which this one misses
    // and the next one meets.
    EXPECT_FALSE(pc.team.force_write("zu kurz").ok);
    EXPECT_TRUE(pc.team.force_write("Kollege ist im Urlaub").ok);
    // The former holder must notice the loss from his side too, or two would write.
    EXPECT_EQ(colleague.held(), shared_db::Held::no);
    EXPECT_TRUE(pc.save("RE-1"));
}

TEST_F(TeamSessionTest, StaysTheWriterWhenTheRightCannotBeGivenBack)
{
    Workstation pc(db_path_);
    ASSERT_TRUE(pc.team.log_in("jonas", PASSWORD).ok);
    ASSERT_TRUE(pc.team.request_write().ok);
    {
        // Held until the end of the block. It keeps the write lock from being changed, so the
        // right cannot be given back meanwhile.
        const database::MetaLock left_by_a_killed_program(from_path(db_path_) + ".lock");
        const auto refused = pc.team.release_write();
        EXPECT_FALSE(refused.ok);
        EXPECT_THAT(refused.message, testing::Not(HasSubstr("Arbeitsplatz"))) << "nobody else has it";
    }
    // The failed release must have left the lock and the session's state as they were, so that
    // saving and a second release work.
    EXPECT_TRUE(pc.save("RE-1"));
    EXPECT_TRUE(pc.team.release_write().ok);
}

TEST_F(TeamSessionTest, TakesBackTheLockOfItsOwnKilledProcess)
{
    Workstation pc(db_path_);
    ASSERT_TRUE(pc.team.log_in("jonas", PASSWORD).ok);
    auto lock = db_path_;
    lock += ".lock";
    // Writes a lock with this process's own id under a given host. An empty host keeps the real
    // one.
    const auto left_by = [&](const char* host) {
        auto record = shared_db::new_lock_record(db_path_, shared_db::LockActor::self());
        record["actor"]["host"] = *host ? Json(host) : record["actor"]["host"];
        record["actor"]["uuid"] = "former";
        record["since"] = "2020-01-01T00:00:00Z"; // before this process, which has its id now
        write_json_file(lock, record);
    };
    left_by("other-pc");
    // On another host nobody can tell from here whether that process lives, so the lock counts as
    // held.
    EXPECT_THAT(pc.team.request_write().message, HasSubstr("an other-pc schreibt seit"));
    // On this host the start time gives it away: 2020 is earlier than this process, so its id has
    // been reused and the writer is dead.
    left_by("");
    pc.team.look();
    EXPECT_EQ(pc.backends.mode()->shared_db_lock_holder, LockHolder::interrupted);
    EXPECT_TRUE(pc.team.request_write().ok);
}

TEST_F(TeamSessionTest, AShareThatHangsCountsAsGone)
{
    Workstation pc(db_path_);
    ASSERT_TRUE(pc.team.log_in("jonas", PASSWORD).ok);
    auto lock = db_path_;
    lock += ".lock";
    ASSERT_EQ(mkfifo(lock.c_str(), 0600), 0); // nobody writes into it: every reader waits
    // Must come back although the read of the lock is stuck.
    EXPECT_TRUE(pc.team.look());
    EXPECT_TRUE(pc.team.share_hangs());
    EXPECT_FALSE(pc.backends.mode()->shared_db_answers);

    std::ofstream writer(lock); // the reader goes on
    // Removed while the stuck reader still has it open. If the name stayed, the next look would
    // open it and hang again. Closing afterwards gives the reader its end of file.
    std::filesystem::remove(lock);
    writer.close();
    // The stuck read ends at some later moment, so this tries up to 100 times with 20 ms between,
    // about two seconds.
    for (int i = 0; i < 100 && !pc.backends.mode()->shared_db_answers; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        pc.team.look();
    }
    EXPECT_TRUE(pc.backends.mode()->shared_db_answers);
}

TEST_F(TeamSessionTest, ADeactivatedUserIsOut)
{
    Workstation pc(db_path_);
    ASSERT_TRUE(pc.team.log_in("jonas", PASSWORD).ok);
    ASSERT_TRUE(pc.team.request_write().ok);
    shared_db::UserService users(db_path_);
    const auto id = users.get_user_by_username("jonas")->id;
    // A lesser role does not end the session. check_in() fetches the role, and the save fails
    // although the lock is still held.
    users.set_role(id, "viewer");
    EXPECT_EQ(pc.team.check_in(), shared_db::SessionState::valid);
    EXPECT_FALSE(pc.save("RE-1"));
    users.set_active(id, false);
    EXPECT_EQ(pc.team.check_in(), shared_db::SessionState::user_inactive);
    EXPECT_FALSE(pc.backends.mode()->auth.logged_in());
}

TEST_F(TeamSessionTest, AnotherFileInTheDatabasesPlaceGetsNothing)
{
    Workstation pc(db_path_);
    ASSERT_TRUE(pc.team.log_in("jonas", PASSWORD).ok);
    // The path leads nowhere now, although the renamed file itself is intact.
    std::filesystem::rename(db_path_, db_path_.parent_path() / "alt.db");
    EXPECT_TRUE(pc.team.look());
    EXPECT_FALSE(pc.backends.mode()->shared_db_answers);
    // Throws instead of returning a refusal, and must not open an empty database at the old path.
    EXPECT_ANY_THROW(pc.team.request_write());
    EXPECT_FALSE(std::filesystem::exists(db_path_)) << "nothing is created anew";
}

}
