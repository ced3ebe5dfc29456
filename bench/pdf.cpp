#include "pdf/context_mapper.h"
#include "pdf/html_renderer.h"

#include <benchmark/benchmark.h>

using namespace orvedo;

namespace {

Json invoice_of(int64_t positions)
{
    auto lines = Json::array();
    for (int64_t i = 1; i <= positions; ++i)
        lines.push_back({{"line_no", i}, {"name", "Leitungsschutzschalter B 16 A"},
            {"description", "einpolig, für Hutschiene"}, {"quantity", 2.0}, {"unit", "Stk."}, {"unit_price", 5.0},
            {"tax_rate", 19.0}, {"net_amount", 10.0}, {"line_allowances", Json::array()},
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
BENCHMARK(fill_template)->Arg(1)->Arg(200)->Unit(benchmark::kMillisecond);

void map_context(benchmark::State& state)
{
    const auto invoice = invoice_of(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(pdf::PDFContextMapper().snapshot_to_invoice_pdf_context(invoice));
}
BENCHMARK(map_context)->Arg(200)->Unit(benchmark::kMillisecond);

}
