/*
 * Measures how long list and position widgets take to react to searching, sorting, typing and
 * filling. Each benchmark makes a visible widget on Qt's offscreen platform, fed with generated
 * rows, and then times a change together with the event processing that follows it. Where new rows
 * are part of the setup, the timer is paused while they are built and handed over.
 */
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/theme_style.h"
#include "ui/widgets/positions/positions_table.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <benchmark/benchmark.h>
#include <fmt/format.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

// Qt keeps references to argc and argv for as long as the application lives, so both are static.
// The platform variable must be set before the constructor reads it. Later calls return the same
// object.
QApplication& application()
{
    static int argc = 1;
    static char name[] = "bench";
    static char* argv[] = {name, nullptr};
    static QApplication* application = [] {
        qputenv("QT_QPA_PLATFORM", "offscreen");
        auto* created = new QApplication(argc, argv);
        apply_theme("default");
        return created;
    }();
    return *application;
}

std::vector<Json> documents(int count)
{
    std::vector<Json> rows;
    rows.reserve(count);
    // For 100000 rows the factor 7919 shares no divisor with the count, so the numbers are a
    // shuffled sequence without duplicates: row 1 gets 007919, row 13 gets 002947. Customers
    // repeat after 5000 rows, which gives a sort by customer many equal keys.
    for (int i = 0; i < count; ++i)
        rows.push_back({{"type", "Rechnung"}, {"number", fmt::format("RE-2026-{:06}", i * 7919 % count)},
            {"customer", fmt::format("Bäckerei Müller {} GmbH", i % 5000)},
            {"date", fmt::format("2026-{:02}-{:02}", i % 12 + 1, i % 28 + 1)},
            {"amount", i * 13 % 100000 / 100.0}, {"status", i % 3 ? "FINAL" : "DRAFT"}});
    return rows;
}

std::unique_ptr<DocumentListView> make_list(int count)
{
    // No widget may be constructed before the application exists.
    application();
    std::vector<ColumnDef> columns;
    for (const char* id : {"type", "number", "customer", "date", "amount", "status"})
        columns.push_back({.id = id, .label = id});
    auto list = std::make_unique<DocumentListView>(std::move(columns));
    list->set_data(documents(count));
    list->refresh();
    list->resize(1000, 700);
    list->show();
    QApplication::processEvents();
    return list;
}

}

// At most 50 ms, the first key after new data included.
static void search_100000_rows(benchmark::State& state)
{
    const auto list = make_list(100000);
    const QString needles[]
        = {QStringLiteral("m"), QStringLiteral("mü"), QStringLiteral("mül"), QStringLiteral("müller 12")};
    size_t key = 0;
    for (auto _ : state) {
        // The needle grows over four passes, as if typed, and then falls back from "müller 12" to
        // "m".
        list->set_search_text(needles[key++ % 4]);
        QApplication::processEvents();
    }
}
BENCHMARK(search_100000_rows)->Unit(benchmark::kMillisecond);

static void first_search_after_new_data(benchmark::State& state)
{
    const auto list = make_list(100000);
    for (auto _ : state) {
        state.PauseTiming();
        list->set_data(documents(100000));
        // Clearing the text makes the timed call start from an empty search; its events are
        // processed before the clock resumes.
        list->set_search_text({});
        QApplication::processEvents();
        state.ResumeTiming();
        list->set_search_text(QStringLiteral("müller 12"));
        QApplication::processEvents();
    }
}
BENCHMARK(first_search_after_new_data)->Unit(benchmark::kMillisecond);

static void sort_100000_rows(benchmark::State& state)
{
    const auto list = make_list(100000);
    for (auto _ : state) {
        state.PauseTiming();
        // New rows in generated order, so that a pass doesn't begin with the result of the
        // previous sort.
        list->set_data(documents(100000));
        list->refresh();
        state.ResumeTiming();
        list->sort_by("customer");
        QApplication::processEvents();
    }
}
BENCHMARK(sort_100000_rows)->Unit(benchmark::kMillisecond);

static std::vector<sales::PositionRow> positions(int count)
{
    sales::PositionRow row;
    row.description = "Wände spachteln und schleifen";
    row.unit_price = 14.5;
    row.tax_rate = 19.0;
    return std::vector(count, row);
}

// At most 10 ms: one key in a price, with the totals of all positions.
static void type_in_200_positions(benchmark::State& state)
{
    application();
    PositionsTable table;
    table.set_data(positions(200));
    // Without DoNotOptimize the unused totals could be optimised away and would be missing from
    // the measured time.
    table.on_change = [&] { benchmark::DoNotOptimize(sales::position_totals(table.get_data())); };
    table.resize(940, 600);
    table.show();
    QApplication::processEvents();
    // processEvents leaves deferred deletions pending outside an event loop. Handling them here
    // keeps findChild from returning a field that is about to be deleted.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    auto* price = table.findChild<QLineEdit*>(QStringLiteral("unit_price"));
    bool odd = false;
    for (auto _ : state) {
        odd = !odd;
        // Emptying the field and alternating between "1" and "2" makes the price differ from the
        // one before. The key event counts as an edit by the user, which setText alone does not.
        price->setText({});
        QKeyEvent key(
            QEvent::KeyPress, Qt::Key_1, Qt::NoModifier, odd ? QStringLiteral("1") : QStringLiteral("2"));
        QApplication::sendEvent(price, &key);
        QApplication::processEvents();
    }
}
BENCHMARK(type_in_200_positions)->Unit(benchmark::kMillisecond);

static void open_200_positions(benchmark::State& state)
{
    application();
    PositionsTable table;
    table.resize(940, 600);
    table.show();
    for (auto _ : state) {
        // The first pass fills an empty table, later ones replace 200 rows.
        table.set_data(positions(200));
        QApplication::processEvents();
    }
}
BENCHMARK(open_200_positions)->Unit(benchmark::kMillisecond);
