/*
 * Measures importing bank bookings, listing bookings and invoices, and proposing matches between
 * them. Each measurement works on a Books object, a temporary database with one account and a
 * chosen number of invoices and bookings. Those that write build their own; those that read share
 * full_books() or small_books(), built on first use. Beside the larger operations stand plain
 * counterparts, such as bare inserts or a bare query on the same data, which show how much the
 * database itself takes.
 */
#include "database/rows.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/statement_import.h"
#include "finance/matching/bank_matching.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "platform/file.h"
#include "platform/memory.h"
#include "sales/store/sales_repository.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <fmt/format.h>

namespace {

using namespace orvedo;
using namespace orvedo::finance;

// Removes the folder and its contents at the end of its life.
struct TemporaryFolder {
    ~TemporaryFolder() { std::filesystem::remove_all(path); }
    std::filesystem::path path = std::filesystem::temp_directory_path() / ("orvedo-bench-" + random_uuid());
};

// A database with an account, that many invoices and that many bookings, of which a tenth names an invoice.
struct Books {
    Books(int invoices, int bookings)
    {
        platform::keep_freed_memory();
        ::setenv("LOCALAPPDATA", folder.path.c_str(), 1);
        // Takes its location from the environment, so LOCALAPPDATA has to be set before. The store
        // then opens the same file.
        repository = std::make_unique<sales::SalesRepository>();
        store = std::make_unique<database::SQLiteStore>(repository->db_path());
        // Comes before the transaction is opened, and its id goes into each booking below.
        account = BankImports(*store).upsert_bank_profile({{"profile_name", "Giro"}});
        auto db = store->conn();
        SQLite::Transaction transaction(db);
        // The third value fills gross_total and amount_due alike, so these invoices are open in
        // full.
        SQLite::Statement invoice(db,
            "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, customer_name,"
            " customer_number, date_issue, due_date, currency, gross_total, amount_due, deducted,"
            " payload_json, created_at, updated_at) VALUES (?1, 'INVOICE', ?2, ?2, 'FINAL',"
            " 'Müller & Söhne GmbH', 'K-1007', '2026-03-01', '2026-03-15', 'EUR', ?3, ?3, '', '{}',"
            " '2026-03-01', '2026-03-01')");
        for (int number = 0; number < invoices; ++number) {
            invoice.reset();
            // Amounts run from 100 to 599 and then repeat: invoices 7 and 507 both have 107. With
            // 10,000 invoices, 20 share each amount, so an amount alone does not identify an
            // invoice.
            database::bind_values(
                invoice, {random_uuid(), fmt::format("RE-2026-{:06}", number), 100.0 + number % 500});
            invoice.exec();
        }
        // The running number serves as tx_uid and as fingerprint, so no two bookings of one Books
        // share them.
        SQLite::Statement booking(db,
            "INSERT INTO bank_transactions (bank_profile_id, tx_uid, tx_fingerprint, booking_date, amount,"
            " currency, direction, counterparty_name, purpose, refs_json) VALUES (?1, ?2, ?2, '2026-03-20', "
            "?3,"
            " 'EUR', 'CREDIT', 'Kunde GmbH', ?4, ?5)");
        // The doubled braces are fmt's way of writing single ones; the result is a JSON object
        // with a text of 300 characters.
        const auto refs = fmt::format(R"({{"purpose_text_raw": "{}"}})", std::string(300, 'x'));
        for (int number = 0; number < bookings; ++number) {
            booking.reset();
            // Booking 7 carries 107 and "Rechnung RE 2026 000007 danke": the amount of invoice
            // RE-2026-000007 and its number, but with spaces in place of the hyphens. An exact
            // text comparison would not find it.
            database::bind_values(booking,
                {account, std::to_string(number), 100.0 + number % 500,
                    fmt::format("Rechnung RE 2026 {:06} danke", number), refs});
            booking.exec();
        }
        transaction.commit();
    }

    // First member, so destroyed last, after the store and the repository that use files in it.
    TemporaryFolder folder;
    std::unique_ptr<sales::SalesRepository> repository;
    std::unique_ptr<database::SQLiteStore> store;
    long long account = 0;
};

// A month of its own for each variant, as banks deliver them.
std::string statement_with(int bookings, int variant)
{
    std::string csv = "Buchungstag;Name;Verwendungszweck;Betrag\n";
    // The variant is the month, so it must stay between 1 and 12; days end at 28 and exist in each
    // month. For variant 2, number 30 gives "03.02.2026;Kunde 30;Zahlung 2-30;40,30". Variant and
    // number in the purpose keep all rows apart, within a file and between files.
    for (int number = 0; number < bookings; ++number)
        csv += fmt::format("{:02}.{:02}.2026;Kunde {};Zahlung {}-{};{},{:02}\n", 1 + number % 28, variant,
            number % 500, variant, number, 10 + number % 900, number % 100);
    return csv;
}

void import_10000_bookings(benchmark::State& state)
{
    const Books books(0, 0);
    const auto file = books.folder.path / "konto.csv";
    int variant = 0;
    for (auto _ : state) {
        // Making and writing the file does not count. Reading it does, as part of the import.
        state.PauseTiming();
        platform::write_file_atomic(file, statement_with(10000, ++variant));
        state.ResumeTiming();
        benchmark::DoNotOptimize(BankImportService(*books.store).import_file(file, books.account));
    }
}
// Five passes in one call use the months 1 to 5, which keeps the dates valid.
BENCHMARK(import_10000_bookings)->Unit(benchmark::kMillisecond)->Iterations(5);

// The same rows without any of the import's work.
void insert_10000_bookings(benchmark::State& state)
{
    // Its bookings are the pattern that each pass inserts again.
    const Books books(0, 10000);
    // Nine columns, to which both statements append tx_fingerprint as the tenth. It has to stay
    // last, because the loop changes the last value of the row.
    const auto columns
        = "bank_profile_id, tx_uid, booking_date, amount, currency, direction, counterparty_name,"
          " purpose, refs_json";
    int variant = 0;
    auto db = books.store->conn();
    const auto rows = database::query(
        db, fmt::format("SELECT {}, tx_fingerprint FROM bank_transactions LIMIT 10000", columns));
    for (auto _ : state) {
        ++variant;
        SQLite::Transaction transaction(db);
        SQLite::Statement insert(db,
            fmt::format(
                "INSERT INTO bank_transactions ({}, tx_fingerprint) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
                columns));
        for (const auto& row : rows) {
            insert.reset();
            database::Values values;
            for (const auto& value : row)
                values.push_back(value);
            // Booking 42 gets "3|42" in the third pass. The prefix sets the fingerprint apart from
            // the stored one and from those of other passes; the remaining values are repeated
            // unchanged.
            values.back() = fmt::format("{}|{}", variant, as_text(values.back()));
            database::bind_values(insert, values);
            insert.exec();
        }
        // Inside the loop, so the time includes bringing the rows to disk.
        transaction.commit();
    }
}
BENCHMARK(insert_10000_bookings)->Unit(benchmark::kMillisecond)->Iterations(5);

const Books& full_books()
{
    // Too costly to build for each measurement, and the ones that use it do not write to it.
    static const Books books(100000, 100000);
    return books;
}

void list_100000_bookings(benchmark::State& state)
{
    const auto& books = full_books();
    for (auto _ : state)
        benchmark::DoNotOptimize(list_transactions(*books.store, books.account));
}
BENCHMARK(list_100000_bookings)->Unit(benchmark::kMillisecond);

void query_100000_bookings(benchmark::State& state)
{
    const auto& books = full_books();
    for (auto _ : state) {
        // A new connection for each pass. All rows are stepped through, but just one column, the
        // purpose, is fetched, and nothing is kept: the lower bound for list_100000_bookings.
        auto db = books.store->conn();
        SQLite::Statement rows(db,
            "SELECT id, amount, booking_date, currency, counterparty_name, counterparty_iban, purpose, status"
            " FROM bank_transactions ORDER BY booking_date DESC, id DESC");
        while (rows.executeStep())
            benchmark::DoNotOptimize(rows.getColumn(6).getText());
    }
}
BENCHMARK(query_100000_bookings)->Unit(benchmark::kMillisecond);

void list_open_items(benchmark::State& state)
{
    const auto& books = full_books();
    for (auto _ : state)
        benchmark::DoNotOptimize(OpenItems(*books.store, *books.repository).list());
}
BENCHMARK(list_open_items)->Unit(benchmark::kMillisecond);

void list_invoices(benchmark::State& state)
{
    const auto& books = full_books();
    for (auto _ : state)
        benchmark::DoNotOptimize(books.repository->list_invoices_for_archive_strict());
}
BENCHMARK(list_invoices)->Unit(benchmark::kMillisecond);

const Books& small_books()
{
    // Smaller, because here payments are matched with invoices, not merely listed. All 1000
    // bookings have an invoice with the same number.
    static const Books books(10000, 1000);
    return books;
}

void propose_for_1000_payments(benchmark::State& state)
{
    const auto& books = small_books();
    // The service is made anew in each pass, so it cannot carry anything over from the pass
    // before.
    for (auto _ : state)
        benchmark::DoNotOptimize(
            BankMatchingService(*books.store, *books.repository).get_all_proposals(books.account));
}
BENCHMARK(propose_for_1000_payments)->Unit(benchmark::kMillisecond);

void read_payments_and_invoices(benchmark::State& state)
{
    const auto& books = small_books();
    for (auto _ : state) {
        // Both lists from the same books as the proposals, without any matching between them.
        benchmark::DoNotOptimize(list_transactions(*books.store, books.account));
        benchmark::DoNotOptimize(books.repository->list_invoices_for_archive_strict());
    }
}
BENCHMARK(read_payments_and_invoices)->Unit(benchmark::kMillisecond);

}
