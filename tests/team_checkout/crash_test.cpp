#include "team.h"

#include <csignal>
#include <random>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace orvedo::team_checkout {

namespace {

// Runs the work in a process of its own and kills it after that time, if it has not ended by itself.
bool finishes_within(std::chrono::microseconds time, const std::function<void()>& work)
{
    const pid_t child = fork();
    if (child == 0) {
        work();
        _exit(0);
    }
    int status = 0;
    const auto end = std::chrono::steady_clock::now() + time;
    while (std::chrono::steady_clock::now() < end) {
        if (waitpid(child, &status, WNOHANG) == child)
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    kill(child, SIGKILL);
    waitpid(child, &status, 0);
    return WIFEXITED(status);
}

// Another workstation cannot know that the holder of a short lock has died: it counts as abandoned after
// minutes.
void let_minutes_pass(const std::filesystem::path& share)
{
    for (const auto& entry : std::filesystem::directory_iterator(share))
        if (entry.path().string().ends_with(".meta.lock"))
            std::filesystem::last_write_time(
                entry, std::filesystem::file_time_type::clock::now() - std::chrono::minutes(3));
}

}

// The program is killed at any moment of a checkout and started again. Each customer must arrive in the team
// database once, with one entry in its trail.
TEST(CheckoutCrash, LosesAndDoublesNothing)
{
    Team team;
    team.there(ADD_CUSTOMER, {"K-0", "Alt"});
    std::mt19937 random(7);
    int customers = 0;
    int killed = 0;
    const auto work = [&] {
        TeamCheckoutRuntimeService checkout(team);
        const auto snapshot = checkout.get_runtime_snapshot();
        const auto started
            = snapshot.capabilities.can_resume ? checkout.resume_checkout() : checkout.acquire_checkout();
        if (!started.ok)
            _exit(1);
        auto db = database::open_connection(team.working_db(), database::Access::write);
        SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
        const auto number = std::to_string(customers);
        database::execute(
            db, "INSERT OR IGNORE INTO customers (customer_number, name) VALUES (?, 'Neu')", {number});
        if (db.getChanges() > 0)
            database::execute(db,
                "INSERT INTO audit_events (ts_utc, action, entity_id, host, os_user) VALUES ('', 'neu', ?, "
                "'', '')",
                {number});
        transaction.commit();
        checkout.commit_pending();
        checkout.sync_workspace();
        checkout.release_checkout();
    };
    const auto arrived = [&] { return as_int(team.value_there("SELECT count(*) FROM customers")); };
    // A busy machine needs more rounds and more time in each, until enough was both killed and finished.
    for (int round = 0; round < 40 || killed <= 5 || arrived() <= 5; ++round) {
        ASSERT_LT(round, 400);
        customers = round / 3 + 1;
        const std::chrono::microseconds time(
            std::uniform_int_distribution(5'000, 400'000 + 10'000 * round)(random));
        killed += !finishes_within(time, work);
        let_minutes_pass(team.db_path.parent_path());
    }

    TeamCheckoutRuntimeService checkout(team);
    const auto snapshot = checkout.get_runtime_snapshot();
    const auto resumed
        = snapshot.capabilities.can_resume ? checkout.resume_checkout() : checkout.acquire_checkout();
    ASSERT_TRUE(resumed.ok) << resumed.error;
    const auto committed = checkout.commit_pending();
    ASSERT_TRUE(committed.ok) << committed.error;
    EXPECT_TRUE(checkout.release_checkout().ok);
    EXPECT_EQ(team.value_there("PRAGMA integrity_check"), "ok");
    EXPECT_EQ(team.value_there("SELECT count(*) FROM customers WHERE name = 'Neu'"),
        team.value_there("SELECT count(*) FROM audit_events"));
    EXPECT_EQ(team.value_there("SELECT count(DISTINCT entity_id) FROM audit_events"),
        team.value_there("SELECT count(*) FROM audit_events"));
    for (const auto& entry : std::filesystem::directory_iterator(team.working_db().parent_path()))
        EXPECT_FALSE(entry.path().filename().string().starts_with("kept_"));
}

}
