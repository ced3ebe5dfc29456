/*
 * Makes the XML of an invoice by the schema of one installed bundle and returns whatever stands in
 * the way as findings. The invoice is checked first, and an error there ends the run before the
 * bundle is touched. Then the order of the elements is loaded and verified against the bundle, one
 * of two writers produces the text, and the result is checked against the schema it was written
 * for. A generator holds only the path of its bundle, and each call builds its own result. At the
 * end a small file for support is replaced with a summary of the latest run.
 */
#include "einvoice/xrechnung/generator.h"

#include "einvoice/bundles/contract.h"
#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/reference.h"
#include "einvoice/bundles/schema_tree.h"
#include "einvoice/checks/checks.h"
#include "einvoice/checks/rule_texts.h"
#include "einvoice/model/terms.h"
#include "einvoice/xrechnung/cii_writer.h"
#include "einvoice/xrechnung/ubl_writer.h"
#include "foundation/event_log.h"
#include "foundation/files/xml_schema.h"
#include "foundation/json.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/time.h"

#include <fmt/format.h>
#include <fstream>

namespace orvedo::einvoice {

namespace {

const Logger LOG("xrechnung_generator");

// An empty term means that the finding concerns the whole file, so no field name is looked up.
Finding refusal(const char* rule, std::string message, const char* term = "")
{
    return {.rule = rule, .term = term, .field = *term ? term_name(term) : "", .message = std::move(message)};
}

std::shared_ptr<const SchemaOrder> load_order(const std::filesystem::path& bundle, Syntax syntax)
{
    const auto artefacts = get_artefacts_dir(bundle);
    // The contract is verified before the tree is read, so a bundle that fails it is reported as
    // such and not as a missing tree.
    verify_official_first_contract(resolve_official_first_context(bundle, artefacts));
    const auto order = SchemaOrder::load(artefacts, syntax);
    // The tree names the bundle it was made from, and that must be the name of this bundle's
    // folder. A tree carried over from another bundle would put the elements in the order of a
    // different schema.
    if (order->bundle_id() != from_path(bundle.filename()))
        throw SchemaTreeMissing(fmt::format(
            "the tree belongs to {}, not to {}", order->bundle_id(), from_path(bundle.filename())));
    if (syntax == Syntax::CII)
        verify_cii_xsd_tree_contract(artefacts);
    return order;
}

// A check that breaks down is rare and hard to repeat: from the first time on support can read everything.
std::filesystem::path attach_log()
{
    const auto path = get_logs_root() / "xrechnung_generator.log";
    // A static is initialised once even with several threads, so the log file is attached a single
    // time however often checks break down. A failure is remembered as well and only repeats the
    // warning.
    static const auto error = add_log_file(path, LogLevel::debug, LogTime::in_brackets);
    if (error)
        LOG.warning("⚠️ Konnte Generator-Logfile nicht initialisieren: {}", describe_system_error(error));
    return path;
}

void check_schema(GeneratedXml& result, const SchemaOrder& order)
{
    try {
        // Each objection of the schema becomes a finding of its own, with its place in the XML.
        // The XML stays in the result beside them.
        for (const auto& error : XmlSchema::load(order.schema())->check(parse_xml(result.xml))) {
            Finding finding{
                .rule = "XSD-ERROR", .message = error.message, .line = error.line, .column = error.column};
            explain(finding);
            result.findings.push_back(std::move(finding));
        }
    } catch (const std::exception& error) {
        // Attached before the message is logged, so that this first breakdown is in the file, too.
        const auto log = attach_log();
        LOG.error("❌ XSD Validation Error | Log: {}\n{}", from_path(log), sanitize_exception(error).text);
        // A check that could not be carried out is reported under the same rule as a failed one,
        // so the XML does not pass for checked.
        result.findings.push_back(
            refusal("XSD-ERROR", fmt::format("XSD Validation Error: {}", error.what())));
    }
}

template <class Group>
void add_filled(Json& names, const Group& group, const TermGroup<Group>& terms)
{
    for (const auto& term : terms.terms)
        if (*term.number && has_value(group, term))
            names.push_back(term.number);
}

// For support: what the last XML was made from. It names the terms that were filled in, never their values.
void record_for_support(const EInvoice& invoice, Syntax syntax, const std::filesystem::path& bundle)
{
    // Lists the invoice's own terms and those of five groups; of the lines only their count goes
    // into the file.
    auto filled = Json::array();
    add_filled(filled, invoice, INVOICE_TERMS);
    add_filled(filled, invoice.seller, SELLER_TERMS);
    add_filled(filled, invoice.buyer, BUYER_TERMS);
    add_filled(filled, invoice.delivery, DELIVERY_TERMS);
    add_filled(filled, invoice.payment, PAYMENT_TERMS);
    add_filled(filled, invoice.totals, TOTALS_TERMS);
    // Nobody waits until it is on the disk, as some file systems do when a file is cut to nothing.
    const auto path = get_logs_root() / "xml_generation_debug.json";
    std::error_code ignored;
    std::filesystem::remove(path, ignored);
    // A stream without exceptions switched on does not throw when the file cannot be opened or
    // written, so a full disk or a locked folder does not cost the user the XML.
    std::ofstream file(path, std::ios::binary);
    const auto artefacts = get_artefacts_dir(bundle);
    file << to_pretty_json({{"ts", utc_now_iso()}, {"syntax", to_text(syntax)},
        {"bundle_current", from_path(bundle)}, {"autogen_root", from_path(artefacts.parent_path())},
        {"autogen_dir_used", from_path(artefacts)},
        {"xsd_tree_candidates", Json::array({from_path(artefacts / schema_tree_name(syntax)) + " (exists)"})},
        {"xsd_tree_used", true}, {"official_first_used", true}, {"plan_file", nullptr},
        {"compiled_plan_file", nullptr}, {"lines", invoice.lines.size()},
        {"filled_terms", std::move(filled)}});
}

}

Findings check_syntax(const EInvoice& invoice, Syntax syntax)
{
    // The official rules know credit notes in UBL only as a document of their own.
    if (syntax == Syntax::UBL && invoice.type_code == "381")
        return {refusal("BR-CL-01",
            "Gutschriften (381) können nur in der Syntax CII geschrieben werden. Bitte CII wählen.", "BT-3")};
    Findings findings;
    const std::pair<const Address&, const char*> addresses[] = {{invoice.seller, "BT-40"},
        {invoice.buyer, "BT-55"}, {invoice.tax_representative, "BT-69"}, {invoice.delivery, "BT-80"}};
    // Each address is reported under its own term: seller and buyer both in SS give two findings,
    // BT-40 and BT-55.
    for (const auto& [address, term] : addresses)
        if (syntax == Syntax::CII && address.country_code == "SS")
            findings.push_back(refusal("BR-CL-14",
                "Der Südsudan fehlt in der amtlichen Länderliste der Syntax CII. Bitte eine XRechnung in UBL "
                "schreiben.",
                term));
    return findings;
}

XRechnungGenerator::XRechnungGenerator(std::filesystem::path bundle_root)
    : bundle_root_(bundle_root.empty() ? find_active_bundle() : std::move(bundle_root))
{
}

GeneratedXml XRechnungGenerator::generate(const EInvoice& invoice, Syntax syntax, Recipient recipient) const
{
    GeneratedXml result{.findings = check_invoice(invoice, recipient)};
    // Both checks run before either can stop the call, so the user sees the objections of both at
    // once.
    std::ranges::move(check_syntax(invoice, syntax), std::back_inserter(result.findings));
    // Mere warnings do not stop the writing; they stay in the result ahead of what the schema
    // check adds.
    if (has_errors(result.findings))
        return result;
    try {
        LOG.info("📦 Generator using Bundle: {}", from_path(bundle_root_));
        LOG.info("🌳 XSD-Tree-Builder: Prüfe {}",
            from_path(get_artefacts_dir(bundle_root_) / schema_tree_name(syntax)));
        // The same tree serves the writer and the schema check, so the XML is judged by the schema
        // that gave it its order.
        const auto order = load_order(bundle_root_, syntax);
        result.xml = syntax == Syntax::UBL ? write_ubl(invoice, *order) : write_cii(invoice, *order);
        LOG.info("✅ XSD-TREE-BUILDER: XML in XSD-Reihenfolge generiert");
        check_schema(result, *order);
        // Also runs when the schema check has found errors, which is when support needs the
        // summary.
        record_for_support(invoice, syntax, bundle_root_);
    } catch (const AutogenContractError& error) {
        LOG.error("GEN-CONTRACT: {}", error.what());
        result.findings.push_back(refusal("GEN-CONTRACT",
            "Das aktive XRechnung-Bundle wurde verändert oder ist noch nicht vorbereitet. Bitte das Bundle "
            "erneut aktivieren."));
    } catch (const SchemaTreeMissing& error) {
        LOG.error("GEN-NO-XSDTREE: {}", error.what());
        result.findings.push_back(refusal("GEN-NO-XSDTREE",
            "Das aktive XRechnung-Bundle ist noch nicht vorbereitet. Bitte das Bundle erneut aktivieren."));
    } catch (const std::exception& error) {
        LOG.error("XML nicht erzeugt: {}", error.what());
        // The exception may come after the writer has filled the text, so it is emptied: with
        // GEN-FAILED there is no XML.
        result.xml.clear();
        result.findings.push_back(refusal(
            "GEN-FAILED", fmt::format("Die XML-Datei konnte nicht erzeugt werden: {}", error.what())));
    }
    return result;
}

}
