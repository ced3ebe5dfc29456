#include "ui/multiuser/team_session.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "platform/process.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <thread>

// Several workstations on one share: processes of their own with the classes that the window uses. They log
// in, ask for the right to write or take it by force, save, and are killed at any moment.
namespace orvedo::ui {

constexpr const char* FOLDER = "ORVEDO_TEST_TEAM_FOLDER";
constexpr const char* NAME = "ORVEDO_TEST_TEAM_NAME";
constexpr const char* PASSWORD = "geheim-genug";

TEST(TeamTrial, DISABLED_Workstation)
{
    const test::TemporaryAppData own_data;
    const auto folder = to_path(platform::environment(FOLDER));
    const auto name = platform::environment(NAME);
    RuntimeBackends backends;
    TeamSession team(backends);
    backends.load_mode({.enabled = true, .db_path = from_path(folder / "team.db"), .mode = SHARED_TEAM});
    backends.reconnect();
    team.open();
    if (!team.log_in("petra", PASSWORD).ok)
        return;
    std::ofstream saved(folder / (name + ".log"), std::ios::app);
    std::mt19937 random(std::random_device{}());
    for (int number = 0;; ++number) {
        if (backends.mode()->shared_db_read_only && !team.request_write().ok
            && (random() % 4 != 0 || !team.force_write("Die Probe verlangt es so").ok)) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            continue;
        }
        const auto id = fmt::format("RE-{}-{}-{}", name, platform::process_id(), number);
        Json invoice
            = {{"meta", {{"doc_type", "INVOICE"}, {"status", "DRAFT"}}}, {"doc", {{"document_number", id}}}};
        try {
            backends.repositories().sales_repo()->save_document_snapshot(invoice);
            saved << id << std::endl;
        } catch (const sales::PermissionError&) {
            team.give_up_lost_write();
        } catch (const sales::SalesError&) { // the database was busy: nothing is acknowledged
        }
        if (random() % 10 == 0)
            team.release_write();
    }
}

TEST(TeamTrial, EveryDocumentReportedAsSavedIsThereOnce)
{
    constexpr int WORKSTATIONS = 3;
    const test::TemporaryAppData data;
    const auto folder = data.scratch() / "share";
    const auto db_path = folder / "team.db";
    database::create_shared_database(db_path);
    shared_db::UserService(db_path).create_first_admin("petra", "Petra", PASSWORD);

    const auto kills = parse_integer(platform::environment("ORVEDO_TEST_KILLS")).value_or(2);
    std::vector<std::thread> workstations;
    for (int workstation = 0; workstation < WORKSTATIONS; ++workstation)
        workstations.emplace_back([&, workstation] {
            std::mt19937 random(workstation);
            for (int kill = 0; kill < kills; ++kill)
                platform::run_child({
                    .arguments = {from_path(platform::executable_path()), "--gtest_also_run_disabled_tests",
                        "--gtest_filter=TeamTrial.DISABLED_Workstation"},
                    .environment = {{FOLDER, from_path(folder)}, {NAME, std::to_string(workstation)}},
                    .time_limit = std::chrono::milliseconds(1500 + random() % 1500),
                });
        });
    for (auto& workstation : workstations)
        workstation.join();

    auto db = database::open_connection(db_path, database::Access::write_shared);
    EXPECT_EQ(database::query_value(db, "PRAGMA integrity_check"), "ok");
    std::multiset<std::string> stored;
    for (const Json& row : database::query(db, "SELECT doc_id FROM snapshots"))
        stored.insert(text_at(row, "doc_id"));
    size_t reported = 0;
    for (int workstation = 0; workstation < WORKSTATIONS; ++workstation) {
        const auto log = folder / (std::to_string(workstation) + ".log");
        if (!std::filesystem::exists(log))
            continue;
        auto lines = split(test::read_text(log), "\n");
        lines.pop_back(); // the kill may have cut it off
        for (const auto& id : lines) {
            ++reported;
            EXPECT_EQ(stored.count(id), 1u) << id;
        }
    }
    EXPECT_GT(reported, 0u);
}

}
