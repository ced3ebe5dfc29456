/*
 * Compares the time to the first paint of an empty widget with that of the main window on a
 * database with 100,000 invoices. Both cases go through prepare_program(), which starts the
 * application and fills the database once, outside the loops. They then turn the event loop until
 * a filter on the window sees a paint event. Real time is used because sleeping until the next
 * event takes no processor time.
 */
#include "../src/tabs.h"
#include "database/connection.h"
#include "database/upkeep/bootstrap.h"
#include "program.h"
#include "sales/store/sales_repository.h"
#include "ui/shell/main_window.h"

#include <benchmark/benchmark.h>

// From nothing to a painted window: the main window may take a second more than an empty one.
namespace {

using namespace orvedo;

constexpr int DOCUMENTS = 100'000;

void fill_database()
{
    database::bootstrap_appdata();
    Json invoice = {{"doc", {{"document_id", "RE-0"}}}, {"invoice", {{"number", "RE-0"}}},
        {"buyer", {{"name", "Wiesenkamp Immobilien GmbH"}}}, {"lines", Json::array()}};
    sales::SalesRepository().save_document_snapshot(invoice, {.doc_type = "INVOICE"});
    auto db = database::open_connection(get_db_path(), database::Access::write);
    // Copies the one document saved above 99,999 times, which makes 100,000 with the original.
    // printf() appends 8000 spaces to each payload: the row gets heavy, and the JSON stays valid
    // because spaces may follow it.
    database::execute(db,
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) "
        "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, document_number, status, customer_name,"
        " amount_due, deducted, payload_json, created_at, updated_at)"
        " SELECT snapshot_id || '-' || i, doc_type, 'RE-' || i, 'RE-' || i, status, customer_name,"
        " amount_due, deducted, payload_json || printf('%*s', 8000, ''), created_at, updated_at"
        " FROM snapshots, n WHERE doc_id = 'RE-0'",
        {DOCUMENTS - 1});
}

void prepare_program()
{
    static const bool prepared = [] {
        start_program();
        fill_database();
        return true;
    }();
    (void)prepared;
}

class PaintWatch final : public QObject {
public:
    bool painted = false;

protected:
    bool eventFilter(QObject*, QEvent* event) override
    {
        // Once set, the flag stays set whatever events follow. Returning false passes the event
        // on, so the window still paints.
        painted |= event->type() == QEvent::Paint;
        return false;
    }
};

void wait_until_painted(QWidget& window)
{
    // Qt drops the filter when this local object is destroyed, so nothing is left on the window.
    PaintWatch watch;
    window.installEventFilter(&watch);
    while (!watch.painted)
        QApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

void empty_window(benchmark::State& state)
{
    prepare_program();
    for (auto _ : state) {
        QWidget window;
        window.resize(1080, 560);
        window.show();
        wait_until_painted(window);
    }
}
BENCHMARK(empty_window)->Unit(benchmark::kMillisecond)->UseRealTime();

void main_window(benchmark::State& state)
{
    prepare_program();
    for (auto _ : state) {
        auto window = std::make_unique<ui::App>(tabs());
        wait_until_painted(*window);
        // Taking the window down is not part of opening it.
        state.PauseTiming();
        window.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(main_window)->Unit(benchmark::kMillisecond)->UseRealTime();

}
