/*
 * Checks an XML invoice in two stages against the active profile pack: first the profile's schema,
 * then its rules, which a Java run of Saxon turns into an SVRL report. One short-lived object
 * carries a check from start to end, and its steps share one result that collects findings, two
 * verdict flags and the first error code. The steps build on each other: the profile must be known
 * before either stage, and the schema verdict must be settled before the rules add their findings.
 * Whatever the outcome, the verdict is then worked out, a summary report is attempted and the run
 * is logged.
 */
#include "einvoice/zugferd/profile_rules.h"

#include "einvoice/checks/rule_texts.h"
#include "einvoice/xrechnung/specification_id.h"
#include "einvoice/xrechnung/svrl_reader.h"
#include "einvoice/zugferd/profiles.h"
#include "einvoice/zugferd/saxon.h"
#include "foundation/event_log.h"
#include "foundation/files/xml_schema.h"
#include "foundation/files/xml_writer.h"
#include "foundation/hash.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/java.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("zugferd_validator");

struct Wording {
    std::string_view code;
    const char* message;
};

// Each code passed to `fail` here needs a row, or the user sees the bare code. Codes that arrive
// with a PackError and have no row are shown that way too.
constexpr Wording WORDINGS[] = {
    {"xml_not_found", "Die XML-Datei wurde nicht gefunden."},
    {"no_active_pack", "Es ist kein ZUGFeRD-Profilpaket aktiv."},
    {"pack_verify_failed", "Das aktive ZUGFeRD-Profilpaket wurde verändert. Bitte erneut installieren."},
    {"profile_not_found", "Das aktive Profilpaket enthält dieses Profil nicht."},
    {"guideline_id_not_found", "Die Datei nennt kein Profil, das das aktive Profilpaket kennt."},
    {"xsd_entry_missing", "Im Profilpaket fehlt das Schema des Profils."},
    {"xsd_schema_parse_error", "Das Schema des Profils ist nicht lesbar."},
    {"xml_syntax_error", "Die XML-Datei ist beschädigt."},
    {"saxon_unavailable", "Für die Prüfung der Regeln fehlt Java oder Saxon."},
    {"schematron_compiled_xslt_missing", "Im Profilpaket fehlen die Regeln des Profils."},
    {"schematron_engine_failed", "Die Prüfung der Regeln ist abgebrochen."},
    {"svrl_output_missing", "Die Prüfung der Regeln hat keinen Bericht geschrieben."},
    {"svrl_invalid_root", "Der Bericht der Regelprüfung ist nicht lesbar."},
    {"schematron_failed_asserts", "Die Rechnung verletzt Regeln ihres Profils."},
    {"cancelled", "Die Prüfung wurde abgebrochen."},
    {"validator_unhandled_exception", "Bei der Prüfung ist ein unerwarteter Fehler aufgetreten."},
};

std::string message_of(const std::string& code)
{
    const auto wording = std::ranges::find(WORDINGS, code, &Wording::code);
    return wording == std::end(WORDINGS) ? code : wording->message;
}

// Only a root whose name starts with "CrossIndustry" is asked for its specification. Other roots,
// such as a UBL "Invoice", give an empty string, so without a chosen profile the check looks up a
// profile for an empty guideline.
std::string guideline_of(const xmlDoc* document)
{
    const bool is_cii = xml_name(xmlDocGetRootElement(document)).starts_with("CrossIndustry");
    return is_cii ? read_specification_id(document) : std::string();
}

Finding to_finding(const SvrlIssue& issue)
{
    // Only the exact word "warning" makes a warning; every other severity, an empty one included,
    // counts as an error and so can fail the rules.
    Finding finding{.severity = issue.severity == "warning" ? Severity::warning : Severity::error,
        .rule = issue.rule_id,
        .place = issue.location,
        .message = issue.message,
        .test = issue.test};
    explain(finding);
    return finding;
}

// Two runs at the same time must not read each other's report.
std::string file_stem(const std::string& profile)
{
    // Each call draws new random bytes, so the SVRL report and the summary of one run have
    // different stems. Spaces become underscores first: "EN 16931" goes in as "EN_16931".
    return file_stamp() + "_" + to_hex(random_bytes(4)) + "_"
        + safe_segment(replace_all(profile, " ", "_"), "unknown");
}

// One check of one file. It keeps references to the path and the options, so both must outlive it,
// and it is good for a single `run`, which moves the result out.
class Validation {
public:
    Validation(const fs::path& xml_path, const ZugferdValidationOptions& options)
        : xml_path_(xml_path), options_(options)
    {
    }

    ZugferdValidationResult run()
    {
        try {
            // Asks for the active pack without demanding that it is intact. A changed pack is
            // turned down later in `check`, and the summary and the log can still name it.
            pack_ = ZugferdPackManager().get_active_pack();
            record("zugferd_validate.started");
            check();
        } catch (const PackError& error) {
            fail(error.code);
        } catch (const std::exception& error) {
            // The text of an unexpected exception goes to the log only; the result carries the
            // fixed code.
            LOG.error("Prüfung abgebrochen: {}", error.what());
            fail("validator_unhandled_exception");
        }
        // Needs both verdicts and no error code. A file that only breaks the schema has no error
        // code, yet `ok` is false and the message comes from the second branch below.
        result_.ok = result_.xsd_ok && result_.schematron_ok && result_.error_code.empty();
        // `cause_` is empty unless the Java run failed; `trimmed` then removes the space left at
        // the end. When everything passes, the message stays empty.
        if (!result_.error_code.empty())
            result_.message = trimmed(message_of(result_.error_code) + " " + cause_);
        else if (!result_.xsd_ok)
            result_.message = "Die Datei entspricht nicht dem Schema ihres Profils.";
        // Must come after `ok` is set, because the summary prints it, and before the result is
        // moved out, because it fills in `summary_xml_path`.
        write_summary();
        // Broken rules set an error code and are logged as "failed"; a file that breaks only the
        // schema is logged as "completed".
        record(result_.error_code.empty() ? "zugferd_validate.completed" : "zugferd_validate.failed");
        return std::move(result_);
    }

private:
    // The first cause stays.
    void fail(const std::string& code)
    {
        // After "xsd_entry_missing", for example, the rules still run, but a later
        // "schematron_failed_asserts" does not replace the code.
        if (result_.error_code.empty())
            result_.error_code = code;
    }

    void check()
    {
        if (!is_file(xml_path_))
            return fail("xml_not_found");
        if (!pack_)
            return fail("no_active_pack");
        if (!pack_->verified)
            return fail("pack_verify_failed");
        XmlDocument document;
        try {
            document = parse_foreign_xml_file(xml_path_);
        } catch (const ForeignXmlError& error) {
            // The parser's complaint is kept twice: as a finding for the caller and in `errors_`
            // for the summary.
            result_.findings.push_back({.message = error.what(), .line = error.line});
            errors_.push_back({"PARSER", {}, result_.findings.back()});
            return fail("xml_syntax_error");
        }
        result_.guideline_id = guideline_of(document.get());
        // A profile chosen in the options wins over what the file says of itself; the file's own
        // guideline is still reported.
        const auto profile = options_.profile_name.empty()
            ? profile_of_guideline(*pack_, result_.guideline_id)
            : select_profile(*pack_, options_.profile_name);
        if (!profile)
            return fail(options_.profile_name.empty() ? "guideline_id_not_found" : "profile_not_found");
        result_.profile = profile->name;
        check_schema(document, *profile);
        // Runs even if the schema stage failed, so one stage can accept what the other rejects.
        check_rules(*profile);
    }

    void check_schema(const XmlDocument& document, const ZugferdProfile& profile)
    {
        if (!is_file(profile.schema))
            return fail("xsd_entry_missing");
        try {
            for (auto& error : XmlSchema::load(profile.schema)->check(document)) {
                Finding finding{.rule = "XSD-ERROR",
                    .message = error.message,
                    .line = error.line,
                    .column = error.column};
                // Copied before `explain` gets the finding, so the summary keeps the message just
                // as the schema check gave it.
                errors_.push_back({"SCHEMASV", error.type_name(), finding});
                explain(finding);
                result_.findings.push_back(std::move(finding));
            }
            // Empty findings mean a clean schema check only because nothing else has added any
            // yet: a parser error ends `check` early, and the rules come later. If the schema
            // cannot be loaded, this line is skipped and the flag stays false.
            result_.xsd_ok = result_.findings.empty();
        } catch (const XmlError& error) {
            LOG.error("Schema: {}", error.what());
            fail("xsd_schema_parse_error");
        }
    }

    void check_rules(const ZugferdProfile& profile)
    {
        if (!is_file(profile.rules))
            return fail("schematron_compiled_xslt_missing");
        const auto svrl
            = get_logs_root() / "zugferd" / "svrl" / to_path(file_stem(profile.name) + ".svrl.xml");
        const auto run = run_xslt2({.xml = xml_path_,
            .style_sheet = profile.rules,
            .output = svrl,
            .cancelled = options_.cancelled});
        if (run.error == SAXON_MISSING || run.error == JAVA_MISSING)
            return fail("saxon_unavailable");
        // Noted before the outcome is judged, so a report left by a cancelled or failed run is
        // still named in the result.
        if (is_file(svrl))
            result_.svrl_path = svrl;
        // Asked before `succeeded`, so that a cancelled run is not reported as a failure of the
        // engine.
        if (run.canceled)
            return fail("cancelled");
        if (!run.succeeded()) {
            cause_ = explain_java_failure(run, svrl.parent_path());
            LOG.error("Exit code {}: {}", run.exit_code, cause_);
            return fail("schematron_engine_failed");
        }
        // A report of zero bytes counts as missing, too.
        if (result_.svrl_path.empty() || fs::file_size(svrl) == 0)
            return fail("svrl_output_missing");
        read_svrl();
    }

    void read_svrl()
    {
        try {
            const auto document = parse_xml(platform::read_file(result_.svrl_path).text);
            const auto* root = xmlDocGetRootElement(document.get());
            if (xml_name(root) != "schematron-output")
                return fail("svrl_invalid_root");
            // The comparison adds 1 for each matching node and 0 for the others.
            for (const auto* node = xml_next(root, root); node; node = xml_next(node, root))
                result_.svrl_successful_reports += xml_name(node) == "successful-report";
        } catch (const XmlError&) {
            return fail("svrl_invalid_root");
        }
        // Starts as accepted and is withdrawn by the first error. Two warnings and no error give a
        // count of 2, a true flag and no error code.
        result_.schematron_ok = true;
        for (const auto& issue : read_svrl_issues(result_.svrl_path)) {
            ++result_.svrl_failed_asserts;
            result_.findings.push_back(to_finding(issue));
            if (result_.findings.back().severity == Severity::error)
                result_.schematron_ok = false;
        }
        if (!result_.schematron_ok)
            fail("schematron_failed_asserts");
    }

    // A summary that cannot be written changes no verdict: the error is logged and
    // `summary_xml_path` stays empty.
    void write_summary()
    {
        const auto folder
            = options_.reports_root.empty() ? get_logs_root() / "zugferd" / "reports" : options_.reports_root;
        const auto path = folder / to_path(file_stem(result_.profile) + "_validation_report.xml");
        try {
            platform::write_file_atomic(path, summary());
            result_.summary_xml_path = path;
        } catch (const std::exception& error) {
            LOG.error("Bericht nicht geschrieben: {}", error.what());
        }
    }

    std::string summary() const
    {
        const auto yes = [](bool value) { return value ? "true" : "false"; };
        XmlWriter xml;
        xml.open("validation_report")
            .attribute("generated_utc", utc_now_iso())
            .attribute("status", result_.status());
        xml.open("pack")
            .attribute("pack_id", pack_ ? pack_->pack_id : "")
            .attribute("pack_version", pack_ ? pack_->pack_version : "")
            .attribute("source_version", pack_ ? pack_->source_version : "")
            .close();
        xml.open("result")
            .attribute("ok", yes(result_.ok))
            .attribute("profile", result_.profile)
            .attribute("guideline_id", result_.guideline_id)
            .attribute("xsd_ok", yes(result_.xsd_ok))
            .attribute("schematron_ok", yes(result_.schematron_ok))
            .attribute("error_code", result_.error_code)
            .attribute("svrl_path", relative_name(result_.svrl_path))
            .attribute("failed_asserts", std::to_string(result_.svrl_failed_asserts))
            .attribute("successful_reports", std::to_string(result_.svrl_successful_reports))
            .close();
        // Holds the parser's error as well, with the domain "PARSER" and an empty type.
        xml.open("xsd_errors").attribute("count", std::to_string(errors_.size()));
        for (const auto& error : errors_)
            xml.open("error")
                .attribute("line", std::to_string(error.finding.line))
                .attribute("column", std::to_string(error.finding.column))
                .attribute("domain", error.domain)
                .attribute("type", error.type)
                .text(error.finding.message)
                .close();
        xml.close();
        // The rules' own report stays on this computer: the summary names the broken ones too.
        xml.open("broken_rules");
        // Schema and parser findings are created without a test, which is how they are told apart
        // from rules here.
        for (const auto& finding : result_.findings)
            if (!finding.test.empty())
                xml.open("rule")
                    .attribute("id", finding.rule)
                    .attribute("severity", to_text(finding.severity))
                    .attribute("location", finding.place)
                    .attribute("test", finding.test)
                    .text(text_or(finding.official, finding.message))
                    .close();
        return xml.finish();
    }

    static std::string relative_name(const fs::path& path)
    {
        if (path.empty())
            return {};
        // Inside the app data folder the path is given relative to it, with forward slashes;
        // elsewhere only the file name is kept, so the summary does not show the full path.
        return is_inside(path, get_appdata_root())
            ? path.lexically_relative(get_appdata_root()).generic_string()
            : from_path(path.filename());
    }

    // Used at the start and the end of a run. The exit code is 0 both times, so the outcome has to
    // be read from the event and `error_code`. A failure to log is swallowed, as it must not
    // disturb the check.
    void record(const char* event) const
    {
        try {
            log_run_metadata({.event = event,
                .command = {"zugferd_validator_service"},
                .versions
                = {{"component", "zugferd_validator_service"}, {"pack_id", pack_ ? pack_->pack_id : ""},
                    {"pack_version", pack_ ? pack_->pack_version : ""},
                    {"source_version", pack_ ? pack_->source_version : ""}},
                .exit_code = 0,
                .extra = {{"profile", text_or(result_.profile, options_.profile_name)},
                    {"guideline_id", result_.guideline_id}, {"xsd_ok", result_.xsd_ok},
                    {"schematron_ok", result_.schematron_ok},
                    {"failed_asserts_count", result_.svrl_failed_asserts},
                    {"error_code", result_.error_code}}});
        } catch (const std::exception& error) {
            LOG.warning("Lauf nicht aufgezeichnet: {}", error.what());
        }
    }

    // What libxml2 objects to, with its own words for the kind of error.
    struct XmlComplaint {
        // Points to string literals only, so nobody has to free it.
        const char* domain;
        std::string type;
        Finding finding;
    };

    const fs::path& xml_path_;
    const ZugferdValidationOptions& options_;
    std::vector<XmlComplaint> errors_;
    // Empty when no pack is active or when looking for it threw; every reader has to test it.
    std::optional<PackInfo> pack_;
    ZugferdValidationResult result_;
    std::string cause_; // what Java said, when it has failed
};

}

std::string ZugferdValidationResult::status() const
{
    // A check cancelled during the rules, after the schema has accepted the file, is "yellow":
    // `ok` is false but `xsd_ok` is true.
    return ok ? "green" : xsd_ok || schematron_ok ? "yellow" : "red";
}

ZugferdValidationResult validate_zugferd(const fs::path& xml_path, const ZugferdValidationOptions& options)
{
    return Validation(xml_path, options).run();
}

std::string read_guideline_id(const fs::path& xml_path)
{
    try {
        // Needs neither a pack nor Java. The parsed document is a temporary that lives until the
        // guideline has been returned as a string of its own.
        return guideline_of(parse_foreign_xml_file(xml_path).get());
    } catch (const XmlError&) {
        return {};
    }
}

}
