// The tab "Kontakte" with 10,000 contacts and 100,000 invoices, a third of them from before their customer
// got another number and name. The figures may take twice as long as the list of invoices that they are made
// of, a key in the search 50 ms.
#include "database/connection.h"
#include "foundation/hash.h"
#include "platform/memory.h"
#include "sales/store/sales_repository.h"
#include "ui/contacts/contact_rows.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <fmt/format.h>

namespace {

using namespace orvedo;

// The invoices are spread evenly, which gives each contact 100,000 / 10,000 = 10 of them.
constexpr int CONTACTS = 10'000;
constexpr int INVOICES = 100'000;

// A filled data folder with a repository and a store on the same database file. The folder's name
// is set by its initialiser before the constructor's body runs, so LOCALAPPDATA can be set first.
struct Business {
    Business()
    {
        platform::keep_freed_memory();
        ::setenv("LOCALAPPDATA", folder.c_str(), 1);
        // Made after LOCALAPPDATA names the folder, because the path of the database comes from
        // here and the store opens the same file.
        repository = std::make_unique<sales::SalesRepository>();
        store = std::make_unique<database::SQLiteStore>(repository->db_path());
        auto db = store->conn();
        SQLite::Transaction transaction(db);
        // Counts i from 0 to 9,999. Both 7919 and 100003 are prime, so the names are scattered but
        // distinct: contact 1 is "Kunde 7919", contact 13 "Kunde 2944". Where i divides by 3 the
        // contact gets a former number and name, as 6 gets A-6; for others iif() yields NULL.
        database::execute(db,
            "WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ?1 - 1)"
            " INSERT INTO customers (customer_number, name, street, zip, city, country, email, is_deleted,"
            " former_numbers, former_names)"
            " SELECT 'K-' || i, 'Kunde ' || (i * 7919 % 100003), 'Hauptstraße 5', '01067', 'Dresden', 'DE',"
            " 'post' || i || '@kunde.de', 0, iif(i % 3, NULL, 'A-' || i), iif(i % 3, NULL, 'Kunde') FROM n",
            {CONTACTS});
        // Invoice i belongs to contact i % 10,000. Number 10,006 belongs to contact 6, which
        // divides by 3, so its column holds the former A-6 while its payload holds K-6; number
        // 10,007 has K-7 in both. The parentheses around i % ?2 are needed because || binds
        // tighter than % in SQLite.
        database::execute(db,
            "WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ?1 - 1)"
            " INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, customer_name,"
            " customer_number, date_issue, due_date, currency, gross_total, amount_due, deducted,"
            " payload_json, created_at, updated_at)"
            " SELECT 's' || i, 'INVOICE', 'RE-' || i, 'RE-' || i, 'FINAL', 'Kunde',"
            " iif(i % ?2 % 3, 'K-', 'A-') || (i % ?2),"
            " '2026-03-01', '2026-03-15', 'EUR', 184.45, 184.45, '',"
            " '{\"meta\": {\"doc_type\": \"INVOICE\"}, \"buyer\": {\"customer_number\": \"K-' || (i % ?2) ||"
            " '\"}, \"amounts\": {\"total_gross\": 184.45}}',"
            " '2026-03-01T10:00:00', '2026-03-01T10:00:00' FROM n",
            {INVOICES, CONTACTS});
        transaction.commit();
    }
    ~Business() { std::filesystem::remove_all(folder); }

    std::filesystem::path folder = std::filesystem::temp_directory_path() / ("orvedo-bench-" + random_uuid());
    std::unique_ptr<sales::SalesRepository> repository;
    std::unique_ptr<database::SQLiteStore> store;
};

// Filled at the first call and then shared by the cases of this benchmark.
const Business& business()
{
    static const Business business;
    return business;
}

void list_invoices(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(business().repository->list_invoices_for_archive());
}
BENCHMARK(list_invoices)->Unit(benchmark::kMillisecond);

void read_figures(benchmark::State& state)
{
    for (auto _ : state)
        if (ui::read_contact_figures(*business().store, *business().repository, {}).customers.size()
            != CONTACTS)
            std::abort();
}
BENCHMARK(read_figures)->Unit(benchmark::kMillisecond);

// On the window's thread, after each reload.
void build_rows(benchmark::State& state)
{
    // Contacts and figures are read before the loop, which leaves just the building of the rows to
    // be timed.
    const auto contacts = ui::read_contacts(*business().store, "Aktiv").contacts;
    const auto figures = ui::read_contact_figures(*business().store, *business().repository, {});
    for (auto _ : state)
        benchmark::DoNotOptimize(ui::build_contact_rows(contacts, {}, &figures));
}
BENCHMARK(build_rows)->Unit(benchmark::kMillisecond);

void search_contacts(benchmark::State& state)
{
    const auto contacts = ui::read_contacts(*business().store, "Aktiv").contacts;
    // One round checks this view against all 10,000 contacts, the work of one key in the search
    // field.
    const ui::ContactsSavedView view{.type = "Kunden", .search = "kunde 99"};
    for (auto _ : state)
        for (const auto& contact : contacts)
            benchmark::DoNotOptimize(ui::shows(view, contact, nullptr));
}
BENCHMARK(search_contacts)->Unit(benchmark::kMillisecond);

}
