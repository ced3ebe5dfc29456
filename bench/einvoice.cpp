/*
 * Measures the way of an electronic invoice in both directions: loading the UBL schema, writing
 * invoices as XML, and parsing and reading received files. artefacts() installs the official
 * bundle on first use and pack() builds on it; both hand out an empty value when the data is
 * absent, and the writing measurements then skip themselves. Several measurements come in pairs on
 * the same input, so that the cheaper one serves as the measure for the other.
 */
#include "einvoice/bundles/schema_tree.h"
#include "einvoice/incoming/reader.h"
#include "einvoice/mapping/document_mapping.h"
#include "einvoice/xrechnung/generator.h"
#include "einvoice/zugferd/profiles.h"
#include "support/invoice_kinds.h"
#include "support/official_bundle.h"
#include "support/official_pack.h"

#include <benchmark/benchmark.h>
#include <libxml/xmlschemas.h>

using namespace orvedo;
using namespace orvedo::einvoice;

namespace {

// The official bundle, installed once for all measurements; empty without the standards data.
const std::filesystem::path& artefacts()
{
    // Stands before FOLDER because statics are initialised in order: the temporary data folder has
    // to be there before the bundle is installed. Being static, it lasts to the end of the
    // process.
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
    // Looked up once outside the loop; just the path is kept and the loaded order is dropped.
    const auto path = SchemaOrder::load(artefacts(), Syntax::UBL)->schema().string();
    for (auto _ : state) {
        // Each pass parses the schema from its file again and frees the result, so nothing carries
        // over. Schema and parser context are separate objects, and each needs its own free.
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
    // Fifty equal positions.
    form.positions.assign(50, test::position("Visitenkarten", 500, 0.24));
    const auto snapshot = test::snapshot_of(form, test::two_parties());
    // One generator for all passes, so building it does not count, whereas mapping the snapshot
    // happens in the loop and does. One pass is ten documents, so the time shown is for ten.
    const XRechnungGenerator generator;
    for (auto _ : state)
        for (int i = 0; i < 10; ++i)
            if (!generator.generate(map_document(snapshot), Syntax::UBL).ok())
                return state.SkipWithError("The invoice was refused");
}
BENCHMARK(write_ten_invoices)->Unit(benchmark::kMillisecond);

const PackInfo& pack()
{
    // An absent bundle and a failed installation both end in a default PackInfo. Callers can
    // therefore rely on the empty pack_id alone.
    static const auto PACK
        = artefacts().empty() ? PackInfo() : test::install_official_pack(artefacts()).value_or(PackInfo());
    return PACK;
}

// Builds the same 200 positions as write_profile, so both work on the same document. Callers check
// pack() first, since value() throws if the profile cannot be selected.
std::string invoice_of_200_lines()
{
    auto form = test::simple_invoice();
    form.positions.assign(200, test::position("Visitenkarten", 500, 0.24));
    const auto invoice = map_document(test::snapshot_of(form, test::two_parties()));
    return write_profile_xml(invoice, select_profile(pack(), USUAL_PROFILE).value());
}

// What it costs to write such a document at all.
void write_tree(benchmark::State& state)
{
    if (pack().pack_id.empty())
        return state.SkipWithError("The official package is absent");
    // Built and parsed once; the loop does nothing but turn the finished tree into text.
    const auto document = parse_xml(invoice_of_200_lines());
    for (auto _ : state) {
        xmlChar* text = nullptr;
        int length = 0;
        // libxml2 allocates the buffer anew at each call and leaves it to the caller, hence the
        // xmlFree in each pass.
        xmlDocDumpMemoryEnc(document.get(), &text, &length, "UTF-8");
        xmlFree(text);
    }
}
BENCHMARK(write_tree)->Unit(benchmark::kMillisecond);

// At most five times as long.
void write_profile(benchmark::State& state)
{
    if (pack().pack_id.empty())
        return state.SkipWithError("The official package is absent");
    auto form = test::simple_invoice();
    form.positions.assign(200, test::position("Visitenkarten", 500, 0.24));
    const auto invoice = map_document(test::snapshot_of(form, test::two_parties()));
    // Mapping and selection stay outside the loop, unlike the mapping in write_ten_invoices: here
    // the writing alone counts.
    const auto profile = select_profile(pack(), USUAL_PROFILE).value();
    for (auto _ : state)
        benchmark::DoNotOptimize(write_profile_xml(invoice, profile));
}
BENCHMARK(write_profile)->Unit(benchmark::kMillisecond);

std::vector<std::string> received_files()
{
    // A folder that is absent adds nothing. Files with "cut-off" in their path are left out, and
    // subfolders are not searched.
    std::vector<std::string> files;
    for (const auto* folder : {"einvoices/xrechnung-ubl", "einvoices/xrechnung-cii", "einvoices/factur-x"})
        if (const auto path = test::standards_data(folder); !path.empty())
            for (const auto& entry : std::filesystem::directory_iterator(path))
                if (entry.path().string().find("cut-off") == std::string::npos)
                    files.push_back(test::read_text(entry.path()));
    return files;
}

void parse_received(benchmark::State& state)
{
    // Loaded into memory beforehand, so the disk has no part in the time.
    const auto files = received_files();
    for (auto _ : state)
        for (const auto& file : files)
            benchmark::DoNotOptimize(parse_foreign_xml(file));
}
BENCHMARK(parse_received)->Unit(benchmark::kMillisecond);

// At most ten times as long as parsing.
void read_received(benchmark::State& state)
{
    // The same files as in parse_received. Parsing is repeated in this loop, so the time includes
    // it and can be set directly against that measurement.
    const auto files = received_files();
    for (auto _ : state)
        for (const auto& file : files)
            benchmark::DoNotOptimize(read_invoice(parse_foreign_xml(file)));
}
BENCHMARK(read_received)->Unit(benchmark::kMillisecond);

}
