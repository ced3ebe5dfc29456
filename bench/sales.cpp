/*
 * Times sales work in two groups: calculations on a form held in memory, and repository calls on a
 * database with 100,000 invoices. The database cases share what full_repository() builds at its
 * first call, in a temporary folder that LOCALAPPDATA then points to. They call it before their
 * loops, so the filling is not timed. The cases that save leave their rows behind for the cases
 * that run later.
 */
#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/hash.h"
#include "foundation/paths.h"
#include "platform/memory.h"
#include "sales/facts/issuing_facts.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/form/form_rules.h"
#include "sales/form/snapshot_builder.h"
#include "sales/store/sales_repository.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <fmt/format.h>

namespace {

using namespace orvedo;
using namespace orvedo::sales;

// Repeats one row, so the cost grows with the count alone. Each row is 2.5 × 48.90 = 122.25 before
// its allowance of 5.00.
EditorForm form_with_positions(int64_t count)
{
    EditorForm form;
    PositionRow row;
    row.description = "Montage einer Schrankwand nach Zeichnung";
    row.quantity = 2.5;
    row.unit_price = 48.9;
    row.tax_rate = 19.0;
    row.line_allowances = Json::array({{{"amount", 5.0}, {"percent", 0.0}, {"reason", "Treue"}}});
    form.positions.assign(static_cast<size_t>(count), row);
    return form;
}

// Runs with every keystroke in the positions table.
void show_totals(benchmark::State& state)
{
    const auto form = form_with_positions(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(display_totals(form));
}
BENCHMARK(show_totals)->Arg(2)->Arg(200)->Unit(benchmark::kMillisecond);

void build_snapshot(benchmark::State& state)
{
    const auto form = form_with_positions(state.range(0));
    const PartyForms parties;
    // The form and the parties are declared before the source, and the source before the service,
    // so each outlives the object that is built from it.
    const FormSource source(form, parties, [] { return Json::object(); });
    SnapshotService service(source);
    for (auto _ : state)
        benchmark::DoNotOptimize(service.build_snapshot_from_ui("INVOICE"));
}
BENCHMARK(build_snapshot)->Arg(50)->Arg(200)->Unit(benchmark::kMillisecond);

void load_snapshot(benchmark::State& state)
{
    const auto form = form_with_positions(state.range(0));
    const PartyForms parties;
    const FormSource source(form, parties, [] { return Json::object(); });
    // Built once, outside the loop, so that the loop times load_form() alone.
    const auto snapshot = SnapshotService(source).build_snapshot_from_ui("INVOICE").snapshot;
    for (auto _ : state)
        benchmark::DoNotOptimize(load_form(snapshot));
}
BENCHMARK(load_snapshot)->Arg(200)->Unit(benchmark::kMillisecond);

constexpr int DOCUMENTS = 100'000;

Json invoice(const std::string& number, int lines)
{
    Json positions = Json::array();
    for (int line = 0; line < lines; ++line)
        positions.push_back(
            {{"line_id", line}, {"name", "Montage"}, {"description", "Kabel verlegen im Erdgeschoss"},
                {"quantity", 2.5}, {"unit", "Std"}, {"unit_price", 62.0}, {"net_amount", 155.0},
                {"tax_rate", 19.0}, {"note", std::string(350, 'x')}});
    return {{"meta", {{"doc_type", "INVOICE"}, {"status", "DRAFT"}}}, {"doc", {{"document_number", number}}},
        {"invoice", {{"document_date", "2026-03-01"}, {"due_date", "2026-03-15"}}},
        {"buyer", {{"name", "Müller & Söhne GmbH"}, {"customer_number", "K-1007"}}}, {"lines", positions},
        {"amounts", {{"total_gross", 184.45}}}};
}

// Holds a name and does not create the folder; the random part keeps two runs at the same time
// apart.
struct TemporaryFolder {
    ~TemporaryFolder() { std::filesystem::remove_all(path); }
    std::filesystem::path path = std::filesystem::temp_directory_path() / ("orvedo-bench-" + random_uuid());
};

// A user's folder with many documents, made once and used by all cases.
const SalesRepository& full_repository()
{
    // Declared before the repository because statics are destroyed in reverse order: the files go
    // after the repository has gone.
    static const TemporaryFolder folder;
    static const auto repository = [] {
        platform::keep_freed_memory();
        ::setenv("LOCALAPPDATA", folder.path.c_str(), 1);
        auto result = std::make_unique<SalesRepository>();
        auto db = database::open_connection(result->db_path(), database::Access::write);
        // Serialised once and bound to each row, so the number inside the payload is the same
        // everywhere and only the columns tell the documents apart.
        const auto payload = to_compact_json(invoice("RE", 50));
        SQLite::Transaction transaction(db);
        // The first ? is parameter 1, and ?2 and ?4 are used twice, so four values fill six
        // places.
        SQLite::Statement insert(db,
            "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, customer_name,"
            " customer_number, date_issue, due_date, currency, subtotal, tax_total, gross_total, amount_due,"
            " type_code, variant, deducted, payload_json, created_at, updated_at)"
            " VALUES (?, 'INVOICE', ?2, ?2, 'FINAL', 'Müller & Söhne GmbH', 'K-1007', '2026-03-01',"
            " '2026-03-15', 'EUR', 155.0, 29.45, 184.45, 184.45, '380', 'STANDARD', '', ?3, ?4, ?4)");
        for (int number = 0; number < DOCUMENTS; ++number) {
            // SQLite refuses new values for a statement that has been stepped and not reset.
            insert.reset();
            // The microseconds repeat the running number and keep the times distinct although
            // minutes and seconds wrap after an hour: 3725 gives 10:02:05.003725.
            database::bind_values(insert,
                {random_uuid(), fmt::format("RE-2026-{:06}", number), payload,
                    fmt::format("2026-03-01T10:{:02}:{:02}.{:06}", number / 60 % 60, number % 60, number)});
            insert.exec();
        }
        transaction.commit();
        // Must follow the commit, as a checkpoint cannot run inside the open transaction. It keeps
        // the copying of the log out of the measured loops.
        db.exec("PRAGMA wal_checkpoint(TRUNCATE)"); // the log holds two gigabytes
        return result;
    }();
    return *repository;
}

void save_invoice(benchmark::State& state)
{
    // Called for its effect: the folder must be set and filled before the repository below is
    // made.
    full_repository();
    SalesRepository repository;
    auto snapshot = invoice("RE-neu", 50);
    for (auto _ : state) {
        // Set anew before each save, so that a round does not depend on what the last save may
        // have written into the document.
        snapshot["meta"]["snapshot_id"] = "";
        repository.save_document_snapshot(snapshot);
    }
}
BENCHMARK(save_invoice)->Unit(benchmark::kMillisecond);

// What the same bytes cost without any of the repository's work.
void write_bare_transaction(benchmark::State& state)
{
    const auto& repository = full_repository();
    const auto payload = to_compact_json(invoice("RE-neu", 50));
    for (auto _ : state) {
        // Opening the connection belongs to the measured time. The fixed id with INSERT OR REPLACE
        // rewrites one row, so the table does not grow with the rounds.
        auto db = database::open_connection(repository.db_path(), database::Access::write);
        SQLite::Transaction transaction(db);
        database::execute(db,
            "INSERT OR REPLACE INTO snapshots (snapshot_id, doc_type, doc_id, payload_json)"
            " VALUES ('bare', 'BARE', 'bare', ?)",
            {payload});
        transaction.commit();
    }
}
BENCHMARK(write_bare_transaction)->Unit(benchmark::kMillisecond);

void find_free_number(benchmark::State& state)
{
    const auto& repository = full_repository();
    for (auto _ : state) {
        // Starts again in each round at 99,951. The stored numbers end at 99,999, so 49 candidates
        // are taken and the fiftieth, RE-2026-100000, is free.
        int number = DOCUMENTS - 49;
        benchmark::DoNotOptimize(
            repository.first_free_number("INVOICE", [&] { return fmt::format("RE-2026-{:06}", number++); }));
    }
}
BENCHMARK(find_free_number)->Unit(benchmark::kMillisecond);

void list_archive(benchmark::State& state)
{
    const auto& repository = full_repository();
    for (auto _ : state)
        benchmark::DoNotOptimize(repository.list_invoices_for_archive());
}
BENCHMARK(list_archive)->Unit(benchmark::kMillisecond);

// A counter sells the same to nobody in particular.
void ask_before_final(benchmark::State& state)
{
    const auto& repository = full_repository();
    const auto draft = invoice("RE-neu", 50);
    for (auto _ : state)
        benchmark::DoNotOptimize(facts_before_issuing(repository, draft));
}
BENCHMARK(ask_before_final)->Unit(benchmark::kMillisecond);

}
