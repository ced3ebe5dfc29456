#include "sales/form_export.h"
#include "sales/form_load.h"
#include "sales/form_rules.h"
#include "sales/snapshot_builder.h"

#include <benchmark/benchmark.h>

namespace {

using namespace orvedo;
using namespace orvedo::sales;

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
    const auto snapshot = SnapshotService(source).build_snapshot_from_ui("INVOICE").snapshot;
    for (auto _ : state)
        benchmark::DoNotOptimize(load_form(snapshot));
}
BENCHMARK(load_snapshot)->Arg(200)->Unit(benchmark::kMillisecond);

}
