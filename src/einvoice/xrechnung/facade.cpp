#include "einvoice/xrechnung/facade.h"

#include "einvoice/mapping/document_mapping.h"
#include "einvoice/xrechnung/generator.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <chrono>

namespace orvedo::einvoice {

XRechnungResult generate_xrechnung_xml(
    const Json& snapshot, const std::filesystem::path& output_dir, const std::string& output_filename)
{
    XRechnungResult result;
    const auto start = std::chrono::steady_clock::now();
    try {
        const auto invoice = map_document(snapshot);
        // Credit notes know only the other syntax.
        const auto syntax = invoice.type_code == "381" ? Syntax::CII : Syntax::UBL;
        auto generated = XRechnungGenerator().generate(invoice, syntax);
        for (const auto& finding : generated.findings)
            (finding.severity == Severity::error ? result.errors : result.warnings)
                .push_back(to_text(finding));
        if (!generated.ok())
            return result;
        result.xml = std::move(generated.xml);
        const auto name = text_or(output_filename, text_or(invoice.number, "invoice") + ".xml");
        result.xml_path = output_dir / to_path(safe_segment(name));
        platform::write_file_atomic(result.xml_path, result.xml);
        result.success = true;
        result.metadata = {{"doc_id", invoice.number}, {"doc_type", text_at(snapshot, "doc.type")},
            {"generated_at", local_now_iso()},
            {"duration_seconds",
                std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count()},
            {"xml_size", result.xml.size()}};
    } catch (const std::exception& error) {
        result.errors.push_back(error.what());
    }
    return result;
}

}
