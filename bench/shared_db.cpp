// The read cache of a large shared database: the first fill, the replay of many changes, and a list. The
// fill is measured against reading the same list without a cache.
#include "database/change_journal.h"
#include "database/connection.h"
#include "database/schema_gate.h"
#include "database/write_permit.h"
#include "foundation/hash.h"
#include "platform/identity.h"
#include "shared_db/read_cache.h"
#include "shared_db/writer_lock.h"

#include <benchmark/benchmark.h>

namespace orvedo::shared_db {
namespace {

constexpr int DOCUMENTS = 100000;
constexpr int CHANGES = 1000;

// One shared database for all measurements, with documents of a usual size, and an application-data folder
// for its cache.
class Fixture {
public:
    // The first call builds the folder and the database, later calls return the path. Cases
    // therefore call it before their loop, directly or by making a service from it.
    static const std::filesystem::path& db_path()
    {
        static const Fixture fixture;
        return fixture.db_path_;
    }

private:
    Fixture()
        : folder_(std::filesystem::temp_directory_path() / ("orvedo-bench-" + random_uuid())),
          db_path_(folder_ / "team" / "orvedo.db")
    {
        // Set before a cache service exists, so that the cache is kept under the same folder and
        // is removed with it.
        platform::set_environment("LOCALAPPDATA", folder_.string());
        database::create_shared_database(db_path_);
        auto db = database::open_connection(db_path_, database::Access::write_shared);
        SQLite::Transaction transaction(db);
        // One statement counts n from 1 to DOCUMENTS and makes a row from each number. hex()
        // doubles 2500 zero bytes to 5000 characters, about 500 MB in all. Customers repeat after
        // 5000, so each has 20 documents.
        database::execute(db,
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)"
            " INSERT INTO snapshots (snapshot_id, doc_type, doc_id, status, customer_name, date_issue, "
            "due_date,"
            " currency, gross_total, payload_json, created_at, updated_at)"
            " SELECT 'v' || i, 'INVOICE', 'R-' || i, 'FINAL', 'Kunde ' || (i % 5000), '2026-01-31',"
            " '2026-02-14', 'EUR', i / 7.0, '{\"text\": \"' || hex(zeroblob(2500)) || '\"}',"
            " '2026-01-31T10:00:00', '2026-01-31T10:00:' || (i % 60) FROM n",
            {DOCUMENTS});
        transaction.commit();
    }
    ~Fixture() { std::filesystem::remove_all(folder_); }

    // Must stay in front of db_path_, which is computed from it: members are initialised in the
    // order of their declaration.
    std::filesystem::path folder_;
    std::filesystem::path db_path_;
};

// Each round rebuilds the cache of the same service, so making the service is not part of the
// figure.
void fill(benchmark::State& state)
{
    SharedCacheService cache(Fixture::db_path());
    for (auto _ : state)
        cache.rebuild_all();
}

void read_without_cache(benchmark::State& state)
{
    Fixture::db_path(); // its creation is not measured
    for (auto _ : state) {
        auto db = database::open_connection(Fixture::db_path(), database::Access::read);
        // The payload is left out, as a list does not need it. Column 2, counted from 0, is the
        // customer's name.
        SQLite::Statement rows(db,
            "SELECT doc_id, status, customer_name, date_issue, due_date, gross_total, currency, created_at, "
            "updated_at FROM snapshots WHERE doc_type = 'INVOICE'");
        while (rows.executeStep())
            benchmark::DoNotOptimize(rows.getColumn(2).getString());
    }
}

void replay_changes(benchmark::State& state)
{
    SharedCacheService cache(Fixture::db_path());
    // Brings the cache up to date first, so that a round finds just the entries it has added
    // itself.
    cache.ensure_ready();
    for (auto _ : state) {
        // Writing the journal is not measured. The inner block also closes the connection before
        // the clock runs again.
        state.PauseTiming();
        {
            auto db = database::open_connection(Fixture::db_path(), database::Access::write_shared);
            SQLite::Transaction transaction(db);
            // The ids go from R-97 to R-97000 in steps of 97. CHANGES × 97 must not exceed
            // DOCUMENTS, or entries would name documents that do not exist.
            for (int change = 1; change <= CHANGES; ++change)
                database::append_change_journal_entry(
                    db, "snapshots", "R-" + std::to_string(change * 97), "UPSERT");
            transaction.commit();
        }
        state.ResumeTiming();
        // Compares for equality, so entries left over from before the round would fail the case
        // just as missing ones would.
        if (cache.sync_from_journal() != CHANGES)
            state.SkipWithError("not every change was applied");
    }
}

void list_documents(benchmark::State& state)
{
    SharedCacheService cache(Fixture::db_path());
    cache.ensure_ready();
    // The fixture stores each document as FINAL, so this filter keeps the whole list of 100,000.
    for (auto _ : state)
        benchmark::DoNotOptimize(cache.list_cached_snapshots({.statuses = {"FINAL"}}));
}

// The call before the loop does whatever catching up is due; the timed calls then find nothing
// new, which is the cost of merely asking.
void look_for_changes(benchmark::State& state)
{
    SharedCacheService cache(Fixture::db_path());
    cache.ensure_ready();
    for (auto _ : state)
        cache.ensure_ready();
}

// Changes one document per round while holding the writer lock. The two cases built on it differ
// in the call to require_write_permit() and in nothing else.
void save(benchmark::State& state, bool ask)
{
    SharedDbLockManager writer(Fixture::db_path());
    // An error set before the loop makes the library run no rounds, so nothing is written without
    // the lock.
    if (!writer.acquire().acquired)
        state.SkipWithError("somebody else writes");
    // The permit refers to the local writer, so it has to be taken back below before this function
    // returns.
    database::set_write_permit([&](const std::filesystem::path&) { return writer.held() == Held::yes; });
    int number = 0;
    for (auto _ : state) {
        auto db = database::open_connection(Fixture::db_path(), database::Access::write_shared);
        if (ask)
            database::require_write_permit(db);
        // IMMEDIATE takes SQLite's write lock at the start of the transaction instead of at its
        // first write.
        SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
        // The counter gives a new name in each round, so the row really changes. R-4711 exists
        // because the fixture counts up to 100,000.
        database::execute(db,
            "UPDATE snapshots SET customer_name = ?, updated_at = ? WHERE doc_id = 'R-4711'",
            {"Kunde " + std::to_string(++number), "2026-02-01T10:00:00"});
        transaction.commit();
    }
    database::set_write_permit({});
    writer.release();
}

// Asking whether the lock is still held may make a save a tenth slower.
void save_unasked(benchmark::State& state)
{
    save(state, false);
}
void save_with_permit(benchmark::State& state)
{
    save(state, true);
}

// Cases run in the order of registration unless a filter leaves some out; the first one to run
// also builds the fixture, ahead of its loop.
BENCHMARK(save_unasked)->Unit(benchmark::kMicrosecond);
BENCHMARK(save_with_permit)->Unit(benchmark::kMicrosecond);
BENCHMARK(read_without_cache)->Unit(benchmark::kMillisecond);
BENCHMARK(fill)->Unit(benchmark::kMillisecond);
BENCHMARK(replay_changes)->Unit(benchmark::kMillisecond);
BENCHMARK(list_documents)->Unit(benchmark::kMillisecond);
BENCHMARK(look_for_changes)->Unit(benchmark::kMillisecond);

}
}
