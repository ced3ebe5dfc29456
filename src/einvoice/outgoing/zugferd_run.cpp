/*
 * Produces ZUGFeRD invoices as XML or as a PDF with the XML embedded, and checks each stage before
 * the next one builds on it. A ZugferdRun carries the chosen profile and one OutputResult through
 * composing, XML validation, embedding and PDF/A validation. A step that cannot go on throws
 * Stopped; guarded turns this and other exceptions into error codes and records the run. XRechnung
 * takes its own path through generator and validator, while other profiles follow the rules of the
 * active profile pack. Joining two existing files skips composing and XML validation and reads the
 * profile from the XML.
 */
#include "einvoice/outgoing/zugferd_run.h"

#include "einvoice/mapping/document_mapping.h"
#include "einvoice/outgoing/file_names.h"
#include "einvoice/xrechnung/generator.h"
#include "einvoice/xrechnung/kosit.h"
#include "einvoice/xrechnung/specification.h"
#include "einvoice/zugferd/profile_rules.h"
#include "einvoice/zugferd/profiles.h"
#include "einvoice/zugferd/saxon.h"
#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/files/hybrid.h"
#include "pdf/files/verapdf.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "platform/process.h"
#include "sales/files/artifact_store.h"

#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("zugferd_output");

constexpr const char* WORK_FOLDER = "zugferd";
constexpr const char* GATE_SWITCH = "OV_ZUGFERD_XR_KOSIT_GATE";

// A step that ends the run.
struct Stopped {
    // Stopped does not derive from std::exception, so a handler for that type does not catch it;
    // guarded and check_zugferd_requirements name it themselves. They copy the code to error_code
    // and the message to message.
    std::string code;
    std::string message;
};

ZugferdProfile find_profile(const std::string& name)
{
    const ZugferdPackManager packs;
    std::optional<ZugferdProfile> profile;
    // An active pack decides about each name, XRechnung included. Without a pack only the built-in
    // XRechnung profile can be had, its name compared after trimming and upper-casing; other names
    // end with pack_not_active.
    if (const auto pack = packs.get_active_pack())
        profile = select_profile(packs.require_active_pack(), name);
    else if (xrechnung_profile().name == to_upper(trimmed(name)))
        profile = xrechnung_profile();
    else
        throw Stopped{"pack_not_active",
            "Es ist kein ZUGFeRD-Profilpaket aktiv. Bitte installieren oder aktivieren Sie eines."};
    if (!profile)
        throw Stopped{
            "profile_not_found", fmt::format("Das aktive Profilpaket enthält das Profil {} nicht.", name)};
    return *profile;
}

// The profile by whose rules the file says that it was written.
ZugferdProfile profile_of(const fs::path& xml)
{
    const auto guideline = read_guideline_id(xml);
    if (guideline.empty())
        throw Stopped{"guideline_id_not_found",
            "Die XML-Datei ist keine ZUGFeRD-Rechnung, oder sie nennt ihr Profil nicht."};
    // An XRechnung guideline needs no active pack. For other guidelines require_active_pack is
    // asked, and a PackError from it reaches guarded with its own code.
    auto profile = xrechnung_profile();
    if (!is_xrechnung(guideline)) {
        const auto found = profile_of_guideline(ZugferdPackManager().require_active_pack(), guideline);
        if (!found)
            throw Stopped{"profile_not_found",
                fmt::format("Das aktive Profilpaket kennt das Profil der XML-Datei nicht: {}", guideline)};
        profile = *found;
    }
    // The identifier found in the file replaces that of the profile, so the PDF metadata repeats
    // what the XML says.
    profile.guideline_id = guideline;
    return profile;
}

// The profile must be one for customers and must have a guideline identifier. Only
// check_zugferd_requirements asks this; the write functions do not repeat it.
void require_productive(const ZugferdProfile& profile)
{
    if (!profile.is_for_customers())
        throw Stopped{"profile_disabled_productive",
            "Das Profil MINIMUM/BASIC WL wird in Orvedo V2 für produktive Ausgangsrechnungen nicht "
            "angeboten.\n\nBitte wählen Sie BASIC, EN16931, EXTENDED oder XRECHNUNG."};
    if (profile.guideline_id.empty())
        throw Stopped{"guideline_id_not_found",
            "Das Profilpaket nennt für dieses Profil keine Kennung. Bitte ein anderes Paket aktivieren."};
}

void require_tools(const ZugferdProfile& profile, ZugferdOutput output)
{
    // XRechnung is judged by its own validator and does not need Saxon. The search for java only
    // picks the code: with java present the problem is saxon_unavailable, otherwise java_missing.
    if (!profile.is_xrechnung())
        if (const auto problem = saxon_problem(); !problem.empty())
            throw Stopped{platform::find_program("java") ? "saxon_unavailable" : "java_missing", problem};
    // veraPDF is needed only where a PDF is the result.
    if (output != ZugferdOutput::hybrid_pdf)
        return;
    if (const auto probe = pdf::PdfaValidationService().probe_verapdf(); !probe.found)
        throw Stopped{text_or(probe.error_code, "verapdf_missing"),
            "Ein ZUGFeRD-PDF wird mit veraPDF geprüft. Bitte installieren Sie veraPDF, oder nennen Sie "
            "seinen Ort in den Einstellungen."};
}

// The official check of XRechnung can be switched off, and is left out where no validator is installed.
bool skips_official_check()
{
    // " OFF " becomes "off" and skips the check. A value outside the four below leaves the
    // decision to whether a validator is available.
    const auto value = to_lower(trimmed(platform::environment(GATE_SWITCH)));
    return value == "0" || value == "no" || value == "off" || value == "false"
        || !get_validator_info().is_available();
}

// One object makes one output: profile_ and result_ are filled step by step, and guarded moves the
// result out at the end. The job is held by reference and must outlive the run.
class ZugferdRun {
public:
    ZugferdRun(const OutputJob& job, const std::string& profile) : job_(job), wanted_(profile) { }

    OutputResult write_xml()
    {
        return guarded([&] {
            check_xml(compose());
            // Reached only when check_xml did not throw, so XML that was refused is not archived.
            keep_sent_file(result_, job_, sales::KIND_ZUGFERD_XML, result_.file);
        });
    }

    OutputResult write_pdf(const pdf::PDFGeneratorBridge& bridge, const pdf::BasePdfRequest& request)
    {
        return guarded([&] {
            const auto content = compose(); // what is missing is said before the slow steps
            const auto base = make_base(bridge, request);
            check_xml(content);
            // Asked again before embedding and PDF/A validation, since the steps above can take
            // long.
            stop_if_cancelled();
            // Kept aside because result_.file is about to name the PDF, while the XML is still to
            // be archived.
            const auto xml = result_.file;
            const auto hybrid = embed(base, xml);
            check_pdfa(hybrid);
            // Set only after the PDF/A check: when that fails, the result still names the XML and
            // neither file is archived.
            result_.file = hybrid;
            keep_sent_file(result_, job_, sales::KIND_ZUGFERD_XML, xml);
            keep_sent_file(result_, job_, sales::KIND_ZUGFERD_HYBRID_PDF, hybrid);
        });
    }

    // The files are the user's: what is wrong with the PDF he only learns.
    OutputResult join_files(const fs::path& base, const fs::path& xml)
    {
        auto result = guarded([&] {
            // embed reads profile_ and result_.guideline_id, which compose and check_xml set in
            // the other runs; here they come from the file.
            profile_ = profile_of(xml);
            result_.profile = profile_.name;
            result_.guideline_id = profile_.guideline_id;
            result_.file = embed(base, xml);
            note_pdfa(pdf::PdfaValidationService().validate_pdf(result_.file));
        });
        // guarded has set a message that speaks of a checked file, which does not fit here. An
        // error message stays.
        if (result.ok)
            result.message = "Hybrid-PDF erfolgreich erstellt.";
        return result;
    }

private:
    // Runs the steps and turns each outcome into a result. PackError stands before std::exception
    // so that its own code is kept; what reaches the last handler counts as unexpected and is
    // logged too.
    template <class Work>
    OutputResult guarded(Work work)
    {
        try {
            work();
            result_.ok = true;
            result_.message = "Die Datei ist geprüft.";
        } catch (const Stopped& stop) {
            result_.error_code = stop.code;
            result_.message = stop.message;
        } catch (const PackError& error) {
            result_.error_code = error.code;
            result_.message = error.what();
        } catch (const std::exception& error) {
            LOG.error("ZUGFeRD-Ausgabe abgebrochen: {}", error.what());
            result_.error_code = "generator_unhandled_exception";
            result_.message = fmt::format("Unerwarteter Fehler: {}", error.what());
        }
        // Runs after success and failure alike, and before the move, because it reads result_.
        record();
        return std::move(result_);
    }

    void stop_if_cancelled() const
    {
        // A job without a callback cannot be cancelled.
        if (job_.cancelled && job_.cancelled())
            throw Stopped{"cancelled", "Der Vorgang wurde abgebrochen."};
    }

    // Needs wanted_ and the job, and leaves profile_ set for the steps after it. Errors from the
    // comparison with the letter stop the run here, before the generator puts its own findings in
    // their place.
    std::string compose()
    {
        profile_ = find_profile(wanted_);
        result_.profile = profile_.name;
        const auto invoice = invoice_of(job_);
        result_.findings = compare_with_letter(invoice, job_.snapshot);
        refuse_incomplete();
        return profile_.is_xrechnung() ? generate_xrechnung(invoice) : generate(invoice);
    }

    void check_xml(const std::string& xml)
    {
        stop_if_cancelled();
        result_.file = temporary_file(WORK_FOLDER, "ZUG_TEMP_", ".xml");
        platform::write_file_atomic(result_.file, xml, platform::Access::owner_only);
        // Read back from the written file rather than taken from the profile, so that metadata and
        // log name what the XML contains.
        result_.guideline_id = read_guideline_id(result_.file);
        if (profile_.is_xrechnung())
            judge_xrechnung();
        else
            judge();
    }

    // Looks at the findings present at the moment, so it has to follow each step that replaces
    // them. Findings without an error let the run go on.
    void refuse_incomplete()
    {
        if (has_errors(result_.findings))
            throw Stopped{"invoice_incomplete", "Der Rechnung fehlen Angaben, oder sie widersprechen sich."};
    }

    std::string generate(const EInvoice& invoice)
    {
        result_.findings = check_for_profile(invoice, profile_);
        refuse_incomplete();
        return write_profile_xml(invoice, profile_);
    }

    std::string generate_xrechnung(const EInvoice& invoice)
    {
        // The syntax is fixed to CII, the one ZUGFeRD embeds.
        auto generated = XRechnungGenerator().generate(invoice, Syntax::CII, job_.recipient);
        result_.findings = std::move(generated.findings);
        refuse_incomplete();
        return std::move(generated.xml);
    }

    void judge()
    {
        auto verdict
            = validate_zugferd(result_.file, {.profile_name = profile_.name, .cancelled = job_.cancelled});
        // Verdicts, findings and report paths are copied before the throw, so a refused invoice
        // still comes back with its reasons.
        result_.xsd_ok = verdict.xsd_ok;
        result_.schematron_ok = verdict.schematron_ok;
        result_.findings = std::move(verdict.findings);
        result_.report_xml = verdict.summary_xml_path;
        result_.svrl = verdict.svrl_path;
        if (!verdict.ok)
            throw Stopped{text_or(verdict.error_code, "schema_failed"), verdict.message};
    }

    void judge_xrechnung()
    {
        if (skips_official_check())
            return; // both verdicts stay unset
        auto verdict = validate_xrechnung(result_.file, {.cancelled = job_.cancelled});
        result_.status = to_upper(to_text(verdict.status));
        result_.report_xml = verdict.report_xml;
        result_.report_html = verdict.report_html;
        // The validator gives one verdict, which fills both fields. When it did not run, both stay
        // unset and the earlier findings remain.
        if (verdict.has_run()) {
            result_.xsd_ok = result_.schematron_ok = verdict.is_acceptable();
            result_.findings = std::move(verdict.findings);
        }
        // Comes before the verdict is weighed, so that cancelling during validation is reported as
        // cancelled and not as an error of the check.
        stop_if_cancelled();
        // The code separates an invoice that was judged and refused from a check that could not be
        // carried out.
        if (!verdict.is_acceptable())
            throw Stopped{verdict.has_run() ? "xrechnung_kosit_gate_failed" : "xrechnung_kosit_gate_error",
                verdict.message};
    }

    // Takes the request by value and overwrites its snapshot, document number and file stem with
    // those of the job, whatever the caller had entered.
    fs::path make_base(const pdf::PDFGeneratorBridge& bridge, pdf::BasePdfRequest request)
    {
        if (job_.snapshot_id.empty())
            throw Stopped{"missing_snapshot_id", "Kein Snapshot vorhanden. Bitte zuerst speichern."};
        // The repository is dereferenced below.
        if (!job_.repository)
            throw Stopped{"snapshot_not_found", "Es ist keine Datenbank geöffnet."};
        request.snapshot_id = job_.snapshot_id;
        request.doc_id = document_number(job_.snapshot);
        request.file_stem = request.doc_id;
        auto base = pdf::ensure_base_pdf(request, *job_.repository, bridge);
        if (base.ok)
            return std::move(base.file);
        // The findings so far concern the XML, but the failure concerns the PDF; its details take
        // their place.
        result_.findings.clear();
        result_.first_violation = text_at(base.issue.details, "first_violation");
        result_.attachment = text_at(base.issue.details, "attachment_name");
        result_.report_xml = to_path(text_at(base.issue.details, "report_path"));
        throw Stopped{base.issue.code, base.issue.message};
    }

    // Writes to a new temporary file, so the base PDF is not the output. profile_ and
    // result_.guideline_id must be set before the call.
    fs::path embed(const fs::path& base, const fs::path& xml)
    {
        const bool is_xrechnung = profile_.is_xrechnung();
        const auto hybrid = temporary_file(WORK_FOLDER, "zugferd_hybrid_", ".pdf");
        try {
            pdf::embed_attachment({.base_pdf = base,
                .attachment_xml = xml,
                .output_pdf = hybrid,
                .attachment_name = is_xrechnung ? "xrechnung.xml" : "factur-x.xml",
                .mime_type = "text/xml",
                .af_relationship = profile_.is_for_customers() ? "Alternative" : "Data",
                .description = "ZUGFeRD/Factur-X invoice XML",
                .profile_meta = {{"profile", profile_.name}, {"guideline_id", result_.guideline_id},
                    {"xmp_version", is_xrechnung ? "3.0" : "1.0"}}});
        } catch (const pdf::PdfPostprocessorError& error) {
            // The text of this exception serves as error code and as part of the message.
            throw Stopped{
                error.what(), fmt::format("Hybrid-PDF konnte nicht erstellt werden: {}", error.what())};
        }
        return hybrid;
    }

    void note_pdfa(const pdf::PdfaValidationResult& check)
    {
        // A check that could not be done leaves pdfa_ok unset and adds a note. Only a real
        // verdict, which includes the code pdfa_failed, goes on to set it.
        if (!check.ok && check.error_code != "pdfa_failed") {
            result_.notes.push_back("Ob die Datei PDF/A-3 entspricht, ist nicht geprüft: " + check.message);
            return;
        }
        result_.pdfa_ok = check.passed();
        result_.first_violation = check.first_violation;
        if (!check.passed())
            result_.notes.push_back(
                "Die Datei entspricht nicht PDF/A-3, weil schon die Basis-PDF davon abweicht. "
                + check.first_violation);
    }

    // Stricter than note_pdfa: whatever is not passed ends the run, even when the validator itself
    // could not work, and pdfa_ok is then false.
    void check_pdfa(const fs::path& hybrid)
    {
        const auto check = pdf::PdfaValidationService().validate_pdf(hybrid);
        result_.pdfa_ok = check.passed();
        if (check.passed())
            return;
        result_.first_violation = check.first_violation;
        result_.report_xml = check.report_path;
        throw Stopped{text_or(check.error_code, "pdfa_failed"),
            text_or(check.message, "Hybrid-PDF blockiert: PDF/A-Validierung fehlgeschlagen.")};
    }

    void record() const
    {
        const auto id = short_digest(job_.snapshot_id);
        // The log holds plain booleans, so a verdict that was not reached appears as false. An
        // XRechnung whose official check was skipped is recorded with xsd_ok and schematron_ok
        // false.
        const auto yes = [](const std::optional<bool>& verdict) { return verdict.value_or(false); };
        try {
            log_run_metadata({.event = result_.ok ? "zugferd_output.completed" : "zugferd_output.failed",
                .command = {"zugferd_output"},
                .versions = {{"component", "zugferd_output"}},
                .hashes = {{"snapshot_id_short", id}},
                .exit_code = 0,
                .extra = {{"profile", result_.profile}, {"guideline_id", result_.guideline_id},
                    {"xsd_ok", yes(result_.xsd_ok)}, {"schematron_ok", yes(result_.schematron_ok)},
                    {"pdfa_ok", yes(result_.pdfa_ok)}, {"error_code", result_.error_code}}});
        } catch (const std::exception& error) {
            // A failed log entry leaves the result of the run unchanged.
            LOG.warning("Lauf nicht aufgezeichnet: {}", error.what());
        }
    }

    const OutputJob& job_;
    std::string wanted_;
    ZugferdProfile profile_;
    OutputResult result_;
};

}

OutputResult check_zugferd_requirements(const std::string& profile, ZugferdOutput output)
{
    OutputResult result{.profile = profile};
    try {
        const auto found = find_profile(profile);
        result.profile = found.name;
        result.guideline_id = found.guideline_id;
        // The profile is judged before the tools, so an unsuitable profile is reported even where
        // programs are missing too.
        require_productive(found);
        require_tools(found, output);
        result.ok = true;
    } catch (const Stopped& stop) {
        result.error_code = stop.code;
        result.message = stop.message;
    } catch (const PackError& error) {
        result.error_code = error.code;
        result.message = error.what();
    }
    return result;
}

OutputResult join_to_zugferd_pdf(const fs::path& base_pdf, const fs::path& xml)
{
    // An empty job stands in, as there is no snapshot. It is a named local because the run keeps a
    // reference to it.
    const OutputJob none;
    return ZugferdRun(none, {}).join_files(base_pdf, xml);
}

OutputResult write_zugferd_xml(const OutputJob& job, const std::string& profile)
{
    return ZugferdRun(job, profile).write_xml();
}

OutputResult write_zugferd_pdf(const OutputJob& job, const std::string& profile,
    const pdf::PDFGeneratorBridge& bridge, pdf::BasePdfRequest base)
{
    return ZugferdRun(job, profile).write_pdf(bridge, base);
}

}
