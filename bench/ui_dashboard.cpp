// The dashboard of a large business. Its figures may take 1.5 times as long as one reading of the three lists
// of documents, what there is to do among receipts and bookings twice as long as one query of each table.
#include "database/connection.h"
#include "finance/bank/bank_imports.h"
#include "foundation/hash.h"
#include "platform/memory.h"
#include "sales/document/lifecycle.h"
#include "ui/dashboard/dashboard_figures.h"

#include <benchmark/benchmark.h>
#include <cstdlib>

namespace {

using namespace orvedo;

// Takes the number of rows for each table, so that a case can fill the part it measures and leave
// the others empty. Each case makes its own object, with its own folder, and the destructor
// removes the files.
struct Business {
    Business(int documents, int receipts, int bookings)
    {
        platform::keep_freed_memory();
        ::setenv("LOCALAPPDATA", folder.c_str(), 1);
        // LOCALAPPDATA is already set here, so the repository's path, and with it the store, lies
        // in this object's folder.
        repository = std::make_unique<sales::SalesRepository>();
        store = std::make_unique<database::SQLiteStore>(repository->db_path());
        // Created ahead of the bulk inserts because each booking refers to the profile's id.
        const auto account = finance::BankImports(*store).upsert_bank_profile({{"profile_name", "Giro"}});
        auto db = store->conn();
        SQLite::Transaction transaction(db);
        // Shared head of the three inserts: n counts from 1 up to the first bound value.
        const std::string count
            = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?1)";
        // The count yields its first row before it looks at the limit, so a limit of 0 would still
        // insert one row; hence the test before each insert. One document in 20 is FINAL, which
        // makes 5,000 of 100,000, and the rest are ARCHIVED.
        if (documents)
            database::execute(db,
                count
                    + " INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status,"
                      " customer_name, customer_number, date_issue, due_date, currency, gross_total,"
                      " amount_due, deducted, payload_json, created_at, updated_at)"
                      " SELECT 's' || i, 'INVOICE', 'RE-' || i, 'RE-' || i,"
                      " CASE WHEN i % 20 = 0 THEN 'FINAL' ELSE 'ARCHIVED' END, 'Müller & Söhne GmbH',"
                      " 'K-1007', '2026-03-01', '2026-03-15', 'EUR', 184.45, 184.45, '',"
                      " '{\"meta\": {\"doc_type\": \"INVOICE\"}, \"amounts\": {\"total_gross\": 184.45}}',"
                      " '2026-03-01', '2026-03-01' FROM n",
                {documents});
        // The receipts differ only in their id and invoice number, and the insert links them to
        // nothing.
        if (receipts)
            database::execute(db,
                count
                    + " INSERT INTO incoming_documents (id, source_type, doc_kind, vendor_name_raw, "
                      "invoice_number,"
                      " invoice_date, amount_gross, currency, created_at, updated_at)"
                      " SELECT 'b' || i, 'PDF', 'INVOICE', 'Farben Köhler', 'F-' || i, '2026-03-01', 119, "
                      "'EUR',"
                      " '2026-03-01', '2026-03-01' FROM n",
                {receipts});
        // The running number serves as uid and as fingerprint, which keeps the bookings distinct.
        // ?2 is the profile created above.
        if (bookings)
            database::execute(db,
                count
                    + " INSERT INTO bank_transactions (bank_profile_id, tx_uid, tx_fingerprint, "
                      "booking_date, amount,"
                      " currency, direction, counterparty_name, purpose, refs_json)"
                      " SELECT ?2, i, i, '2026-03-20', 100, 'EUR', 'CREDIT', 'Kunde GmbH', 'Rechnung ' || i, "
                      "'{}' FROM n",
                {bookings, account});
        transaction.commit();
    }
    ~Business() { std::filesystem::remove_all(folder); }

    // Initialised ahead of the constructor's body, which needs the name for LOCALAPPDATA.
    std::filesystem::path folder = std::filesystem::temp_directory_path() / ("orvedo-bench-" + random_uuid());
    std::unique_ptr<sales::SalesRepository> repository;
    std::unique_ptr<database::SQLiteStore> store;
};

// The yardstick for the document figures. The library may call this function several times while
// it looks for a number of rounds; each call fills a new database, but outside the loop.
void list_100000_documents(benchmark::State& state)
{
    const Business business(100'000, 0, 0);
    // One round reads three lists. The invoices hold all the rows; offers and OC documents are
    // empty.
    for (auto _ : state)
        for (const char* type :
            {sales::DocumentType::INVOICE, sales::DocumentType::OFFER, sales::DocumentType::OC})
            benchmark::DoNotOptimize(business.repository->list_documents_strict(type));
}
BENCHMARK(list_100000_documents)->Unit(benchmark::kMillisecond);

void figures_of_100000_documents(benchmark::State& state)
{
    const Business business(100'000, 0, 0);
    for (auto _ : state)
        if (ui::read_dashboard_figures(business.repository.get(), business.store.get(), {}, today())
                .documents.value()
                .invoices
            != 100'000)
            std::abort();
}
BENCHMARK(figures_of_100000_documents)->Unit(benchmark::kMillisecond);

// The yardstick for the to-dos: one plain reading of each of the two tables, over a connection
// that stays open between rounds.
void query_receipts_and_bookings(benchmark::State& state)
{
    const Business business(0, 10'000, 100'000);
    auto db = business.store->conn();
    for (auto _ : state)
        for (const char* table : {"incoming_documents", "bank_transactions"})
            benchmark::DoNotOptimize(database::query(db, std::string("SELECT * FROM ") + table));
}
BENCHMARK(query_receipts_and_bookings)->Unit(benchmark::kMillisecond);

void todos_of_receipts_and_bookings(benchmark::State& state)
{
    // Without documents there is no invoice that a booking could belong to, so each of the 100,000
    // payments has to be reported as unmatched.
    const Business business(0, 10'000, 100'000);
    for (auto _ : state) {
        const auto figures
            = ui::read_dashboard_figures(business.repository.get(), business.store.get(), {}, today());
        // The payments are compared exactly, while for the receipts it is enough that some are
        // reported.
        if (figures.unmatched_payments != 100'000 || !figures.unlinked_receipts)
            std::abort();
        // Turning the figures into to-dos is part of the measured time.
        benchmark::DoNotOptimize(ui::build_todos(figures));
    }
}
BENCHMARK(todos_of_receipts_and_bookings)->Unit(benchmark::kMillisecond);

}
