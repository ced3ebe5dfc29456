/*
 * Turns a stored document or a file holding an invoice record into an XRechnung and reports the
 * outcome in one result object. Both entry points first build the invoice, then hand it to the
 * same local function, which generates the XML, sorts the findings into errors and warnings and
 * writes the file. Exceptions derived from std::exception end up as texts among the errors, so a
 * caller looks at the success flag and the lists instead of catching.
 */
#include "einvoice/xrechnung/facade.h"

#include "einvoice/mapping/document_mapping.h"
#include "einvoice/xrechnung/generator.h"
#include "einvoice/xrechnung/kosit.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "sales/document/document_facts.h"

#include <chrono>

namespace orvedo::einvoice {

namespace {

void write(
    XRechnungResult& result, const EInvoice& invoice, Syntax syntax, const std::filesystem::path& target)
{
    const auto start = std::chrono::steady_clock::now();
    // Kept before anything can be refused, so that the record can be looked at even when no XML
    // comes of it.
    result.cdm_data = to_json(invoice);
    auto generated = XRechnungGenerator().generate(invoice, syntax);
    for (const auto& finding : generated.findings)
        (finding.severity == Severity::error ? result.errors : result.warnings).push_back(to_text(finding));
    // XML that came with an error finding is neither written nor handed on; the findings are in
    // the result by now.
    if (!generated.ok())
        return;
    result.xml = std::move(generated.xml);
    if (!target.empty())
        platform::write_file_atomic(target, result.xml);
    result.xml_path = target;
    // Set only after the file has been written: an exception on the way leaves it false.
    result.success = true;
    result.metadata = {{"doc_id", invoice.number}, {"generated_at", local_now_iso()},
        {"duration_seconds", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count()},
        {"xml_size", result.xml.size()}};
}

void ask_validator(XRechnungResult& result)
{
    // Needs the path of the written file, hence the call only after success. Whatever the verdict,
    // success stays as it is.
    const auto verdict = validate_xrechnung(result.xml_path);
    if (!verdict.has_run())
        result.warnings.emplace_back("KoSIT validation not available");
    else if (!verdict.is_acceptable())
        result.warnings.emplace_back("KoSIT validation failed");
}

}

Json XRechnungResult::to_dict() const
{
    return {{"success", success}, {"xml_size", xml.size()}, {"xml_path", text_or_null(from_path(xml_path))},
        {"has_cdm", !cdm_data.is_null()}, {"errors", errors}, {"warnings", warnings}, {"metadata", metadata}};
}

XRechnungResult generate_xrechnung_xml(const Json& snapshot, const std::filesystem::path& output_dir,
    const std::string& output_filename, bool validate)
{
    XRechnungResult result;
    try {
        const auto invoice = map_document(snapshot);
        // An invoice numbered RE-7 becomes RE-7.xml and one without a number invoice.xml. A name
        // given by the caller is taken without adding an ending.
        const auto name = text_or(output_filename, text_or(invoice.number, "invoice") + ".xml");
        // Credit notes know only the other syntax.
        write(result, invoice, invoice.type_code == "381" ? Syntax::CII : Syntax::UBL,
            output_dir / to_path(safe_segment(name)));
        // Has to follow the writing, which replaces the metadata as a whole on success.
        result.metadata["doc_type"] = sales::document_type(snapshot);
        if (validate && result.success)
            ask_validator(result);
    } catch (const std::exception& error) {
        result.errors.push_back(error.what());
    }
    return result;
}

XRechnungResult generate_xrechnung_xml_from_record(
    const std::filesystem::path& record_json, const std::filesystem::path& target, Syntax syntax)
{
    XRechnungResult result;
    try {
        const auto record = read_json_file(record_json);
        if (!record.ok())
            throw InvalidRecord(text_or(record.error, "Datei nicht gefunden: " + from_path(record_json)));
        // The caller's syntax is used as it stands: a credit note (381) asked for in UBL comes
        // back with an error from check_syntax instead of being switched to CII.
        write(result, einvoice_from_json(record.value), syntax, target);
    } catch (const std::exception& error) {
        result.errors.push_back(error.what());
    }
    return result;
}

}
