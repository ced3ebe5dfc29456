/*
 * Measures the longest single turn of the event loop, not the total time, while tabs and finance
 * views open and while an invoice is issued. window() makes the application, its data and the main
 * window at its first call. Before each measured opening, leave() goes to another tab and changes
 * a row; longest_stop() then opens the view and returns the figure, which is handed over as manual
 * time. Issuing an invoice needs a timer of its own, as a modal dialog runs a nested event loop.
 */
#include "../src/tabs.h"
#include "database/connection.h"
#include "database/upkeep/bootstrap.h"
#include "finance/bank/bank_imports.h"
#include "platform/memory.h"
#include "program.h"
#include "sales/document/snapshot_model.h"
#include "sales/store/sales_repository.h"
#include "support/sample_documents.h"
#include "ui/contracts/finance_access.h"
#include "ui/contracts/status_request.h"
#include "ui/shell/main_window.h"
#include "ui/shell/start/eula_store.h"

#include <QDialog>
#include <QElapsedTimer>
#include <QTimer>
#include <benchmark/benchmark.h>

// How long the window stands still while a view opens in a business with 10,000 of everything: at most 50 ms,
// beside the building of the view itself at its first visit.
namespace {

using namespace orvedo;

constexpr int COUNT = 10'000;

// Both ends are included, and the ids come from the numbers, so a range must not overlap one that
// is already stored.
void add_invoices(SQLite::Database& db, int first, int last)
{
    database::execute(db,
        "WITH RECURSIVE n(i) AS (SELECT ?1 UNION ALL SELECT i + 1 FROM n WHERE i < ?2)"
        " INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, customer_name,"
        " customer_number, date_issue, due_date, currency, gross_total, amount_due, deducted,"
        " payload_json, created_at, updated_at)"
        " SELECT 's' || i, 'INVOICE', 'RE-' || i, 'RE-' || i, 'FINAL', 'Kunde ' || i, 'K-' || i,"
        " '2026-03-01', '2026-03-15', 'EUR', 184.45, 184.45, '', '{}', '2026-03-01', '2026-03-01' FROM n",
        {first, last});
}

void fill_database()
{
    database::bootstrap_appdata();
    const database::SQLiteStore store(sales::SalesRepository().db_path());
    const auto account = finance::BankImports(store).upsert_bank_profile({{"profile_name", "Giro"}});
    auto db = store.conn();
    SQLite::Transaction transaction(db);
    // Puts the counter in front and "FROM n" behind, so the text passed in ends with its SELECT
    // list. The first value has to be the count; further ones begin at ?2.
    const auto insert = [&](const std::string& rows, const database::Values& values) {
        database::execute(db,
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?1) INSERT INTO " + rows
                + " FROM n",
            values);
    };
    // 10007 is prime and larger than COUNT, so the names are scattered but distinct: customer 2 is
    // "Kunde 5831".
    insert("customers (customer_number, name, street, zip, city, is_deleted)"
           " SELECT 'K-' || i, 'Kunde ' || (i * 7919 % 10007), 'Hauptstraße 5', '01067', 'Dresden', 0",
        {COUNT});
    add_invoices(db, 1, COUNT);
    insert("incoming_documents (id, source_type, doc_kind, vendor_name_raw, invoice_number, invoice_date,"
           " amount_gross, currency, created_at, updated_at)"
           " SELECT 'b' || i, 'PDF', 'INVOICE', 'Farben Köhler', 'F-' || i, '2026-03-01', 119, 'EUR',"
           " '2026-03-01', '2026-03-01'",
        {COUNT});
    // Booking i has the customer name and the amount of invoice i, so matching finds a counterpart
    // for each.
    insert("bank_transactions (bank_profile_id, tx_uid, tx_fingerprint, booking_date, amount, currency,"
           " direction, counterparty_name, purpose, refs_json)"
           " SELECT ?2, i, i, '2026-03-20', 184.45, 'EUR', 'CREDIT', 'Kunde ' || i, 'Rechnung ' || i, '{}'",
        {COUNT, account});
    transaction.commit();
}

ui::App& window()
{
    // The order matters: the application sets the data folder, the database is filled there, and
    // then the main window is built on it.
    static ui::App* window = [] {
        platform::keep_freed_memory();
        start_program();
        ui::mark_accepted();
        fill_database();
        auto* app = new ui::App(tabs());
        app->resize(1440, 900);
        app->show();
        return app;
    }();
    return *window;
}

// The longest turn of the event loop until nothing has happened for a while.
double longest_stop(const std::function<void()>& open)
{
    constexpr int QUIET_MS = 200;
    constexpr int ENOUGH_MS = 5'000; // a busy computer never falls quiet
    double longest = 0;
    QElapsedTimer all;
    QElapsedTimer turn;
    all.start();
    turn.start();
    open();
    // The loop body runs at least once, because the quiet time is not valid before the first turn.
    // A turn of more than 1 ms starts the quiet time again; the loop ends after 200 ms without
    // one, or after five seconds in all.
    for (QElapsedTimer quiet; (!quiet.isValid() || quiet.elapsed() < QUIET_MS) && all.elapsed() < ENOUGH_MS;
         turn.restart()) {
        QApplication::processEvents();
        const double seconds = double(turn.nsecsElapsed()) / 1e9;
        longest = std::max(longest, seconds);
        if (!quiet.isValid() || seconds > 0.001)
            quiet.start();
    }
    return longest;
}

// Elsewhere, with something stored meanwhile: the next view reads its list anew.
void leave()
{
    window().select_tab("Einstellungen");
    auto db = database::open_connection(get_db_path(), database::Access::write);
    // The random ending gives the row a new value each time, so there is something changed to
    // notice.
    database::execute(db, "UPDATE snapshots SET updated_at = '2026-03-02' || random() WHERE doc_id = 'RE-1'");
    // The result is dropped. This waits until the work caused by the change is over, so that it
    // does not fall into the next measurement.
    longest_stop([] {});
}

// With manual time the library counts what SetIterationTime() is given, so leave() and other
// preparation stay out of the figure.
void in_milliseconds(benchmark::internal::Benchmark* benchmark)
{
    benchmark->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
}

void open_tab(benchmark::State& state, const char* tab)
{
    auto& app = window();
    app.select_tab(tab);
    longest_stop([] {}); // built, and read for the first time
    for (auto _ : state) {
        leave();
        state.SetIterationTime(longest_stop([&] { app.select_tab(tab); }));
    }
}
BENCHMARK_CAPTURE(open_tab, dashboard, "Dashboard")->Apply(in_milliseconds);
BENCHMARK_CAPTURE(open_tab, contacts, "Kontakte")->Apply(in_milliseconds);
BENCHMARK_CAPTURE(open_tab, master_data, "Stammdaten")->Apply(in_milliseconds);
// The second argument just becomes part of the name, open_tab/export, which is why a C++ keyword
// can stand there.
BENCHMARK_CAPTURE(open_tab, export, "Export")->Apply(in_milliseconds);
BENCHMARK_CAPTURE(open_tab, workflow, "Workflow")->Apply(in_milliseconds);
BENCHMARK_CAPTURE(open_tab, archive, "Archiv")->Apply(in_milliseconds);

void open_finance(benchmark::State& state, ui::FinanceView view)
{
    auto& app = window();
    // Finding the finance tab's interface is part of the timed call.
    const auto open = [&] { app.neighbour<ui::FinanceAccess>()->open({.view = view}); };
    app.select_tab("Finanzen");
    // The first opening is not reported, so that the rounds do not include building the view.
    longest_stop(open);
    for (auto _ : state) {
        leave();
        state.SetIterationTime(longest_stop(open));
    }
}
BENCHMARK_CAPTURE(open_finance, payments, ui::FinanceView::feed)->Apply(in_milliseconds);
BENCHMARK_CAPTURE(open_finance, matching, ui::FinanceView::matching)->Apply(in_milliseconds);
BENCHMARK_CAPTURE(open_finance, open_items, ui::FinanceView::open_items)->Apply(in_milliseconds);
BENCHMARK_CAPTURE(open_finance, reminders, ui::FinanceView::dunning)->Apply(in_milliseconds);
BENCHMARK_CAPTURE(open_finance, receipts, ui::FinanceView::incoming)->Apply(in_milliseconds);

// The invoice of an order, whose question is answered with yes as soon as it is asked.
void issue_invoice(benchmark::State& state)
{
    auto& app = window();
    app.select_tab("Workflow");
    // The larger case adds invoices 10,001 to 100,000. With a fixed number of rounds the library
    // calls this function once per argument, so they are added once.
    if (state.range(0) > COUNT) {
        auto db = database::open_connection(get_db_path(), database::Access::write);
        add_invoices(db, COUNT + 1, int(state.range(0)));
    }
    longest_stop([] {});
    sales::SalesRepository repository;
    for (int turn = 0; auto _ : state) {
        auto invoice = test::sample_invoice();
        // Size and round together give a new number each time, such as AB-10000-1, so a round does
        // not meet an invoice issued before.
        const auto number = fmt::format("AB-{}-{}", state.range(0), ++turn);
        sales::set_document_number(invoice, number);
        set_path(invoice, "reference.source_oc_id", "AB-1");
        // Stored before the clock starts, since the request below names the document by its
        // number.
        repository.save_document_snapshot(invoice);
        double longest = 0;
        QElapsedTimer since;
        QTimer pulse;
        // A timer of 0 ms fires in each turn of whichever event loop is running, also that of an
        // open dialog. The time between two firings is therefore how long the window stood still.
        QObject::connect(&pulse, &QTimer::timeout, [&] {
            longest = std::max(longest, double(since.nsecsElapsed()) / 1e9);
            auto* asked = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            // Answers only a dialog named "message"; 1 is the value of QDialog::Accepted.
            if (asked && asked->objectName() == "message")
                asked->done(1);
            since.restart();
        });
        since.start();
        pulse.start(0);
        if (!ui::request_status(app, {"INVOICE", number, "DRAFT", "FINAL"}, &app))
            state.SkipWithError("not issued");
        // Adds the stretch after the last firing, which no further timeout would have counted.
        longest = std::max(longest, double(since.nsecsElapsed()) / 1e9);
        pulse.stop();
        // Work that follows the return of the request counts as well; the longer of the two stops
        // is reported.
        state.SetIterationTime(std::max(longest, longest_stop([] {})));
    }
}
// The smaller size has to come first, because the invoices added for the larger one stay in the
// database.
BENCHMARK(issue_invoice)->Arg(COUNT)->Arg(10 * COUNT)->Apply(in_milliseconds);

}
