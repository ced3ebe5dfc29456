/*
 * Generates an XRechnung as XML in a temporary file, has it validated and copies it to the target
 * only after acceptance. Both entry points settle the syntax first and then use one XRechnungRun,
 * whose result_ collects findings, reports and errors along the way. check goes from the active
 * bundle through its sanity check to write_xml and judge; write runs check first and adds the
 * copy, the separate attachments and the archive entry. Steps report failure through fail or by an
 * exception, which check and write turn into an error code.
 */
#include "einvoice/outgoing/xrechnung_run.h"

#include "einvoice/bundles/reference.h"
#include "einvoice/mapping/document_mapping.h"
#include "einvoice/outgoing/export_log.h"
#include "einvoice/outgoing/file_names.h"
#include "einvoice/xrechnung/generator.h"
#include "einvoice/xrechnung/kosit.h"
#include "foundation/files/file_copy.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/render/pdf_merge.h"
#include "platform/file.h"
#include "sales/document/invoice_kind.h"
#include "sales/files/artifact_store.h"
#include "sales/form/form_load.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr const char* WORK_FOLDER = "kosit_gate";

// Throws when the bundle does not pass; check catches that and reports it as export_failed with
// this message.
void require_sound_bundle(const XRechnungGenerator& generator)
{
    const auto check = check_bundle_sanity(get_bundle_ref(generator.bundle_root()));
    if (check.is_valid())
        return;
    std::string message = "Bundle-Sanity fehlgeschlagen.";
    // The lines are taken by value, so cutting them leaves the check result alone. std::min keeps
    // resize from adding blank lines: of 8 errors the first 5 are shown, of 2 both. A list without
    // entries gets no heading.
    const auto add = [&](const char* heading, std::vector<std::string> lines, size_t shown) {
        lines.resize(std::min(lines.size(), shown));
        if (!lines.empty())
            message += heading + join(lines, " | ");
    };
    add("\nFehler: ", check.errors, 5);
    add("\nWarnungen: ", check.warnings, 3);
    throw std::runtime_error(message);
}

// Files that are named in the XML but not part of it go beside it.
void copy_attachments(OutputResult& result, const Json& snapshot, const fs::path& target)
{
    // Works on a copy: items and mode are changed for the export only, not in the snapshot.
    auto beside = object_at(snapshot, "attachments");
    auto items = Json::array();
    for (const auto& item : list_at(beside, "items"))
        if (item.is_string() || (!flag_at(item, sales::EMBED_IN_XML) && trimmed_at(item, "uri").empty()))
            items.push_back(item);
    if (items.empty())
        return;
    beside["items"] = std::move(items);
    beside["mode"] = "SEPARATE";
    if (const auto missing = pdf::export_separate_attachments(beside, target); !missing.empty())
        result.notes.push_back("Diese Anhänge konnten nicht mitgegeben werden: " + join(missing, ", "));
}

// Serves one output. It holds the job by reference, so the job has to outlive the run.
class XRechnungRun {
public:
    XRechnungRun(const OutputJob& job, Syntax syntax) : job_(job), syntax_(syntax) { }

    // The checked XML in the program's own folder.
    OutputResult check()
    {
        std::filesystem::path bundle;
        // Caught apart from the later steps, so that a missing bundle gets its own code instead of
        // export_failed.
        try {
            bundle = find_active_bundle();
        } catch (const std::exception& error) {
            fail("bundle_missing",
                "Es ist kein XRechnung-Bundle aktiv. Bitte installieren oder aktivieren Sie eines.");
            return std::move(result_);
        }
        try {
            const XRechnungGenerator generator(bundle);
            require_sound_bundle(generator);
            write_xml(generator);
            // write_xml reports an incomplete invoice through error_code and does not throw.
            // Without this test judge would start with no XML file written.
            if (result_.error_code.empty())
                judge();
        } catch (const std::exception& error) {
            fail("export_failed", error.what());
        }
        return std::move(result_);
    }

    OutputResult write(const fs::path& target)
    {
        // check moves result_ out and the assignment puts it back, so the steps below go on with
        // the findings and reports of the check.
        result_ = check();
        if (!result_.ok) {
            log_.warning("EXPORT_BLOCKED status={} target_not_written={}", result_.status, from_path(target));
            return std::move(result_);
        }
        try {
            // From here on the result names the target instead of the temporary file, and the
            // archive gets that same target file.
            copy_file_atomic(result_.file, target);
            log_.info("TARGET_WRITE_OK target={}", from_path(target));
            result_.file = target;
            copy_attachments(result_, job_.snapshot, target);
            keep_sent_file(result_, job_, sales::KIND_XR_XML, target);
        } catch (const std::exception& error) {
            // judge has already set ok to true, and fail does not touch it.
            result_.ok = false;
            fail("target_not_written", error.what());
        }
        return std::move(result_);
    }

private:
    // Sets code and message only. ok has to be false already or be reset by the caller.
    void fail(const char* code, std::string message)
    {
        log_.error("EXPORT_GATE_FAIL syntax={} code={} err={}", to_text(syntax_), code, message);
        result_.error_code = code;
        result_.message = std::move(message);
    }

    void write_xml(const XRechnungGenerator& generator)
    {
        log_.info("XR_XML_GENERATE_START syntax={}", to_text(syntax_));
        const auto invoice = invoice_of(job_);
        auto generated = generator.generate(invoice, syntax_, job_.recipient);
        result_.findings = std::move(generated.findings);
        // The differences from the letter join the generator's findings before has_errors looks at
        // them, so an error from either source ends the run before a file is written.
        std::ranges::move(compare_with_letter(invoice, job_.snapshot), std::back_inserter(result_.findings));
        if (has_errors(result_.findings))
            return fail("invoice_incomplete", "Der Rechnung fehlen Angaben, oder sie widersprechen sich.");
        result_.file = temporary_file(WORK_FOLDER, "XR_TEMP_", ".xml");
        platform::write_file_atomic(result_.file, generated.xml, platform::Access::owner_only);
        log_.info("XR_XML_GENERATE_OK syntax={} bytes={}", to_text(syntax_), generated.xml.size());
    }

    void judge()
    {
        log_.info("KOSIT_START temp_xml={}", from_path(result_.file));
        // The reports are directed to the folder of the temporary XML.
        auto verdict = validate_xrechnung(
            result_.file, {.output_dir = result_.file.parent_path(), .cancelled = job_.cancelled});
        log_.info("KOSIT_DONE status={} report={} errors={} warnings={}", to_text(verdict.status),
            from_path(verdict.report_xml), count(verdict.findings, Severity::error),
            count(verdict.findings, Severity::warning));
        result_.status = to_upper(to_text(verdict.status));
        result_.report_xml = verdict.report_xml;
        result_.report_html = verdict.report_html;
        // A validator that did not run leaves the findings of write_xml in place; one that ran
        // replaces them.
        if (verdict.has_run())
            result_.findings = std::move(verdict.findings);
        if (verdict.is_acceptable())
            result_.ok = true;
        else
            fail(verdict.status == KositResult::Status::rejected       ? "xrechnung_rejected"
                    : verdict.status == KositResult::Status::cancelled ? "cancelled"
                                                                       : "xrechnung_not_checked",
                verdict.message);
    }

    const OutputJob& job_;
    Syntax syntax_;
    ExportLog log_;
    OutputResult result_;
};

}

Syntax effective_syntax(const Json& snapshot, Syntax wanted)
{
    // Type code 381 overrides the wanted syntax; an invoice with 380 keeps it.
    return sales::resolve_invoice_kind(snapshot).type_code == "381" ? Syntax::CII : wanted;
}

OutputResult try_xrechnung(const OutputJob& job, Syntax syntax)
{
    // An accepted result names the temporary XML; nothing is archived and no attachments are
    // copied.
    return XRechnungRun(job, effective_syntax(job.snapshot, syntax)).check();
}

OutputResult write_xrechnung(const OutputJob& job, Syntax syntax, const fs::path& target)
{
    return XRechnungRun(job, effective_syntax(job.snapshot, syntax)).write(target);
}

}
