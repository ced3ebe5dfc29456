/*
 * Times the making of an invoice letter's HTML, first from the bare document and then with the
 * preparation step in front of it; both cases build their document before the loop, so that work
 * is not timed.
 */
#include "pdf/letter/render_snapshot.h"
#include "pdf/render/html_renderer.h"

#include <benchmark/benchmark.h>

using namespace orvedo;

namespace {

Json invoice_of(int64_t positions)
{
    auto lines = Json::array();
    for (int64_t i = 1; i <= positions; ++i)
        lines.push_back({{"line_no", i}, {"name", "Leitungsschutzschalter B 16 A"},
            {"description", "einpolig, für Hutschiene"}, {"quantity", 2.0}, {"unit", "Stk."},
            {"unit_price", 5.0}, {"tax_rate", 19.0}, {"net_amount", 10.0}, {"line_allowances", Json::array()},
            {"line_charges", Json::array()}});
    const double net = 10.0 * static_cast<double>(positions);
    return {{"doc", {{"document_number", "RE-1"}}}, {"seller", {{"name", "Elektro Öhler"}}},
        {"buyer", {{"name", "Kunde"}}}, {"invoice", Json::object()}, {"lines", lines},
        {"amounts", {{"subtotal_net", net}, {"tax_exclusive", net}, {"total_gross", net * 1.19}}}};
}

void fill_template(benchmark::State& state)
{
    const auto invoice = invoice_of(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(pdf::invoice_html(invoice));
}
// One position shows the fixed cost of the template, 200 show what the lines add.
BENCHMARK(fill_template)->Arg(1)->Arg(200)->Unit(benchmark::kMillisecond);

// All that happens before the HTML printer starts.
void prepare_letter(benchmark::State& state)
{
    const auto invoice = invoice_of(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(pdf::invoice_html(pdf::prepare_for_rendering(invoice, "INVOICE")));
}
BENCHMARK(prepare_letter)->Arg(200)->Unit(benchmark::kMillisecond);

}
