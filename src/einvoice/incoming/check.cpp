/*
 * Checks incoming invoices, XML files or PDFs with an embedded XML, and gives each a status,
 * findings and a message. `check_files` takes every `Check` through the same steps: `begin` reads
 * the file and either asks the ZUGFeRD pack or sets a file aside for the official validator, one
 * validator run serves all that were set aside, `take` hands each its answer, and `end` adds the
 * PDF/A result and closes the check. A fault of the document leads to RED, while a tool that fails
 * leaves an error code and no verdict.
 */
#include "einvoice/incoming/check.h"

#include "einvoice/checks/rule_texts.h"
#include "einvoice/incoming/pdf_steps.h"
#include "einvoice/xrechnung/kosit.h"
#include "einvoice/xrechnung/specification_id.h"
#include "einvoice/zugferd/profile_rules.h"
#include "einvoice/zugferd/profiles.h"
#include "foundation/files/file_copy.h"
#include "foundation/hash.h"
#include "foundation/log.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "pdf/files/embedded_files.h"
#include "pdf/files/verapdf.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>
#include <future>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("incoming_check");

// Goes to the official validator as a plain XML file, but to the pack when it comes out of a PDF;
// see `rules_for`.
constexpr const char* PLAIN_EN16931 = "urn:cen.eu:en16931:2017";

// Codes of the pack's check for which the document is to blame.
constexpr std::string_view FAULTS_OF_DOCUMENT[]
    = {"xml_syntax_error", "guideline_id_not_found", "profile_not_found", "schematron_failed_asserts"};

struct Remedy {
    std::string_view code;
    const char* text;
};

// What the user does when there is no verdict.
constexpr Remedy REMEDIES[] = {
    {"no_active_bundle",
        "Bitte importieren und aktivieren Sie das XRechnung-Bundle der KoSIT in den Einstellungen unter "
        "„System“ mit dem „XR-Bundle Manager“."},
    {"no_active_pack",
        "Bitte importieren Sie das offizielle ZUGFeRD-Infopaket in den Einstellungen unter „System“ mit dem "
        "„ZUGFeRD Pack Manager“."},
    {"pack_verify_failed", "Das geht in den Einstellungen unter „System“ mit dem „ZUGFeRD Pack Manager“."},
    {"saxon_unavailable", "Bitte installieren Sie eine Java-Laufzeit und starten Sie Orvedo neu."},
};

// Goes by the extension alone, in any case: "RECHNUNG.PDF" counts, a PDF under another extension
// is read as XML.
bool is_pdf(const fs::path& file)
{
    return to_lower(from_path(file.extension())) == ".pdf";
}

// One error outweighs any number of warnings; findings of other kinds leave it GREEN.
std::string status_of(const Findings& findings)
{
    return has_errors(findings) ? "RED" : count(findings, Severity::warning) > 0 ? "YELLOW" : "GREEN";
}

std::string outcome_of(const FileCheck& check)
{
    if (check.status == "GREEN")
        return "Die Rechnung ist formal gültig.";
    if (check.status == "YELLOW")
        return fmt::format("Hinweise erkannt ({}).", count(check.findings, Severity::warning));
    return fmt::format(
        "Die Rechnung ist formal nicht gültig ({} Fehler).", count(check.findings, Severity::error));
}

// In two steps, since one run of the official validator serves many files.
class Check {
public:
    // Keeps references to the job's path and options, so the job has to outlive the check.
    explicit Check(const FileToCheck& job) : file_(job.file), options_(job.options) { }

    // Everything that needs no official validator.
    void begin()
    {
        guarded([&] {
            if (!is_pdf(file_))
                return check_xml(file_);
            PdfStep extraction(PdfStep::Kind::extract, file_);
            check_pdf();
            const auto xml = result_.xml;
            extraction.end({.attachment = result_.attachment,
                .guideline_id = xml.empty() ? "" : read_guideline_id(xml),
                .error_code
                = result_.status == "NO_XML_ATTACHMENT" ? "no_xml_attachment" : result_.error_code});
            if (xml.empty())
                return;
            validation_ = std::make_unique<PdfStep>(PdfStep::Kind::validate, xml);
            // Starts before the XML is checked, so that both run at the same time. The path is
            // copied, which keeps the other thread away from this object.
            pdfa_ = std::async(std::launch::async,
                [file = file_] { return pdf::PdfaValidationService().validate_pdf(file); });
            check_xml(xml);
        });
    }

    // One veraPDF at a time is enough for a computer.
    void wait_for_pdfa() const
    {
        // Not valid for an XML file or a PDF without an invoice. Waiting leaves the result in
        // place for `end`.
        if (pdfa_.valid())
            pdfa_.wait();
    }

    // What the official validator has to judge; empty when it has no part in this check.
    const fs::path& for_kosit() const { return for_kosit_; }
    void take(KositResult kosit)
    {
        guarded([&] { judge(std::move(kosit)); });
    }

    FileCheck end()
    {
        guarded([&] {
            std::error_code still_in_use;
            // The folder is deleted only if `leave_to_kosit` made one for a copy. If the validator
            // got the XML itself, the parent is a folder with other files in it and must stay.
            if (!for_kosit_.empty() && for_kosit_ != result_.xml)
                fs::remove_all(for_kosit_.parent_path(), still_in_use);
            // Has to come after the rules have been judged: `judge` and `ask_pack` replace the
            // whole list of findings and would wipe out this one.
            if (pdfa_.valid())
                judge_pdfa(pdfa_.get());
        });
        // Stable, so findings of equal severity keep the order of the reports.
        std::ranges::stable_sort(result_.findings, {}, &Finding::severity);
        if (result_.has_verdict() && result_.message.empty())
            result_.message = outcome_of(result_);
        // Closed last, so that the step records the final status and message, and before the
        // result is moved away. `end` can be called only once for that reason.
        if (validation_)
            validation_->end(result_);
        return std::move(result_);
    }

private:
    // Keeps one file's exception from ending the run for the others. Status and `for_kosit_` are
    // cleared, so half a check leaves no verdict and the file is not passed on to the validator.
    template <class Work>
    void guarded(Work work)
    {
        try {
            work();
        } catch (const std::exception& error) {
            LOG.error("Check failed: {}", error.what());
            result_.status.clear();
            for_kosit_.clear();
            give_up("check_failed", "Die Prüfung ist unerwartet abgebrochen: " + describe_error(error));
        }
    }

    // The document is at fault.
    void reject(const std::string& rule, const std::string& message, int line = 0)
    {
        result_.status = "RED";
        result_.findings.push_back({.rule = rule, .message = message, .line = line});
    }
    // A tool is: nothing is said about the document.
    void give_up(const std::string& code, const std::string& message)
    {
        result_.error_code = code;
        result_.message = message;
        // A code without a remedy keeps its message as it is.
        for (const auto& remedy : REMEDIES)
            if (remedy.code == code)
                result_.message += std::string(" ") + remedy.text;
    }

    void check_pdf()
    {
        result_.rules = Rules::pack;
        std::optional<pdf::EmbeddedFile> invoice;
        try {
            invoice = pdf::read_embedded_invoice(file_, options_.cancelled);
        } catch (const pdf::UnreadablePdf& error) {
            // A missing file or a cancelled check says nothing about the invoice and gets no
            // verdict; any other unreadable PDF is the document's own fault.
            if (error.reason == pdf::UnreadablePdf::Reason::missing)
                return give_up("pdf_not_found", error.what());
            if (error.reason == pdf::UnreadablePdf::Reason::cancelled)
                return give_up("cancelled", error.what());
            return reject("PDF", error.what());
        }
        if (!invoice) {
            result_.status = "NO_XML_ATTACHMENT";
            result_.message = NO_ATTACHMENT;
            return;
        }
        result_.attachment = invoice->name;
        const auto& work = options_.work.empty() ? options_.folder : options_.work;
        const auto xml = work / to_path(name() + "-eingebettet.xml");
        platform::write_file_atomic(xml, invoice->content);
        result_.xml = xml;
    }

    void judge_pdfa(const pdf::PdfaValidationResult& pdfa)
    {
        // A failed validation is a result too. With any other error code veraPDF gave no answer,
        // so only code and message are kept and the status is left alone.
        const bool was_checked = pdfa.ok || pdfa.error_code == "pdfa_failed";
        result_.pdfa_error_code = pdfa.error_code;
        result_.pdfa_message = pdfa.error_code == "verapdf_missing" ? pdfa.install_hint_short : pdfa.message;
        result_.report_pdfa = pdfa.report_path;
        if (!was_checked)
            return;
        result_.pdfa_ok = pdfa.is_pdfa;
        result_.pdfa_errors = pdfa.errors_count;
        if (!pdfa.is_pdfa)
            result_.findings.push_back({.rule = PDFA_RULE,
                .message = "Die PDF-Datei entspricht nicht PDF/A-3. " + pdfa.first_violation});
        // Turns an existing verdict RED but does not create one where the invoice itself could not
        // be judged.
        if (!pdfa.is_pdfa && result_.has_verdict())
            result_.status = "RED";
    }

    void check_xml(const fs::path& xml)
    {
        result_.xml = xml;
        try {
            const auto document = parse_foreign_xml_file(xml);
            const auto root = xml_name(xmlDocGetRootElement(document.get()));
            result_.specification = read_specification_id(document.get());
            if (root == "CrossIndustryDocument")
                return reject("BT-24",
                    "ZUGFeRD 1.0 gilt nicht mehr als E-Rechnung. Bitte fordern Sie eine aktuelle Rechnung "
                    "an.");
        } catch (const ForeignXmlError& error) {
            if (error.reason == ForeignXmlError::Reason::unreadable)
                return give_up("xml_not_found", error.what());
            return reject("XML", error.what(), error.line);
        }
        // A wish for the pack is passed over for an XRechnung, which `rules_for` then gives to the
        // official validator. A wish for that validator is always granted.
        const bool is_wanted
            = options_.rules && (options_.rules == Rules::kosit || !is_xrechnung(result_.specification));
        const auto rules = is_wanted ? options_.rules : rules_for(result_.specification, is_pdf(file_));
        if (!rules)
            return give_up("no_active_pack", "Es ist kein ZUGFeRD-Profilpaket aktiv.");
        result_.rules = *rules;
        *rules == Rules::kosit ? leave_to_kosit(xml) : ask_pack(xml);
    }

    // Its report is named after the file.
    void leave_to_kosit(const fs::path& xml)
    {
        if (!get_active_bundle_dir_optional())
            return give_up("no_active_bundle", "Es ist kein XRechnung-Bundle aktiv.");
        // A file that already has the right name is used where it is. The XML out of
        // "rechnung.pdf" is called "rechnung-eingebettet.xml", so it is copied as "rechnung.xml"
        // into a folder of its own, whose random name keeps checks apart.
        if (from_path(xml.stem()) == name()) {
            for_kosit_ = xml;
            return;
        }
        const auto folder = options_.folder / ("pruefung_" + to_hex(random_bytes(4)));
        fs::create_directory(folder);
        for_kosit_ = folder / to_path(name() + ".xml");
        platform::copy_file_with_time(xml, for_kosit_);
    }

    void judge(KositResult kosit)
    {
        result_.kosit_status = to_text(kosit.status);
        result_.findings = std::move(kosit.findings);
        result_.conformance = kosit.conformance;
        result_.assessment = kosit.assessment;
        result_.report_xml = take_report(kosit.report_xml);
        result_.report_html = take_report(kosit.report_html);
        if (!kosit.has_run())
            return give_up("kosit_" + to_lower(result_.kosit_status), kosit.message);
        // The validator's own decision has priority over the findings: what it rejects is RED even
        // without an error in the list, and what it accepts is YELLOW at worst.
        result_.status = kosit.is_acceptable() ? status_of(result_.findings) : "RED";
        if (kosit.is_acceptable() && result_.status == "RED")
            result_.status = "YELLOW"; // the validator itself accepts it
    }

    // Out of the run's own folder, which goes when it is empty.
    fs::path take_report(const fs::path& report) const
    {
        if (report.empty())
            return report;
        const auto place = options_.folder / report.filename();
        copy_file_atomic(report, place);
        fs::remove(report);
        std::error_code still_in_use;
        // Fails without an exception while the folder still holds reports of other files; the last
        // report to leave takes the folder with it.
        fs::remove(report.parent_path(), still_in_use);
        return place;
    }

    void ask_pack(const fs::path& xml)
    {
        auto answer
            = validate_zugferd(xml, {.reports_root = options_.folder, .cancelled = options_.cancelled});
        result_.profile = answer.profile;
        result_.xsd_ok = answer.xsd_ok;
        result_.schematron_ok = answer.schematron_ok;
        result_.failed_asserts = answer.svrl_failed_asserts;
        result_.findings = std::move(answer.findings);
        result_.svrl = answer.svrl_path;
        result_.report_xml = answer.summary_xml_path;
        // Codes in `FAULTS_OF_DOCUMENT` count as a judgement although the check did not run to its
        // end.
        const bool is_judged = answer.has_run()
            || std::ranges::find(FAULTS_OF_DOCUMENT, answer.error_code) != std::end(FAULTS_OF_DOCUMENT);
        if (!is_judged)
            return give_up(answer.error_code, answer.message);
        // Without this, a rejected document with an empty list of findings would come out GREEN.
        if (result_.findings.empty() && !answer.ok)
            return reject("BT-24",
                fmt::format("{} ({})", answer.message, text_or(result_.specification, "keine Angabe")));
        result_.status = status_of(result_.findings);
    }

    // Reports and their temporary files add to it, and a name has room for 255 bytes: some letters take four.
    std::string name() const
    {
        constexpr size_t MOST_BYTES = 200;
        constexpr size_t LETTERS = 50;
        const auto name = safe_segment(text_or(options_.name, from_path(file_.stem())), "rechnung");
        // Fifty letters of at most four bytes make 200. With the 16 bytes of "-eingebettet.xml"
        // that is 216, which leaves 39 for further additions. A name of 150 plain letters is not
        // cut.
        return name.size() > MOST_BYTES ? first_characters(name, LETTERS) : name;
    }

    const fs::path& file_;
    const FileCheckOptions& options_;
    fs::path for_kosit_;
    std::future<pdf::PdfaValidationResult> pdfa_;
    std::unique_ptr<PdfStep> validation_; // of a PDF's invoice
    FileCheck result_;
};

}

// Null means that a pack is needed and none is active. XRechnung is settled before the pack is
// looked up and so does not depend on it. An unknown specification goes to the pack if it comes
// from a PDF, otherwise to the official validator.
std::optional<Rules> rules_for(const std::string& specification, bool in_pdf)
{
    if (is_xrechnung(specification) || (specification == PLAIN_EN16931 && !in_pdf))
        return Rules::kosit;
    const auto pack = ZugferdPackManager().get_active_pack();
    if (pack && profile_of_guideline(*pack, specification))
        return Rules::pack;
    const bool is_of_pack = in_pdf || describe_specification(specification).starts_with("Factur-X");
    if (is_of_pack && !pack)
        return std::nullopt;
    return in_pdf ? Rules::pack : Rules::kosit;
}

FileCheck check_file(const fs::path& file, const FileCheckOptions& options)
{
    return check_files({{file, options}}).front();
}

std::vector<FileCheck> check_files(const std::vector<FileToCheck>& files)
{
    std::vector<Check> checks(files.begin(), files.end());
    std::vector<Check*> waiting;
    std::vector<fs::path> for_kosit;
    for (auto& check : checks) {
        check.begin();
        // A single file skips this wait, so its veraPDF can run beside the official validator.
        if (checks.size() > 1)
            check.wait_for_pdfa();
        if (!check.for_kosit().empty()) {
            // The pointers stay valid because `checks` does not grow any more.
            waiting.push_back(&check);
            for_kosit.push_back(check.for_kosit());
        }
    }
    if (!waiting.empty()) {
        // The shared run takes folder and cancellation from the first file, so files checked
        // together should agree in these.
        const auto& options = files.front().options;
        auto answers = validate_xrechnungen(for_kosit, {options.folder, options.cancelled});
        // Answers are matched by position, which is why `waiting` and `for_kosit` are filled in
        // step.
        for (size_t i = 0; i < waiting.size(); ++i)
            waiting[i]->take(std::move(answers[i]));
    }
    std::vector<FileCheck> results;
    for (auto& check : checks)
        results.push_back(check.end());
    return results;
}

}
