// The document store against the same statements through the bare SQLite interface. It may take at most half
// as long again, and the schema gate at most 2 ms on a file that is up to date.
#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/hash.h"
#include "foundation/safe_path.h"
#include "parties/customers.h"
#include "platform/memory.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

namespace orvedo::database {
namespace {

// Also the last number of the recursive insert, so the customers run from K-1 to K-100000 and the
// K-4711 looked up below exists.
constexpr int CUSTOMERS = 100000;
constexpr const char* FIND = "SELECT * FROM customers WHERE customer_number = ?";
constexpr const char* LIST = "SELECT * FROM customers WHERE COALESCE(is_deleted, 0) = 0 ORDER BY name";
// The unary plus turns the name into an expression, which keeps SQLite from taking the order out
// of an index on that column: it has to sort. The id decides between equal names.
constexpr const char* NAMES = "SELECT customer_number, id, name, city, street FROM customers WHERE "
                              "COALESCE(is_deleted, 0) = 0 ORDER BY +name, id";
// A repeated key changes its row instead of adding one, so the table does not grow with the number
// of passes.
constexpr const char* SET = "INSERT INTO settings (key, value) VALUES (?, ?)"
                            " ON CONFLICT(key) DO UPDATE SET value = excluded.value";

// One database with many customers for all measurements.
class Fixture {
public:
    static const std::filesystem::path& db_path()
    {
        // Built by the first call and destroyed at the end of the process, so whichever
        // measurement comes first pays for the rows.
        static const Fixture fixture;
        return fixture.path_;
    }

private:
    Fixture() : path_(std::filesystem::temp_directory_path() / ("orvedo-bench-" + random_uuid() + ".db"))
    {
        platform::keep_freed_memory();
        // The table has to exist before the connection below fills it.
        ensure_schema(path_);
        auto db = open_connection(path_, Access::write);
        // Counts i from 1 up to the bound value inside SQLite. As 100003 is prime, no two names
        // are equal, and they come in scattered order: i = 1 gives Kunde 7919, i = 13 gives 102947
        // % 100003, Kunde 2944. Sorting by name therefore has real work to do.
        execute(db,
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)"
            " INSERT INTO customers (customer_number, name, street, postcode, city)"
            " SELECT 'K-' || i, 'Kunde ' || (i * 7919 % 100003), 'Hauptstraße ' || i, '01067', 'Dresden' "
            "FROM n",
            {CUSTOMERS});
    }
    ~Fixture()
    {
        // The empty ending is the database itself, the others are what SQLite keeps beside it in
        // WAL mode. Removing a file that does not exist is no error.
        for (const char* ending : {"", "-wal", "-shm"})
            std::filesystem::remove(path_.string() + ending);
    }

    std::filesystem::path path_;
};

// The bare interface, as little around it as possible.
template <class Bind>
int run_bare(const char* sql, Bind&& bind)
{
    // Each call opens a connection of its own and closes it again, so opening, preparing and
    // closing are part of the time.
    sqlite3* db = nullptr;
    sqlite3_open_v2(Fixture::db_path().c_str(), &db, SQLITE_OPEN_READWRITE, nullptr);
    sqlite3_exec(db, "PRAGMA foreign_keys=ON", nullptr, nullptr, nullptr);
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(db, sql, -1, &statement, nullptr);
    // Has to come between prepare and the first step: SQLite refuses to bind to a statement that
    // is already running.
    bind(statement);
    int rows = 0;
    // The texts are copied because SQLite's pointers last no longer than the next step. It also
    // gives the bare side records to build, not just rows to step over.
    std::vector<std::vector<std::string>> records;
    while (sqlite3_step(statement) == SQLITE_ROW) {
        auto& record = records.emplace_back();
        for (int column = 0; column < sqlite3_column_count(statement); ++column) {
            // Numbers come back as text as well. NULL gives a null pointer, which becomes an empty
            // string here.
            const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
            record.emplace_back(text ? text : "");
        }
        ++rows;
    }
    // Before the close, as sqlite3_close refuses a connection that still has open statements.
    sqlite3_finalize(statement);
    sqlite3_close(db);
    return rows;
}

void find_bare(benchmark::State& state)
{
    Fixture::db_path(); // its creation is not measured
    for (auto _ : state)
        benchmark::DoNotOptimize(run_bare(
            FIND, [](sqlite3_stmt* row) { sqlite3_bind_text(row, 1, "K-4711", -1, SQLITE_STATIC); }));
}

void find_customer(benchmark::State& state)
{
    // Store and customers are made once, so the loop holds just the lookup.
    const SQLiteStore store(Fixture::db_path());
    const parties::Customers customers(store);
    for (auto _ : state)
        benchmark::DoNotOptimize(customers.find_customer("K-4711"));
}

void write_bare(benchmark::State& state)
{
    Fixture::db_path();
    int value = 0; // another one each time, or nothing is written
    for (auto _ : state)
        run_bare(SET, [text = std::to_string(++value)](sqlite3_stmt* row) {
            // A literal outlives the statement, so SQLite may keep the pointer. The value below
            // belongs to the lambda, so SQLite is told to take a copy.
            sqlite3_bind_text(row, 1, "language", -1, SQLITE_STATIC);
            sqlite3_bind_text(row, 2, text.c_str(), -1, SQLITE_TRANSIENT);
        });
}

void write_setting(benchmark::State& state)
{
    SQLiteStore store(Fixture::db_path());
    // Counts down to -1, -2 and so on, while write_bare stores 1, 2 and so on under the same key.
    // The values of the two therefore do not meet.
    int value = 0;
    for (auto _ : state)
        store.set_setting("language", std::to_string(--value));
}

void list_bare(benchmark::State& state)
{
    // This statement has no parameter, so there is nothing to bind.
    for (auto _ : state)
        benchmark::DoNotOptimize(run_bare(LIST, [](sqlite3_stmt*) {}));
}

void list_customers(benchmark::State& state)
{
    const SQLiteStore store(Fixture::db_path());
    const parties::Customers customers(store);
    for (auto _ : state)
        benchmark::DoNotOptimize(customers.list_customers());
}

void names_bare(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(run_bare(NAMES, [](sqlite3_stmt*) {}));
}

void list_customer_names(benchmark::State& state)
{
    const SQLiteStore store(Fixture::db_path());
    const parties::Customers customers(store);
    for (auto _ : state)
        benchmark::DoNotOptimize(customers.list_customer_names());
}

void query_names(benchmark::State& state)
{
    for (auto _ : state) {
        // Opened within the loop because run_bare does so too. With the same statement as
        // names_bare, the difference is the cost of open_connection and query.
        auto db = open_connection(Fixture::db_path(), Access::read);
        benchmark::DoNotOptimize(query(db, NAMES));
    }
}

void schema_gate_again(benchmark::State& state)
{
    // The Fixture has already put this file through the gate in the same process, so this is the
    // repeated call.
    for (auto _ : state)
        ensure_schema(Fixture::db_path());
}

// The first look of a process: the file has been copied, so it is not known yet.
void schema_gate_first_look(benchmark::State& state)
{
    const auto copy = std::filesystem::path(Fixture::db_path().string() + ".copy");
    for (auto _ : state) {
        state.PauseTiming();
        // A fresh copy for each pass, made while the clock stands, since copying all customers
        // would outweigh the gate.
        copy_database(Fixture::db_path(), copy);
        state.ResumeTiming();
        ensure_schema(copy, Journal::shared);
    }
    std::filesystem::remove(copy);
}

BENCHMARK(find_bare)->Unit(benchmark::kMicrosecond);
BENCHMARK(find_customer)->Unit(benchmark::kMicrosecond);
BENCHMARK(write_bare)->Unit(benchmark::kMicrosecond);
BENCHMARK(write_setting)->Unit(benchmark::kMicrosecond);
BENCHMARK(list_bare)->Unit(benchmark::kMillisecond);
BENCHMARK(list_customers)->Unit(benchmark::kMillisecond);
BENCHMARK(names_bare)->Unit(benchmark::kMillisecond);
BENCHMARK(list_customer_names)->Unit(benchmark::kMillisecond);
BENCHMARK(query_names)->Unit(benchmark::kMillisecond);
BENCHMARK(schema_gate_again)->Unit(benchmark::kMicrosecond);
// The library picks its number of passes by measured time and would not see the paused copying. A
// fixed count bounds the real duration.
BENCHMARK(schema_gate_first_look)->Unit(benchmark::kMillisecond)->Iterations(20);

}
}
