/*
 * Tests the lock file that decides who may write to a shared database. Two lock managers in one
 * process play two workstations and meet only through the file beside the database. The tests
 * follow a lock from acquiring through heartbeat, handing over and forced takeover to release.
 * They also insist on the difference between a lock that is lost and one whose state can't be
 * known, because the share is away or the file is unreadable.
 */
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/time.h"
#include "shared_db/writer_lock.h"
#include "support/app_data.h"

#include <atomic>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>

namespace orvedo::shared_db {
namespace {

using namespace std::chrono_literals;

class WriterLock : public testing::Test {
protected:
    WriterLock() { test::write_text(db_path_, ""); }

    test::TemporaryAppData data_;
    // The paths must stand before the managers, which are constructed from db_path_.
    const std::filesystem::path db_path_ = data_.scratch() / "orvedo.db";
    const std::filesystem::path lock_path_ = data_.scratch() / "orvedo.db.lock";
    SharedDbLockManager anna_{db_path_};
    SharedDbLockManager bernd_{db_path_};
};

template <class Condition>
bool happens_soon(Condition condition)
{
    // Looks up to 500 times at intervals of 10 ms, so it gives up after about five seconds. It
    // returns as soon as the condition holds, which keeps the good case fast.
    for (int look = 0; look < 500 && !condition(); ++look)
        std::this_thread::sleep_for(10ms);
    return condition();
}

TEST_F(WriterLock, BelongsToWhoeverCameFirst)
{
    EXPECT_TRUE(anna_.release()) << "no lock is as good as a released one";

    const auto first = anna_.acquire();
    ASSERT_TRUE(first.acquired);
    EXPECT_EQ(read_json_file(lock_path_).value, first.record);
    EXPECT_EQ(text_at(first.record, "actor.uuid"), anna_.actor.uuid);
    EXPECT_EQ(text_at(first.record, "since"), text_at(first.record, "last_heartbeat"));
    EXPECT_TRUE(is_writer(db_path_));

    // The lock doesn't nest: even anna, who holds it, gets a refusal. Whoever is refused receives
    // the holder's record and can name him.
    for (auto* latecomer : {&bernd_, &anna_}) {
        const auto second = latecomer->acquire();
        EXPECT_FALSE(second.acquired);
        EXPECT_EQ(second.record, first.record);
    }
    // A failed release or refresh by bernd must leave the file as it is, which anna's refresh then
    // proves.
    EXPECT_FALSE(bernd_.release());
    EXPECT_EQ(bernd_.held(), Held::no);
    EXPECT_EQ(bernd_.refresh(), Held::no);
    EXPECT_EQ(anna_.refresh(), Held::yes);

    EXPECT_TRUE(anna_.release());
    EXPECT_FALSE(is_writer(db_path_));
    EXPECT_TRUE(bernd_.acquire().acquired);
}

TEST_F(WriterLock, EndsTheHeartbeatOfAWriterWhoLostIt)
{
    // Atomic, because the heartbeat doesn't run on the test's own thread.
    std::atomic<int> lost = 0;
    const auto first = anna_.acquire();
    anna_.start_heartbeat([&] { ++lost; }, 20ms);

    const auto takeover = bernd_.force_takeover();
    ASSERT_TRUE(takeover.acquired);
    EXPECT_EQ(text_at(takeover.previous, "actor.uuid"), anna_.actor.uuid);
    EXPECT_TRUE(happens_soon([&] { return lost == 1; }));
    EXPECT_TRUE(bernd_.is_lock_owned_by_self());
    // Anna's late release must not delete the lock that is now bernd's.
    EXPECT_FALSE(anna_.release());
    EXPECT_TRUE(bernd_.is_lock_owned_by_self());
}

TEST_F(WriterLock, IsStaleAfterMinutesWithoutHeartbeat)
{
    const auto ago
        = [](std::chrono::seconds age) { return to_utc_iso(std::chrono::system_clock::now() - age); };
    // The minutes have a floor and a default: -3 is raised to 1 minute, and 0 stands for 5. The
    // cases keep 5 seconds away from each limit, so that a slow run doesn't tip them.
    const SharedDbLockManager least(db_path_, -3);
    const SharedDbLockManager standard(db_path_, 0);
    // No lock file exists yet, so the record alone decides. A heartbeat that can't be read as a
    // time is not stale: doubt must not cost the holder his lock.
    const struct {
        const SharedDbLockManager& manager;
        Json heartbeat;
        bool stale;
    } cases[] = {
        {standard, ago(5min - 5s), false},
        {standard, ago(5min + 5s), true},
        {least, ago(55s), false},
        {least, ago(65s), true},
        {least, "2020-01-31T10:00:00+01:00", true},
        {least, "2020-01-31T10:00:00", true},
        {least, "vorgestern", false},
        {least, "", false},
        {least, nullptr, false},
    };
    for (const auto& [manager, heartbeat, stale] : cases)
        EXPECT_EQ(manager.is_stale({{"last_heartbeat", heartbeat}}), stale) << heartbeat;
    EXPECT_FALSE(standard.is_stale()) << "there is no lock at all";

    // The holder's clock is an hour behind: his file on the server is fresh.
    SharedDbLockManager holder(db_path_);
    ASSERT_TRUE(holder.acquire().acquired);
    EXPECT_FALSE(standard.is_stale({{"last_heartbeat", ago(60min)}}));
}

TEST_F(WriterLock, DeletesADamagedFileButNoneThatCannotBeRead)
{
    test::write_text(lock_path_, "{\"db\": ");
    // An empty record means that the file exists but its text can't be parsed. Nobody holds such a
    // lock, so release may clear it away.
    EXPECT_EQ(anna_.acquire().record, Json::object());
    EXPECT_EQ(anna_.held(), Held::no);
    EXPECT_TRUE(anna_.release());
    EXPECT_FALSE(std::filesystem::exists(lock_path_));

    // A directory in place of the file makes reading fail, whoever runs the test. The state is
    // then unknown, and release must not delete anything.
    std::filesystem::create_directory(lock_path_);
    EXPECT_EQ(anna_.held(), Held::unknown);
    EXPECT_FALSE(anna_.release());
    EXPECT_TRUE(std::filesystem::exists(lock_path_));
}

TEST_F(WriterLock, IsNotLostWithTheNetwork)
{
    const auto away = data_.root() / "away";
    // The new place for the moved folder needs an existing parent, and TemporaryAppData creates
    // only scratch().
    std::filesystem::create_directories(data_.root());
    ASSERT_TRUE(anna_.acquire().acquired);
    std::filesystem::rename(data_.scratch(), away);
    EXPECT_EQ(anna_.refresh(), Held::unknown);
    EXPECT_FALSE(anna_.release());
    EXPECT_FALSE(std::filesystem::exists(data_.scratch())) << "it would keep the share from coming back";
    // An empty mount point looks like a folder whose lock was deleted. The answer must still be
    // unknown and not no.
    std::filesystem::create_directory(data_.scratch()); // where the share was mounted
    EXPECT_EQ(anna_.refresh(), Held::unknown);
    EXPECT_FALSE(anna_.release()) << "the lock comes back with the share";
    std::filesystem::remove_all(data_.scratch());
    std::filesystem::rename(away, data_.scratch());
    EXPECT_EQ(anna_.refresh(), Held::yes);
}

TEST_F(WriterLock, NamesItsOwner)
{
    EXPECT_EQ(format_lock_owner(Json::object()), "unbekannt");
    EXPECT_EQ(format_lock_owner({{"actor", Json::object()}}), "?@? seit ?");
    EXPECT_EQ(format_lock_owner({{"actor", {{"os_user", "anna"}, {"host", "büro"}}}, {"since", "heute"}}),
        "anna@büro seit heute");

    const auto host = " an " + anna_.actor.host;
    EXPECT_EQ(holder_name(anna_.acquire().record), anna_.actor.os_user + host);
    EXPECT_EQ(anna_.hand_over("Petra Lund"), Held::yes);
    // A refresh after the handover must not write the former name back, so bernd reads the file
    // only after it.
    EXPECT_EQ(anna_.refresh(), Held::yes);
    EXPECT_EQ(holder_name(bernd_.read_lock_info()), "Petra Lund" + host);
    EXPECT_EQ(holder_name(bernd_.force_takeover("Jonas").record), "Jonas" + host);
}

}
}
