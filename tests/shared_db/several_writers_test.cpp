/*
 * Checks with real processes that the writer lock lets one holder write at a time and that a
 * committed row survives a kill. The second test starts its own executable again to run the
 * disabled first test as a workstation, and passes the shared folder and a log file through two
 * environment variables. A workstation logs a row only after its commit, so the parent can compare
 * the logs with the table once the children are gone.
 */
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "platform/process.h"
#include "shared_database.h"
#include "shared_db/writer_lock.h"

#include <fmt/format.h>
#include <fstream>
#include <random>
#include <set>
#include <thread>

namespace orvedo::shared_db {
namespace {

using namespace std::chrono_literals;

constexpr const char* FOLDER_VARIABLE = "ORVEDO_TEST_SHARED_FOLDER";
constexpr const char* LOG_VARIABLE = "ORVEDO_TEST_SHARED_LOG";
constexpr size_t UUID_LENGTH = 36;

// Asked within the transaction, the lock is ours until the row is committed: a takeover writes after it.
bool write_row(const std::filesystem::path& db_path, const SharedDbLockManager& lock, int number)
{
    auto db = database::open_connection(db_path, database::Access::write_shared);
    // More rows in less time: only a power failure could lose them now, not a killed process.
    db.exec("PRAGMA synchronous=OFF");
    // IMMEDIATE takes SQLite's write lock here, before the question below. A deferred transaction
    // would take it only at the INSERT, and another holder could write between the answer and the
    // row.
    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    // An unknown state counts as lost too. Leaving without a commit rolls the transaction back.
    if (lock.held() != Held::yes)
        return false;
    database::execute(db, "INSERT INTO written (holder, number) VALUES (?, ?)", {lock.actor.uuid, number});
    transaction.commit();
    return true;
}

// A workstation of the next test: asks for the lock, now and then takes it by force, writes, and is killed
// at any moment.
TEST(SeveralWriters, DISABLED_Workstation)
{
    const auto db_path = to_path(platform::environment(FOLDER_VARIABLE)) / "orvedo.db";
    std::ofstream committed(to_path(platform::environment(LOG_VARIABLE)), std::ios::app);
    std::mt19937 random(std::random_device{}());
    for (;;) {
        SharedDbLockManager lock(db_path);
        // While another holds the lock, about two tries in three just wait and the third forces a
        // takeover.
        if (!lock.acquire().acquired && (random() % 3 != 0 || !lock.force_takeover().acquired)) {
            std::this_thread::sleep_for(2ms);
            continue;
        }
        lock.start_heartbeat({}, 10ms);
        const int rows = static_cast<int>(random() % 50);
        // A kill between commit and log leaves a row without a line, which the parent allows. The
        // reverse order could log a row that was not stored.
        for (int number = 0; number < rows && write_row(db_path, lock, number); ++number)
            committed << lock.actor.uuid << ' ' << number << std::endl;
        lock.stop_heartbeat();
        lock.release();
    }
}

TEST(SeveralWriters, NeverWriteAtOnceAndNeverLoseARow)
{
    constexpr int WORKSTATIONS = 4;
    const test::TemporaryAppData data;
    const auto folder = data.root() / "team";
    const auto db_path = folder / "orvedo.db";
    database::create_shared_database(db_path);
    auto db = database::open_connection(db_path, database::Access::write_shared);
    db.exec("CREATE TABLE written (seq INTEGER PRIMARY KEY AUTOINCREMENT, holder TEXT, number INTEGER)");

    const int crashes
        = static_cast<int>(parse_integer(platform::environment("ORVEDO_TEST_KILLS")).value_or(6));
    std::vector<std::thread> workstations;
    for (int workstation = 0; workstation < WORKSTATIONS; ++workstation)
        workstations.emplace_back([&, workstation] {
            std::mt19937 random(workstation);
            // The child loops without end, so the time limit of 300 to 999 ms is what stops it.
            for (int crash = 0; crash < crashes; ++crash)
                platform::run_child({
                    .arguments = {from_path(platform::executable_path()), "--gtest_also_run_disabled_tests",
                        "--gtest_filter=SeveralWriters.DISABLED_Workstation"},
                    .environment = {{FOLDER_VARIABLE, from_path(folder)},
                        {LOG_VARIABLE, from_path(folder / fmt::format("{}.log", workstation))}},
                    .time_limit = std::chrono::milliseconds(300 + random() % 700),
                });
        });
    for (auto& workstation : workstations)
        workstation.join();

    ASSERT_EQ(database::query_value(db, "PRAGMA integrity_check"), "ok");
    std::set<std::string> stored;
    std::set<std::string> former_holders;
    std::string holder;
    // The holders A, A, B pass, but A, B, A fails because A is already in the set. This needs a
    // new uuid for each lock manager, as one workstation takes the lock many times.
    for (const auto& row : database::query(db, "SELECT holder, number FROM written ORDER BY seq")) {
        const auto writer = text_at(row, "holder");
        stored.insert(fmt::format("{} {}", writer, text_at(row, "number")));
        if (writer != holder) {
            ASSERT_TRUE(former_holders.insert(writer).second) << "wrote again after another had the lock";
            holder = writer;
        }
    }
    EXPECT_GT(former_holders.size(), size_t(WORKSTATIONS));

    // A number that was cut short still matches: 12 may be left as 1, and row 1 was committed
    // before it. A line without a digit has at most 36 + 1 characters and is skipped.
    for (int workstation = 0; workstation < WORKSTATIONS; ++workstation)
        for (const auto& line : split(test::read_text(folder / fmt::format("{}.log", workstation)), "\n"))
            // The last line may have been cut off by the kill.
            EXPECT_TRUE(line.size() <= UUID_LENGTH + 1 || stored.contains(line)) << line << " is lost";
}

}
}
