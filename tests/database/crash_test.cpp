/*
 * Checks that a killed process leaves no broken file. The parent test starts this same program as
 * a child that runs only the disabled writer test, kills it after a random time and examines the
 * folder. The child continues with the files that earlier kills left, so recovery is tested along
 * with writing. Soundness shows in the data: a customer and its journal entry are saved together,
 * so their numbers must agree.
 */
#include "database/change_journal.h"
#include "database/connection.h"
#include "database/replacement.h"
#include "database/schema_gate.h"
#include "foundation/json_file.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "platform/identity.h"
#include "platform/process.h"
#include "support/app_data.h"

#include <gtest/gtest.h>
#include <random>

namespace orvedo::database {
namespace {

// The environment variable by which the child learns its folder.
constexpr const char* FOLDER_VARIABLE = "ORVEDO_TEST_CRASH_FOLDER";
constexpr int OLD_CUSTOMERS = 500;

// A database of an older version with too few columns, which gives ensure_schema something to
// upgrade. The recursion starts at 1 and adds rows while i is below 500, giving K-1 to K-500.
void write_old_database(const std::filesystem::path& path)
{
    SQLite::Database db(from_path(path), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE);
    db.exec("CREATE TABLE schema_version (version TEXT); INSERT INTO schema_version VALUES ('0.9');"
            "CREATE TABLE customers (customer_id TEXT, name TEXT)");
    execute(db,
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)"
        " INSERT INTO customers SELECT 'K-' || i, 'Kunde ' || i FROM n",
        {OLD_CUSTOMERS});
}

void save_customer(const std::filesystem::path& path, int number)
{
    auto db = open_connection(path, Access::write);
    // Customer and journal entry belong to one transaction; expect_sound relies on finding both or
    // neither.
    SQLite::Transaction transaction(db);
    execute(db, "INSERT INTO customers (name) VALUES (?)", {std::string(3000, 'x')});
    append_change_journal_entry(db, "customers", std::to_string(number), "UPSERT");
    transaction.commit();
}

void expect_sound(const std::filesystem::path& path, const char* what)
{
    // Opened for writing, so that SQLite can recover what the kill left in the log. Names of 3000
    // characters mark the rows of save_customer. An ASSERT here ends only this function, so the
    // caller has to ask HasFatalFailure.
    auto db = open_connection(path, Access::write);
    ASSERT_EQ(query_value(db, "PRAGMA integrity_check"), "ok") << what;
    ASSERT_EQ(query_value(db, "SELECT count(*) FROM customers WHERE length(name) = 3000"),
        query_value(db, "SELECT count(*) FROM change_journal"))
        << what;
}

// The child of the next test: writes until it is killed.
TEST(Crash, DISABLED_Writer)
{
    const auto folder = to_path(platform::environment(FOLDER_VARIABLE));
    // Has no end; the time limit of the parent is the normal way out. The prefix DISABLED_ keeps
    // an ordinary test run from entering it.
    for (int round = 1;; ++round) {
        ensure_schema(folder / "local.db");
        save_customer(folder / "local.db", round);
        // The file may have survived an earlier kill, so creation is for the first time only and
        // later rounds open what is there.
        if (std::filesystem::exists(folder / "shared.db"))
            ensure_schema(folder / "shared.db", Journal::shared);
        else
            create_shared_database(folder / "shared.db");
        save_customer(folder / "shared.db", round);
        copy_database(folder / "local.db", folder / "copy.db");
        // put_in_place uses up its source, so next.db is made anew in each round.
        copy_database(folder / "shared.db", folder / "next.db");
        put_in_place(folder / "next.db", folder / "replaced.db");
        write_json_file(folder / "settings.json", {{"round", round}, {"text", std::string(20000, 'x')}});
        if (std::filesystem::exists(folder / "old.db"))
            ensure_schema(folder / "old.db");
    }
}

TEST(Crash, LeavesEveryFileReadableAtAnyMoment)
{
    const test::TemporaryAppData data;
    const auto folder = data.scratch();
    // The fixed seed gives the same series of time limits in each run. The moment of the kill
    // still varies with the speed of the machine.
    std::mt19937 random(7);
    std::uniform_int_distribution<int> milliseconds(15, 120);
    const int kills
        = static_cast<int>(parse_integer(platform::environment("ORVEDO_TEST_KILLS")).value_or(50));
    for (int kill = 0; kill < kills; ++kill) {
        // Kills 0, 4, 8 and so on begin with an empty folder and an old database; the three after
        // each go on with what is there. The default of 50 kills gives 13 fresh starts.
        if (kill % 4 == 0) {
            for (const auto& entry : std::filesystem::directory_iterator(folder))
                std::filesystem::remove(entry.path());
            write_old_database(folder / "old.db");
        }
        const auto result = platform::run_child({
            .arguments = {from_path(platform::executable_path()), "--gtest_also_run_disabled_tests",
                "--gtest_filter=Crash.DISABLED_Writer"},
            .environment = {{FOLDER_VARIABLE, from_path(folder)}},
            .time_limit = std::chrono::milliseconds(milliseconds(random)),
        });
        // A child that ended before its time has failed by itself, so its output is shown.
        ASSERT_TRUE(result.timed_out) << result.output << result.errors;

        for (const char* name : {"local.db", "shared.db", "copy.db", "replaced.db"}) {
            const auto path = folder / name;
            // An early kill can come before this file was first written.
            if (!std::filesystem::exists(path))
                continue;
            ensure_schema(path, std::string_view(name) == "shared.db" ? Journal::shared : Journal::local);
            expect_sound(path, name);
        }
        // Either a whole file or none; half-written JSON is a failure.
        const auto settings = read_json_file(folder / "settings.json");
        EXPECT_TRUE(settings.ok() || settings.status == JsonFile::Status::missing) << settings.error;

        // Whether the upgrade was finished, interrupted or never begun, all 500 numbers must be
        // there.
        auto old = open_connection(folder / "old.db", Access::write);
        ASSERT_EQ(query_value(old, "SELECT count(DISTINCT customer_id) FROM customers"), OLD_CUSTOMERS);
        if (HasFatalFailure())
            return;
    }
}

}
}
