/*
 * Measures the workflow and archive views over a database of 100,000 final invoices in a temporary
 * folder. The database is built once, on the first call of office(), and shared by all
 * measurements, which read from it. The workflow is split into steps: reading the stock, building
 * rows from a stock already read, and filtering before building. The archive is measured as one
 * call.
 */
#include "database/connection.h"
#include "foundation/hash.h"
#include "foundation/paths.h"
#include "platform/memory.h"
#include "ui/archive/archive_rows.h"
#include "ui/workflow/workflow_rows.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <fmt/format.h>

namespace {

using namespace orvedo;
using namespace orvedo::ui;

constexpr int INVOICES = 100'000;

// The folder goes with all its contents when the object is destroyed.
struct Folder {
    ~Folder() { std::filesystem::remove_all(path); }
    std::filesystem::path path = std::filesystem::temp_directory_path() / ("orvedo-bench-" + random_uuid());
};

struct Office {
    Office()
    {
        platform::keep_freed_memory();
        ::setenv("LOCALAPPDATA", folder.path.c_str(), 1);
        // Gets no path of its own, so LOCALAPPDATA must already name the temporary folder. Store
        // and connection then take their path from it.
        repository = std::make_unique<sales::SalesRepository>();
        store = std::make_unique<database::SQLiteStore>(repository->db_path());
        auto db = database::open_connection(repository->db_path(), database::Access::write);
        // One transaction for all rows; otherwise SQLite would commit each insert by itself.
        // Without the commit at the end, the destructor rolls everything back.
        SQLite::Transaction transaction(db);
        // The second value serves as doc_id and document_number, the third as both timestamps.
        SQLite::Statement insert(db,
            "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, customer_name,"
            " customer_number, date_issue, due_date, currency, subtotal, tax_total, gross_total, amount_due,"
            " type_code, variant, deducted, payload_json, created_at, updated_at)"
            " VALUES (?1, 'INVOICE', ?2, ?2, 'FINAL', 'Müller & Söhne GmbH', 'K-1007', '2026-03-01',"
            " '2026-03-15', 'EUR', 155.0, 29.45, 184.45, 184.45, '380', 'STANDARD', '', '{}', ?3, ?3)");
        for (int number = 0; number < INVOICES; ++number) {
            insert.reset();
            // Minutes and seconds follow from the number: 3725 gives 10:02:05. After 3600 invoices
            // the times repeat, so many rows share one.
            database::bind_values(insert,
                {random_uuid(), fmt::format("RE-2026-{:06}", number),
                    fmt::format("2026-03-01T10:{:02}:{:02}", number / 60 % 60, number % 60)});
            insert.exec();
        }
        transaction.commit();
    }

    // Declared first and so destroyed last: the files are removed after store and repository are
    // gone.
    Folder folder;
    std::unique_ptr<sales::SalesRepository> repository;
    std::unique_ptr<database::SQLiteStore> store;
};

const Office& office()
{
    static const Office office;
    return office;
}

void read_workflow(benchmark::State& state)
{
    const auto& [folder, repository, store] = office();
    for (auto _ : state)
        benchmark::DoNotOptimize(read_stock(*repository, store.get()));
}
BENCHMARK(read_workflow)->Unit(benchmark::kMillisecond);

void show_workflow(benchmark::State& state)
{
    // Read before the loop, so building the rows is timed without the database.
    const auto stock = read_stock(*office().repository, office().store.get());
    for (auto _ : state)
        benchmark::DoNotOptimize(build_rows(stock.documents, stock.marks, stock.invoices));
}
BENCHMARK(show_workflow)->Unit(benchmark::kMillisecond);

// A key in the search, or the next visit of the tab: nothing is read from the database.
void search_workflow(benchmark::State& state)
{
    // The term occurs in RE-2026-099900 to RE-2026-099999, 100 of the 100,000 numbers. Filtering
    // runs in the loop and counts.
    const auto stock = read_stock(*office().repository, office().store.get());
    for (auto _ : state)
        benchmark::DoNotOptimize(build_rows(
            keep_fitting(stock, {.archive = {.search = "2026-0999"}}), stock.marks, stock.invoices));
}
BENCHMARK(search_workflow)->Unit(benchmark::kMillisecond);

void show_archive(benchmark::State& state)
{
    // Nothing is prepared ahead, unlike in show_workflow: each pass hands over the repository and
    // the store again.
    for (auto _ : state)
        benchmark::DoNotOptimize(read_archive(*office().repository, office().store.get(), nullptr, {}));
}
BENCHMARK(show_archive)->Unit(benchmark::kMillisecond);

}
