// The adviser's package may take at most twice as long as the ZIP library alone with the same files, and the
// booking batch three times as long as one query that reads and parses the same invoices. Neither may need
// more memory with their number than a few kilobytes an invoice.
#include "database/connection.h"
#include "exports/datev/run.h"
#include "exports/packages/adviser_package.h"
#include "exports/runs/export_period.h"
#include "foundation/files/zip_writer.h"
#include "foundation/hash.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/settings_store.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "platform/memory.h"

#include <benchmark/benchmark.h>
#include <fmt/format.h>

namespace orvedo::exports {
namespace {

namespace fs = std::filesystem;

constexpr int BOOKED = 50'000;
constexpr int PACKED = 4'000;
// Half as many random bytes are written as hex digits, two for each: 30,000 bytes give 60,000
// characters, and the header makes it 60,008.
constexpr size_t PDF_SIZE = 60'000;

// The amounts agree with each other: 12 lines of 10.0 make 120.0, 19 percent of that is 22.8,
// together 142.8. The Fixture writes the same total into the columns of the row. Whoever changes
// the lines has to change all of these.
std::string snapshot(int i)
{
    auto lines = Json::array();
    for (int line = 0; line < 12; ++line)
        lines.push_back({{"name", "Leitungsschutzschalter B 16 A"}, {"description", std::string(120, 'x')},
            {"quantity", 2.0}, {"unit", "Stk."}, {"unit_price", 5.0}, {"tax_rate", 19.0},
            {"net_amount", 10.0}});
    // Built with the same format as the id of the row, so payload and row name the same invoice.
    const auto number = fmt::format("RE-{:06}", i);
    return to_compact_json({{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}, {"snapshot_id", number}}},
        {"doc", {{"document_number", number}, {"document_date", "2026-04-15"}, {"currency", "EUR"}}},
        {"buyer", {{"name", "Kunde"}, {"customer_number", "K-1"}, {"datev_debtor_number", "100000001"}}},
        {"lines", lines},
        {"amounts",
            {{"total_gross", 142.8}, {"payable", 142.8},
                {"tax_breakdown", {{{"rate", 19.0}, {"taxable_amount", 120.0}, {"tax_amount", 22.8}}}}}}});
}

// A program folder of its own with many invoices; those of the package have a PDF each.
class Fixture {
public:
    // Writes that many invoices, of which the first `files` get a PDF each. With 0, as for the
    // bookings, there are rows only.
    explicit Fixture(int invoices, int files)
        : folder_(fs::temp_directory_path() / ("orvedo-bench-" + random_uuid()))
    {
        // Must come before the next two lines, since neither the store's path nor the repository
        // is given the folder directly.
        platform::set_environment(APPDATA_ENV, from_path(folder_));
        store_ = std::make_shared<database::SQLiteStore>(get_db_path());
        documents_ = std::make_shared<sales::SalesRepository>();
        auto db = store_->conn();
        // Covers all rows of both tables. The PDF files are not part of it: a failure would roll
        // back the rows and leave the files.
        SQLite::Transaction transaction(db);
        SQLite::Statement document(db,
            "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, date_issue,"
            " gross_total, amount_due, deducted, payload_json)"
            " VALUES (?1, 'INVOICE', ?1, ?1, 'FINAL', '2026-04-15', 142.8, 142.8, '', ?2)");
        SQLite::Statement artifact(db,
            "INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at) VALUES (?1, ?1, 'PDF', ?2, "
            "'')");
        // Needed here for the folder in which the PDFs belong. The jobs open a source of their own
        // later.
        const auto source = open_export_source(store_, documents_, false);
        for (int i = 0; i < invoices; ++i) {
            document.reset();
            database::bind_values(document, {fmt::format("RE-{:06}", i), snapshot(i)});
            document.exec();
            if (i >= files)
                continue;
            // Stored relative to the first artifact root. package_zip_alone forms the same name
            // from i to find the files without the database.
            const auto name = fmt::format("{}.pdf", i);
            // Random hex digits carry four bits in each byte, so compression can save about half
            // and no more. A constant filler would shrink to almost nothing and make the ZIP work
            // look too cheap.
            platform::write_file_atomic(
                source.artifact_roots.front() / name, "%PDF-1.7" + to_hex(random_bytes(PDF_SIZE / 2)));
            artifact.reset();
            database::bind_values(artifact, {fmt::format("RE-{:06}", i), name});
            artifact.exec();
        }
        transaction.commit();
    }
    ~Fixture() { fs::remove_all(folder_); }

    ExportJob job(const char* target) const
    {
        // Each call opens the source anew. The period is April 2026, and the 2026-04-15 of all
        // invoices lies within it, so none drops out by date.
        ExportJob job{.source = open_export_source(store_, documents_, true),
            .period = read_period("2026-04-01", "2026-04-30"),
            .target = folder_ / target};
        // Replaces whatever settings the source came with, so the run starts from the defaults
        // plus the two numbers below.
        job.source.settings = default_settings();
        job.source.settings["datev"]["extf700"]["advisor_number"] = "12345";
        job.source.settings["datev"]["extf700"]["client_number"] = "54321";
        return job;
    }
    const database::SQLiteStore& store() const { return *store_; }

private:
    fs::path folder_;
    std::shared_ptr<database::SQLiteStore> store_;
    std::shared_ptr<sales::SalesRepository> documents_;
};

void bookings_parse_alone(benchmark::State& state)
{
    // The same invoices as for bookings, so that the two times can be compared.
    const Fixture fixture(BOOKED, 0);
    for (auto _ : state) {
        auto db = fixture.store().conn();
        SQLite::Statement rows(db, "SELECT payload_json FROM snapshots WHERE doc_type = 'INVOICE'");
        // One row at a time: the text belongs to the statement and is gone with the next step, so
        // it is parsed at once and not collected.
        while (rows.executeStep())
            benchmark::DoNotOptimize(parse_json(rows.getColumn(0).getText()));
    }
}
BENCHMARK(bookings_parse_alone)->Unit(benchmark::kMillisecond)->Iterations(1);

void bookings(benchmark::State& state)
{
    const Fixture fixture(BOOKED, 0);
    for (auto _ : state) {
        // Opening the source and checking the run are part of the measured time, not just the
        // rendering.
        const auto job = fixture.job("April.csv");
        const DatevExport run(job);
        if (run.is_blocked())
            state.SkipWithError("blocked");
        benchmark::DoNotOptimize(run.render_bookings());
    }
}
// With a fixed count the library calls the function once. Otherwise it would call it again with
// growing counts and build the 50,000 invoices each time.
BENCHMARK(bookings)->Unit(benchmark::kMillisecond)->Iterations(1);

void package_zip_alone(benchmark::State& state)
{
    const Fixture fixture(PACKED, PACKED);
    for (auto _ : state) {
        // The job is used for its target and the artifact root. The archive lies in the fixture's
        // folder and goes with it.
        const auto job = fixture.job("allein.zip");
        ZipWriter zip(job.target);
        // The same number of PDFs of the same size as in package, but no query: the names follow
        // from the count.
        for (int i = 0; i < PACKED; ++i)
            zip.add_file(
                fmt::format("{}.pdf", i), job.source.artifact_roots.front() / fmt::format("{}.pdf", i));
        zip.write();
    }
}
BENCHMARK(package_zip_alone)->Unit(benchmark::kMillisecond)->Iterations(1);

void package(benchmark::State& state)
{
    // A fixture of its own, equal in size to that of package_zip_alone. The contents differ, being
    // random, but not their length.
    const Fixture fixture(PACKED, PACKED);
    for (auto _ : state)
        export_steuerberater_komplettpaket(fixture.job("April.zip"));
}
BENCHMARK(package)->Unit(benchmark::kMillisecond)->Iterations(1);

}
}
