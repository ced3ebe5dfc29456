/*
 * Takes one invoice from its snapshot to an XML file or a PDF with the XML inside, and copies it
 * to the target only after the checks that apply have passed. OutputRun holds the state of one
 * run: the rules are chosen first, then the XML is composed, the letter made if there is one, the
 * XML judged, embedded and sent. A step ends the run by throwing Stopped, and guarded turns that
 * and other exceptions into the failure fields of the result. The functions at the end start such
 * a run, or use the same mapping and checks without one.
 */
#include "einvoice/outgoing/output_run.h"

#include "database/failure_text.h"
#include "einvoice/bundles/contract.h"
#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/reference.h"
#include "einvoice/mapping/document_mapping.h"
#include "einvoice/model/installed_specification.h"
#include "einvoice/outgoing/advice.h"
#include "einvoice/outgoing/export_log.h"
#include "einvoice/outgoing/file_names.h"
#include "einvoice/outgoing/sent_files.h"
#include "einvoice/xrechnung/generator.h"
#include "einvoice/xrechnung/kosit.h"
#include "einvoice/xrechnung/specification_id.h"
#include "einvoice/zugferd/profile_rules.h"
#include "einvoice/zugferd/profiles.h"
#include "einvoice/zugferd/saxon.h"
#include "foundation/event_log.h"
#include "foundation/files/common_files.h"
#include "foundation/files/file_copy.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "pdf/export/base_pdf.h"
#include "pdf/files/hybrid.h"
#include "pdf/files/verapdf.h"
#include "pdf/render/attachment_files.h"
#include "pdf/render/html_renderer.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "platform/process.h"
#include "sales/document/document_facts.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"

#include <chrono>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("einvoice_output");

constexpr const char* WORK_FOLDER = "kosit_gate";
constexpr const char* GATE_SWITCH = "OV_ZUGFERD_XR_KOSIT_GATE";

// A step that ends the run.
struct Stopped {
    Failure failure;
    std::string detail; // German: what exactly
    std::string code; // where the part below has one of its own
};

// Puts text, detail, next step and code into paragraphs of their own. An incomplete or cancelled
// run shows no code. Otherwise the code of the stop wins over that of the failure: an unsaved
// invoice shows "missing_snapshot_id", not the general code of letter_not_made.
std::string message_of(const Stopped& stop)
{
    const auto& words = describe(stop.failure);
    std::string message = words.text;
    if (!stop.detail.empty())
        message += "\n\n" + stop.detail;
    if (*words.next_step)
        message += fmt::format("\n\nNächste Aktion: {}", words.next_step);
    if (stop.failure != Failure::incomplete && stop.failure != Failure::cancelled)
        message += "\n\nFehlercode: " + text_or(stop.code, std::string(words.code));
    return message;
}

// An XRechnung is the profile that has its own bundle.
ZugferdProfile find_profile(const OutputFormat& format)
{
    // The kind decides first, so a profile that is still set in the format of an XRechnung has no
    // effect. A ZUGFeRD format may ask for the XRechnung profile too, and then no pack is needed.
    const auto wanted = format.kind == OutputKind::xrechnung ? XRECHNUNG_PROFILE : format.profile;
    if (to_upper(trimmed(wanted)) == XRECHNUNG_PROFILE)
        return xrechnung_profile();
    const auto pack = ZugferdPackManager().get_active_pack();
    if (!pack)
        throw Stopped{Failure::pack_missing};
    const auto profile = select_profile(*pack, wanted);
    if (!profile)
        throw Stopped{Failure::profile_missing, wanted};
    return *profile;
}

// The profile by whose rules the file says that it was written.
ZugferdProfile profile_of(const fs::path& xml)
{
    const auto guideline = read_guideline_id(xml);
    if (guideline.empty())
        throw Stopped{Failure::guideline_missing,
            "Die XML-Datei ist keine ZUGFeRD-Rechnung, oder sie nennt ihr Profil nicht."};
    // Starts with the XRechnung profile, so that the pack is only required for a file with another
    // guideline.
    auto profile = xrechnung_profile();
    if (!is_xrechnung(guideline)) {
        const auto found = profile_of_guideline(ZugferdPackManager().require_active_pack(), guideline);
        if (!found)
            throw Stopped{Failure::profile_missing, guideline};
        profile = *found;
    }
    // The guideline exactly as the file gives it; join_files passes it on into the metadata of the
    // PDF.
    profile.guideline_id = guideline;
    return profile;
}

// Tells three states apart, each with its own failure: no active bundle, a bundle that does not
// pass the sanity check, and one whose contract does not hold. The errors of the last two go to
// the log, while the user reads only the text of the failure. Exceptions other than
// AutogenContractError leave the last step and end in guarded.
fs::path sound_bundle()
{
    fs::path bundle;
    try {
        bundle = find_active_bundle();
    } catch (const std::exception&) {
        throw Stopped{Failure::bundle_missing};
    }
    if (const auto check = check_bundle_sanity(get_bundle_ref(bundle)); !check.is_valid()) {
        LOG.error("Bundle: {}", join(check.errors, " | "));
        throw Stopped{Failure::bundle_damaged};
    }
    try {
        verify_official_first_contract(resolve_official_first_context(bundle, get_artefacts_dir(bundle)));
    } catch (const AutogenContractError& error) {
        LOG.error("Bundle: {}", error.what());
        throw Stopped{Failure::bundle_unprepared};
    }
    return bundle;
}

void require_java()
{
    if (!platform::find_program("java"))
        throw Stopped{Failure::java_missing};
}

void require_verapdf()
{
    // The probe's own code picks the failure; a code that no table knows counts as
    // verapdf_missing.
    if (const auto probe = pdf::PdfaValidationService().probe_verapdf(); !probe.found)
        throw Stopped{failure_of(probe.error_code, Failure::verapdf_missing)};
}

// Inside a ZUGFeRD file the official check of XRechnung can be switched off, and is left out where no
// validator is installed.
bool skips_official_check()
{
    // " Off " switches the check off, since blanks and case do not count. Other text, such as "1",
    // leaves the decision to whether a validator is available.
    const auto value = to_lower(trimmed(platform::environment(GATE_SWITCH)));
    return value == "0" || value == "no" || value == "off" || value == "false"
        || !get_validator_info().is_available();
}

// Maps the snapshot and then lays over it what the format decides. The run, buyer_reference and
// check_document all come through here, so that the form shows the same values that the file will
// have. For a business an empty buyer reference is filled with the customer number, or with the
// customer id where there is no number; for other recipients it stays as it is.
EInvoice invoice_of(const Json& snapshot, const OutputFormat& format)
{
    const auto default_dir = text_at(snapshot, "attachments.default_dir");
    // The mapping asks for one attachment at a time, so each item is wrapped in a list of its own
    // together with the default folder of the whole snapshot. An empty path means that no file was
    // found.
    auto invoice = map_document(snapshot, [&](const Json& item) {
        const auto files
            = pdf::attachment_files({{"items", Json::array({item})}, {"default_dir", default_dir}});
        return files.empty() ? fs::path() : files.front().path;
    });
    // An empty specification leaves the one from the mapping, and ZUGFeRD ignores the choice.
    if (format.kind == OutputKind::xrechnung && !format.specification.empty())
        invoice.specification = format.specification;
    // Whoever is no authority accepts what he can recognise.
    if (format.recipient == Recipient::business && invoice.buyer_reference.empty())
        invoice.buyer_reference
            = trimmed(first_text(snapshot, {"buyer.customer_number", "buyer.customer_id"}));
    return invoice;
}

// Rules that were installed beside the program add to its own.
void add_installed_rules(Findings& findings, const EInvoice& invoice)
{
    try {
        // The search also covers what this loop has added, so a rule that reports twice appears
        // once. Findings with a rule that the program's own checks have already reported are
        // dropped.
        for (auto& finding : check_installed_rules(invoice, SpecLoader().get_all_preflight_rules()))
            if (std::ranges::find(findings, finding.rule, &Finding::rule) == findings.end())
                findings.push_back(std::move(finding));
    } catch (const std::exception&) {
        // Hardly anybody has installed any.
    }
}

// The order counts: the advice is in the list before the installed rules come, and these skip a
// rule that is already there. Installed rules and the check of the syntax apply to the XRechnung
// profile only, also when it is used inside ZUGFeRD. The comparison with the letter applies to
// both.
Findings check(
    const EInvoice& invoice, const Json& snapshot, const ZugferdProfile& profile, const OutputFormat& format)
{
    auto findings = profile.is_xrechnung() ? check_invoice(invoice, format.recipient)
                                           : check_for_profile(invoice, profile);
    add_advice(findings, snapshot);
    if (profile.is_xrechnung()) {
        add_installed_rules(findings, invoice);
        std::ranges::move(
            check_syntax(invoice, effective_syntax(snapshot, format)), std::back_inserter(findings));
    }
    std::ranges::move(compare_with_letter(invoice, snapshot), std::back_inserter(findings));
    return findings;
}

// Serves one call only. guarded moves the result out at the end, so a second call on the same
// object would not start with a fresh one.
class OutputRun {
public:
    explicit OutputRun(const OutputJob& job) : job_(job), format_(job.format) { }

    OutputResult check_requirements()
    {
        return guarded([&] {
            require_rules();
            // write calls require_rules only, so there a missing renderer or veraPDF shows up as
            // late as the letter or the PDF/A check. Asking here first spares the user that wait.
            if (format_.kind == OutputKind::zugferd_pdf) {
                require_verapdf();
                if (!pdf::html_renderer_available())
                    throw Stopped{Failure::letter_not_made, pdf::HTML_RENDERER_MISSING};
            }
        });
    }

    // Without a target the checked XML stays in the program's own folder.
    OutputResult write(const fs::path& target)
    {
        target_ = target;
        const auto start = std::chrono::steady_clock::now();
        // No profile has been chosen yet, so this entry names the one from the format.
        record("started", {{"step", "start"}});
        log_.info("START frozen={} embedded=True central_paths=True settings_store=True",
            is_packaged() ? "True" : "False");
        log_.info("XR_XML_GENERATE_START syntax={}", syntax());
        auto result = guarded([&] {
            const auto invoice = read_invoice();
            if (!target.empty())
                log_.info("OUTPUT_SELECTED file={}", from_path(target.filename()));
            log_.info("OUTPUT_SELECTED_SYNTAX syntax={}", syntax());
            require_rules();
            if (!bundle_.empty())
                log_.info("BUNDLE_RESOLVED active={} bundle_root={} central_paths=True",
                    from_path(bundle_.filename()), from_path(bundle_));
            temp_xml_ = temporary_file(WORK_FOLDER, "XR_TEMP_", ".xml");
            // "XR_TEMP_1.xml" becomes "XR_TEMP_1_validation_report.xml": the extension is dropped
            // first, then the new ending is appended.
            temp_report_ = fs::path(temp_xml_).replace_extension() += "_validation_report.xml";
            log_.info("EXPORT_GATE_START target={} temp_xml={} temp_report={}", from_path(target_),
                from_path(temp_xml_), from_path(temp_report_));
            log_.info("EXPORT_GATE_START_SYNTAX syntax={}", syntax());
            const auto xml = compose(invoice); // what is missing is said before the slow steps
            const bool is_pdf = format_.kind == OutputKind::zugferd_pdf;
            // Comes before judge, so a letter that cannot be made ends the run before a validator
            // is started.
            const auto letter = is_pdf ? make_letter() : fs::path();
            judge(xml);
            if (is_pdf)
                embed_into(letter);
            // Steps report a failure by throwing, so this is reached only when none of them has
            // objected.
            if (!target.empty())
                send_to(target);
        });
        // Outside guarded, so that failed runs are recorded too. The facts come from the returned
        // result, because result_ has been moved from by now.
        record(
            result.ok() ? "completed" : "failed", facts_of(result), std::chrono::steady_clock::now() - start);
        return result;
    }

    // The files are the user's: what is wrong with the PDF he only learns.
    OutputResult join_files(const fs::path& base, const fs::path& xml)
    {
        return guarded([&] {
            // Has to come before embed, which reads both the profile and the guideline in the
            // result.
            profile_ = profile_of(xml);
            result_.profile = profile_.name;
            result_.guideline_id = profile_.guideline_id;
            result_.file = embed(base, xml);
            // Adds notes at most: a PDF that deviates from PDF/A-3 is still a success, and the
            // file stays in the result.
            note_pdfa(pdf::PdfaValidationService().validate_pdf(result_.file));
        });
    }

private:
    // Runs the steps and turns whatever they throw into a failure. What they had stored by then,
    // such as findings and report paths, goes out with it. A PackError brings its own code, and
    // one that is in no table counts as a damaged pack; the remaining exceptions become
    // "unexpected" with their description as the detail.
    template <class Work>
    OutputResult guarded(Work work)
    {
        try {
            work();
        } catch (const Stopped& stop) {
            fail(stop);
        } catch (const PackError& error) {
            fail({failure_of(error.code, Failure::pack_damaged), error.what(), error.code});
        } catch (const std::exception& error) {
            fail({Failure::unexpected, database::describe_failure(error)});
        }
        // A member is not moved by a plain return; it would be copied.
        return std::move(result_);
    }

    void fail(const Stopped& stop)
    {
        result_.failure = stop.failure;
        result_.error_code = text_or(stop.code, std::string(describe(stop.failure).code));
        result_.message = message_of(stop);
        // Only judge_by_validator sets the status, and it writes its own lines. They are therefore
        // left out for later failures as well, for example when an accepted file cannot be written
        // to its target.
        if (!result_.status.empty()) // the log says what came of the verdict
            return;
        const auto reason = trimmed(result_.error_code + " " + stop.detail);
        for (const auto* step : {"EXPORT_GATE_FAIL", "EXPORT_GATE_ABORT"}) {
            log_.error("{} err={}", step, reason);
            log_.error("XR_XML_GENERATE_FAIL syntax={} err={}", syntax(), reason);
        }
    }

    bool is_draft() const { return sales::document_status(job_.snapshot) == sales::DocumentStatus::DRAFT; }

    // Asks for the effective syntax and not the chosen one, so that the log names what the file
    // will really have.
    std::string syntax() const { return to_text(effective_syntax(job_.snapshot, format_)); }

    void stop_if_cancelled() const
    {
        // The function may be unset, as in the jobs that check_requirements and
        // join_to_zugferd_pdf build; such a run goes on to its end.
        if (job_.cancelled && job_.cancelled())
            throw Stopped{Failure::cancelled};
    }

    // Sets the profile and the bundle on which compose, judge and embed rely, so it has to run
    // before them. The XRechnung profile needs a bundle, the others the active pack and Saxon.
    void require_rules()
    {
        profile_ = find_profile(format_);
        if (format_.kind != OutputKind::xrechnung)
            result_.profile = profile_.name;
        if (profile_.is_xrechnung()) {
            bundle_ = sound_bundle();
            // Java and the validator are a must only for an XRechnung on its own. Inside ZUGFeRD
            // the official check may be left out, which judge decides later.
            if (format_.kind == OutputKind::xrechnung) {
                require_java();
                if (const auto validator = get_validator_info(); !validator.is_available())
                    throw Stopped{Failure::validator_not_run, validator.problem};
            }
            return;
        }
        if (!profile_.is_for_customers())
            throw Stopped{Failure::profile_not_for_customers};
        if (profile_.guideline_id.empty())
            throw Stopped{Failure::guideline_missing};
        // Here the guideline is known beforehand; for the XRechnung profile judge takes it from
        // the verdict or from the written XML.
        result_.guideline_id = profile_.guideline_id;
        ZugferdPackManager().require_active_pack(); // unchanged since it was installed
        require_java();
        if (!saxon_problem().empty())
            throw Stopped{Failure::saxon_missing};
    }

    EInvoice read_invoice()
    {
        // Catches only to log which step went wrong. The plain throw passes on the same exception,
        // and guarded makes the failure of it.
        try {
            auto invoice = invoice_of(job_.snapshot, format_);
            log_.info("UI_TO_CDM_OK");
            return invoice;
        } catch (const std::exception& error) {
            log_.error("EXCEPTION err={}", error.what());
            log_.error("TRACE\n{}", sanitize_exception(error).text);
            log_.error("UI_TO_CDM_FAIL err={}", error.what());
            throw;
        }
    }

    // Stops at errors before any XML is written; findings of lesser weight let the run go on. The
    // findings stay in the result, so the caller can show what is missing.
    std::string compose(const EInvoice& invoice)
    {
        result_.findings = check(invoice, job_.snapshot, profile_, format_);
        refuse_incomplete();
        if (!profile_.is_xrechnung())
            return write_profile_xml(invoice, profile_);
        log_.info("GENERATOR_READY bundle={}", from_path(bundle_));
        log_.info("XR_XML_GENERATE_START syntax={}", syntax());
        auto generated = XRechnungGenerator(bundle_).generate(
            invoice, effective_syntax(job_.snapshot, format_), format_.recipient);
        // These take the place of the findings from check and may hold errors of their own, hence
        // the second refusal.
        result_.findings = std::move(generated.findings);
        refuse_incomplete();
        return std::move(generated.xml);
    }

    void refuse_incomplete() const
    {
        if (has_errors(result_.findings))
            throw Stopped{Failure::incomplete};
    }

    // The letter as PDF/A-3b, which can carry the XML.
    fs::path make_letter()
    {
        // The letter is made from the stored version, which is found by its id in the repository;
        // without either there is nothing to start from.
        if (job_.snapshot_id.empty() || !job_.repository)
            throw Stopped{
                Failure::letter_not_made, "Die Rechnung ist nicht gespeichert.", "missing_snapshot_id"};
        const auto number = sales::document_number(job_.snapshot);
        // Only a draft forces a new letter, because its content can still change while the number
        // stays the same.
        auto letter = pdf::ensure_base_pdf({.snapshot_id = job_.snapshot_id,
                                               .doc_id = number,
                                               .file_stem = number,
                                               .force_refresh = is_draft()},
            *job_.repository, pdf::PDFGeneratorBridge({.window = {.editor_logo_path = job_.logo_path}}));
        if (letter.ok)
            return std::move(letter.file);
        // Each detail that has a value gets a line with its caption. With a report path alone the
        // user reads just "Report: …", and with no detail at all the message of the issue.
        const auto& details = letter.issue.details;
        std::vector<std::string> lines;
        for (const auto& [caption, key] : {std::pair("Anhang: ", "attachment_name"),
                 {"Kurzursache: ", "first_violation"}, {"Report: ", "report_path"}})
            if (const auto value = text_at(details, key); !value.empty())
                lines.push_back(caption + value);
        throw Stopped{failure_of(letter.issue.code, Failure::letter_not_made),
            lines.empty() ? letter.issue.message : join(lines, "\n"), letter.issue.code};
    }

    void judge(const std::string& xml)
    {
        stop_if_cancelled();
        // The file holds a whole invoice, so other users of the computer get no access to it.
        platform::write_file_atomic(temp_xml_, xml, platform::Access::owner_only);
        // Set before the verdict, so that a rejected run still hands out the XML that was judged.
        result_.file = temp_xml_;
        log_.info("GEN_DONE bytes={} temp_xml={}", xml.size(), from_path(result_.file));
        log_.info("XR_XML_GENERATE_OK syntax={} bytes={}", syntax(), xml.size());
        // Another profile than XRechnung is judged by the rules of its pack. An XRechnung on its
        // own always goes to the official validator; inside ZUGFeRD it does so unless
        // skips_official_check says no.
        if (!profile_.is_xrechnung())
            judge_by_profile();
        else if (format_.kind == OutputKind::xrechnung || !skips_official_check())
            judge_by_validator();
        else
            result_.guideline_id = read_guideline_id(result_.file); // both verdicts stay unset
        // Reached only when the verdict did not throw. A run that failed earlier is recorded with
        // an empty digest.
        digest_ = short_digest(xml);
        stop_if_cancelled();
    }

    void judge_by_profile()
    {
        auto verdict
            = validate_zugferd(result_.file, {.profile_name = profile_.name, .cancelled = job_.cancelled});
        // Everything is stored before the first throw, so that a rejection carries its findings
        // and reports.
        result_.xsd_ok = verdict.xsd_ok;
        result_.schematron_ok = verdict.schematron_ok;
        result_.findings = std::move(verdict.findings);
        result_.report_xml = verdict.summary_xml_path;
        result_.svrl = verdict.svrl_path;
        // Comes before the look at the verdict, since a validation that was broken off may also be
        // not ok. The run then ends as cancelled and not as rejected.
        stop_if_cancelled();
        // A code that is in the table decides. Otherwise it depends on whether the rules have run:
        // rejected if so, rules_not_run if not. A verdict without a code is reported as
        // "schema_failed".
        if (!verdict.ok)
            throw Stopped{failure_of(verdict.error_code,
                              verdict.has_run() ? Failure::rejected : Failure::rules_not_run),
                verdict.message, text_or(verdict.error_code, "schema_failed")};
    }

    void judge_by_validator()
    {
        log_.info("KOSIT_START temp_xml={}", from_path(result_.file));
        auto verdict = validate_xrechnung(result_.file, {.cancelled = job_.cancelled});
        result_.guideline_id = verdict.specification;
        result_.status = to_upper(to_text(verdict.status));
        // The validator removes its own after a few more runs.
        const bool is_kept = !verdict.report_xml.empty() && safe_copy_file(verdict.report_xml, temp_report_);
        // If there is no report or the copy fails, the path of the validator is passed on as it
        // is.
        result_.report_xml = is_kept ? temp_report_ : verdict.report_xml;
        log_.info("KOSIT_DONE status={} report={} errors={} warnings={}", result_.status,
            from_path(result_.report_xml), count(verdict.findings, Severity::error),
            count(verdict.findings, Severity::warning));
        result_.report_html = verdict.report_html;
        // The validator gives one verdict, so both flags get the same value. If it has not run,
        // they stay unset and the findings of the generator remain.
        if (verdict.has_run()) {
            result_.xsd_ok = result_.schematron_ok = verdict.is_acceptable();
            result_.findings = std::move(verdict.findings);
        }
        stop_if_cancelled();
        if (verdict.is_acceptable())
            return;
        log_.warning("EXPORT_BLOCKED status={} target_not_written={}", result_.status, from_path(target_));
        // A validator that has run and does not accept means rejected. Only when it has not run is
        // the cause looked for: first in Java, then in the validator itself.
        throw Stopped{verdict.has_run()   ? Failure::rejected
                : verdict.java_has_failed ? Failure::java_failed
                                          : Failure::validator_not_run,
            verdict.message};
    }

    void embed_into(const fs::path& letter)
    {
        // Remembered here because the PDF takes the place of the XML in the result, and send_to
        // needs both.
        xml_ = result_.file;
        const auto hybrid = embed(letter, xml_);
        const auto check = pdf::PdfaValidationService().validate_pdf(hybrid);
        result_.pdfa_ok = check.passed();
        if (!check.passed())
            throw Stopped{failure_of(check.error_code, Failure::pdfa_failed),
                text_or(check.first_violation, check.message)
                    + (check.report_path.empty() ? "" : "\nReport: " + from_path(check.report_path))};
        // Last, so that after a failed PDF/A check the result still names the XML and not the PDF
        // that was refused.
        result_.file = hybrid;
    }

    // Puts the XML into a new temporary file and leaves the base as it is. The guideline in the
    // result must be set by now, which require_rules, judge or join_files has done.
    fs::path embed(const fs::path& base, const fs::path& xml)
    {
        const bool is_xrechnung = profile_.is_xrechnung();
        const auto hybrid = temporary_file(WORK_FOLDER, "zugferd_hybrid_", ".pdf");
        try {
            // Programs that read such invoices find the XML by its attachment name, so the two
            // names must stay as they are. A ZUGFeRD profile that is not for customers gets here
            // only through join_files, because require_rules refuses it in a normal run.
            pdf::embed_attachment({.base_pdf = base,
                .attachment_xml = xml,
                .output_pdf = hybrid,
                .attachment_name = is_xrechnung ? "xrechnung.xml" : "factur-x.xml",
                .mime_type = "text/xml",
                .af_relationship = profile_.is_for_customers() ? "Alternative" : "Data",
                .description = "ZUGFeRD/Factur-X invoice XML",
                .profile_meta = {{"profile", profile_.name}, {"guideline_id", result_.guideline_id},
                    {"xmp_version", is_xrechnung ? "3.0" : "1.0"}},
                .cancelled = job_.cancelled});
        } catch (const pdf::PdfPostprocessorError& error) {
            // Breaking off can surface as this same error, so the question of cancelling comes
            // first.
            stop_if_cancelled();
            throw Stopped{
                Failure::unexpected, "Das XML konnte nicht in die PDF-Datei gelegt werden.", error.what()};
        }
        return hybrid;
    }

    void note_pdfa(const pdf::PdfaValidationResult& check)
    {
        // Any other code than "pdfa_failed" means that there was no verdict, for example because
        // the tool could not run. pdfa_ok then stays unset, and the note says "not checked" and
        // not "deviates".
        if (!check.ok && check.error_code != "pdfa_failed") {
            result_.notes.push_back("Ob die Datei PDF/A-3 entspricht, ist nicht geprüft: " + check.message);
            return;
        }
        result_.pdfa_ok = check.passed();
        if (!check.passed())
            result_.notes.push_back(
                "Die Datei entspricht nicht PDF/A-3, weil schon die Basis-PDF davon abweicht. "
                + check.first_violation);
    }

    void send_to(const fs::path& target)
    {
        try {
            // Replaces the target in one step, so a copy that fails does not leave half a file
            // under that name.
            copy_file_atomic(result_.file, target);
        } catch (const std::system_error& error) {
            log_.error("TARGET_WRITE_FAIL target={} err={}", from_path(target), error.what());
            throw Stopped{Failure::not_written, describe_system_error(error.code())};
        }
        log_.info("TARGET_WRITE_OK target={}", from_path(target));
        // The result now names the target, while `written` keeps the temporary path. The copy for
        // the document is taken from there, where changes to the target do not reach it.
        const auto written = std::exchange(result_.file, target);
        if (is_draft())
            result_.notes.push_back(
                "Die Rechnung ist noch ein Entwurf. Bitte setzen Sie sie auf „Final“, bevor Sie "
                "die Datei versenden: Sonst fehlt sie in Mahnwesen und Export.");
        switch (format_.kind) {
        case OutputKind::xrechnung:
            copy_attachments(result_, job_.snapshot, target);
            return keep_sent_file(result_, job_, sales::KIND_XR_XML, written);
        case OutputKind::zugferd_xml:
            return keep_sent_file(result_, job_, sales::KIND_ZUGFERD_XML, written);
        // Two files are kept with the document: the XML alone and the PDF that contains it.
        case OutputKind::zugferd_pdf:
            keep_sent_file(result_, job_, sales::KIND_ZUGFERD_XML, xml_);
            return keep_sent_file(result_, job_, sales::KIND_ZUGFERD_HYBRID_PDF, written);
        }
    }

    // The record has no third state, so a check that did not run is written as false; the result
    // itself keeps the two apart. In a run, pdfa_ok gets its value only after embed has returned,
    // so its presence shows that the PDF was made.
    Json facts_of(const OutputResult& result) const
    {
        return {{"guideline_id", result.guideline_id}, {"xsd_ok", result.xsd_ok.value_or(false)},
            {"schematron_ok", result.schematron_ok.value_or(false)}, {"sha256_short", digest_},
            {"hybrid_written", result.pdfa_ok.has_value()}, {"error_code", result.error_code}};
    }

    // A run for ZUGFeRD; an XRechnung has a log of its own.
    void record(
        const std::string& outcome, const Json& facts, std::chrono::duration<double> duration = {}) const
    {
        if (format_.kind == OutputKind::xrechnung)
            return;
        const bool is_pdf = format_.kind == OutputKind::zugferd_pdf;
        const auto* service = is_pdf ? "zugferd_e2e_snapshot_service" : "zugferd_cii_generator_service";
        const auto id = short_digest(job_.snapshot_id);
        Json extra{{"snapshot_id_short", id}, {"profile", text_or(profile_.name, format_.profile)}};
        extra.update(facts);
        // write calls this outside guarded, so an exception from the log would reach the caller
        // and spoil a run that is already finished. It is only noted as a warning.
        try {
            log_run_metadata({.event = (is_pdf ? "zugferd_e2e_snapshot." : "zugferd_cii.generate.") + outcome,
                .command = {service},
                .versions = {{"component", service}},
                .hashes = {{"snapshot_id_short", id}},
                .exit_code = 0,
                .duration_sec = duration.count(),
                .extra = std::move(extra)});
        } catch (const std::exception& error) {
            LOG.warning("Lauf nicht aufgezeichnet: {}", error.what());
        }
    }

    // Only references: the job has to live as long as the run, which the functions at the end see
    // to.
    const OutputJob& job_;
    const OutputFormat& format_;
    ZugferdProfile profile_;
    fs::path bundle_;
    fs::path target_; // empty when nothing is to be sent
    fs::path temp_xml_;
    fs::path temp_report_; // the official one on it
    fs::path xml_; // inside the PDF
    std::string digest_; // of the XML that was accepted
    ExportLog log_;
    OutputResult result_;
};

}

Syntax effective_syntax(const Json& snapshot, const OutputFormat& format)
{
    // A credit note, type code 381, becomes CII even when UBL was chosen, and so does everything
    // in ZUGFeRD. An XRechnung with type code 380 and UBL stays UBL.
    const bool is_credit_note = sales::resolve_invoice_kind(snapshot).type_code == "381";
    return is_credit_note || format.kind != OutputKind::xrechnung ? Syntax::CII : format.syntax;
}

std::string suggested_name(const Json& snapshot, const OutputFormat& format)
{
    const auto number = sales::document_number(snapshot);
    // Uses the effective syntax, so that the name of a credit note says CII although the format
    // still says UBL.
    return format.kind == OutputKind::xrechnung
        ? xrechnung_file_name(number, effective_syntax(snapshot, format))
        : format.kind == OutputKind::zugferd_xml ? zugferd_xml_name(number, format.profile)
                                                 : zugferd_pdf_name(number, format.profile);
}

std::string buyer_reference(const Json& snapshot, const OutputFormat& format)
{
    // Goes through the whole mapping, so the fallback to the customer number is included.
    return invoice_of(snapshot, format).buyer_reference;
}

// A profile that cannot be found does not end the check: it becomes a finding on BT-24, and the
// other checks go on with a profile that has little more than its name. There is no guarded around
// this, so an exception from the mapping reaches the caller.
Findings check_document(const Json& snapshot, const OutputFormat& format)
{
    Findings findings;
    ZugferdProfile profile{.name = format.profile};
    try {
        profile = find_profile(format);
    } catch (const Stopped& stop) {
        findings = {{.term = "BT-24", .field = "ZUGFeRD-Profil", .message = describe(stop.failure).text}};
    }
    std::ranges::move(
        check(invoice_of(snapshot, format), snapshot, profile, format), std::back_inserter(findings));
    return findings;
}

OutputResult check_requirements(const OutputFormat& format)
{
    // The format is enough here, since no invoice is read.
    const OutputJob job{.format = format};
    return OutputRun(job).check_requirements();
}

OutputResult write_output(const OutputJob& job, const fs::path& target)
{
    return OutputRun(job).write(target);
}

OutputResult try_output(const OutputJob& job)
{
    // The empty target makes write leave out send_to, so no attachments are copied and no sent
    // file is kept with the document.
    return OutputRun(job).write({});
}

OutputResult join_to_zugferd_pdf(const fs::path& base_pdf, const fs::path& xml)
{
    // Stands in a variable because the run only refers to it. Its default format does not choose
    // the profile; that comes from the XML.
    const OutputJob none;
    return OutputRun(none).join_files(base_pdf, xml);
}

}
