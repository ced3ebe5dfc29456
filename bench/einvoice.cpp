#include "einvoice/bundles/schema_tree.h"
#include "einvoice/model/document_mapping.h"
#include "einvoice/xrechnung/generator.h"
#include "support/invoice_kinds.h"
#include "support/official_bundle.h"

#include <benchmark/benchmark.h>
#include <libxml/xmlschemas.h>

using namespace orvedo;
using namespace orvedo::einvoice;

namespace {

// The official bundle, installed once for all measurements; empty without the standards data.
const std::filesystem::path& artefacts()
{
    static const test::TemporaryAppData DATA;
    static const auto FOLDER = [] {
        if (!test::install_official_bundle())
            return std::filesystem::path();
        return get_artefacts_dir(XRechnungGenerator().bundle_root());
    }();
    return FOLDER;
}

void load_ubl_schema(benchmark::State& state)
{
    if (artefacts().empty())
        return state.SkipWithError("The official bundle is absent");
    const auto path = SchemaOrder::load(artefacts(), Syntax::UBL)->schema().string();
    for (auto _ : state) {
        auto* parser = xmlSchemaNewParserCtxt(path.c_str());
        xmlSchemaFree(xmlSchemaParse(parser));
        xmlSchemaFreeParserCtxt(parser);
    }
}
BENCHMARK(load_ubl_schema)->Unit(benchmark::kMillisecond);

// From the stored document to XML that fits its schema. Must take no longer than the schema alone.
void write_ten_invoices(benchmark::State& state)
{
    if (artefacts().empty())
        return state.SkipWithError("The official bundle is absent");
    auto form = test::simple_invoice();
    form.positions.assign(50, test::position("Visitenkarten", 500, 0.24));
    const auto snapshot = test::snapshot_of(form, test::two_parties());
    const XRechnungGenerator generator;
    for (auto _ : state)
        for (int i = 0; i < 10; ++i)
            if (!generator.generate(map_document(snapshot), Syntax::UBL).ok())
                return state.SkipWithError("The invoice was refused");
}
BENCHMARK(write_ten_invoices)->Unit(benchmark::kMillisecond);

}
