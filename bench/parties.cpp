/*
 * Measures the import of 10,000 contacts from a CSV file against bare inserts of the same
 * customers. customer() supplies the contacts for both, so the data is the same. Each pass starts
 * with a new, empty store that is set up while the clock stands. The bare side writes customer,
 * journal and audit rows in one transaction; the import side goes through preview and execution
 * and stops the process if any contact is missing.
 */
#include "database/store_sql.h"
#include "foundation/files/csv.h"
#include "foundation/paths.h"
#include "parties/contact_import.h"
#include "platform/file.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <fmt/format.h>

namespace {

using namespace orvedo;
using namespace orvedo::parties;

constexpr int CONTACTS = 10'000;

struct EmptyStore {
    EmptyStore()
    {
        folder = std::filesystem::temp_directory_path() / "orvedo-bench-parties";
        // The name is fixed, so a run that ended early, as by the abort below, may have left its
        // folder behind. Old customers would turn the new ones into duplicates.
        std::filesystem::remove_all(folder);
        store = std::make_shared<database::SQLiteStore>(folder / "orvedo.db");
    }
    ~EmptyStore() { std::filesystem::remove_all(folder); }

    std::filesystem::path folder;
    std::shared_ptr<database::SQLiteStore> store;
};

// The number makes customer number, name and email unique; the rest is the same for all. Postcode
// and zip carry the same value.
Customer customer(int number)
{
    return {.customer_number = fmt::format("K-{}", number),
        .name = fmt::format("Müller & Söhne {} GmbH", number),
        .street = "Gänsweg 3",
        .postcode = "01067",
        .city = "Dresden",
        .email = fmt::format("info{}@mueller.de", number),
        .phone = "0351 123",
        .zip = "01067"};
}

// What the database needs for the same rows: each customer with its entries in the journal and in the audit
// trail. The import may take five times as long.
void write_bare_rows(benchmark::State& state)
{
    std::string columns;
    std::string places;
    // Column names and placeholders grow together in the order of customer_columns(). Each ends
    // with a comma because the two timestamps follow in the statement. The values below are
    // collected in the same order, which is what puts them into the right columns.
    for (const auto& field : customer_columns()) {
        columns += std::string(field.name) + ", ";
        places += "?, ";
    }
    for (auto _ : state) {
        state.PauseTiming();
        const EmptyStore empty;
        state.ResumeTiming();
        // All 30,000 rows go into one transaction, so the commit counts once for each pass.
        database::in_transaction(*empty.store, [&](SQLite::Database& db) {
            SQLite::Statement insert(db,
                fmt::format("INSERT INTO customers ({} created_at, updated_at) VALUES ({}"
                            " datetime('now'), datetime('now'))",
                    columns, places));
            SQLite::Statement journal(db,
                "INSERT INTO change_journal (domain, entity_id, operation, changed_at_utc)"
                " VALUES ('customers', ?, 'UPSERT', '2026-01-31T10:00:00Z')");
            SQLite::Statement audit(db,
                "INSERT INTO audit_events (ts_utc, action, entity, entity_id, host, os_user, details_json)"
                " VALUES ('2026-01-31T10:00:00Z', 'masterdata_customer_created', 'customer', ?, 'host', "
                "'user', ?)");
            // Adjacent literals join into one JSON text. It is constant, so building it does not
            // count for each customer; field_count matches the ten names listed.
            const std::string details = R"({"entity": "customer", "field_count": 10, "field_names": ["city",)"
                                        R"("country", "country_code", "customer_number", "email", "name",)"
                                        R"("phone", "postcode", "street", "zip"]})";
            for (int number = 0; number < CONTACTS; ++number) {
                const auto row = customer(number);
                database::Values values;
                for (const auto& field : customer_columns())
                    values.push_back(text_or_null(row.*field.member));
                database::bind_values(insert, values);
                database::bind_values(journal, {row.customer_number});
                database::bind_values(audit, {row.customer_number, details});
                // A statement has to be reset after running before new values can be bound to it
                // for the next customer.
                for (auto* statement : {&insert, &journal, &audit}) {
                    statement->exec();
                    statement->reset();
                }
            }
        });
    }
}
BENCHMARK(write_bare_rows)->Unit(benchmark::kMillisecond);

void import_contacts(benchmark::State& state)
{
    // Ten headings, and each row below has to supply ten values in this order. The two empty ones
    // stand for USt-ID and Steuernummer.
    std::string csv = "Kundennummer;Name;Straße;PLZ;Ort;Land;USt-ID;Steuernummer;E-Mail;Telefon\r\n";
    for (int number = 0; number < CONTACTS; ++number) {
        const auto row = customer(number);
        append_csv_row(csv,
            {row.customer_number, row.name, row.street, row.zip, row.city, row.country, "", "", row.email,
                row.phone});
    }
    for (auto _ : state) {
        state.PauseTiming();
        const EmptyStore empty;
        const auto path = empty.folder / "kunden.csv";
        // The text is built once, but each new folder needs its file again, written before the
        // clock runs.
        platform::write_file_atomic(path, csv);
        const ContactsImportService service(empty.store);
        state.ResumeTiming();
        // Preview and execution are timed together, as the second works on the result of the
        // first.
        auto preview = service.build_preview({.file_path = path.string()});
        // The store is empty and the numbers K-0 to K-9999 differ, so there is nothing to skip and
        // all must be created. A smaller count would mean a time for less work, so the process
        // ends rather than report it.
        if (service.execute_import(preview, DuplicateStrategy::skip).created != CONTACTS)
            std::abort();
    }
}
BENCHMARK(import_contacts)->Unit(benchmark::kMillisecond);

}
