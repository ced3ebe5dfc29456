/*
 * Checks an invoice against Schematron rules and turns the outcome into findings. One road applies
 * an XSLT style sheet inside the process and reads the SVRL report that comes out; the other
 * starts a Java program and goes by its exit code. check_schematron picks the road and catches
 * what the helpers throw, so they may fail by exception or by returning a failed result. The first
 * road fails on findings of error severity, while the second can also pass with findings attached.
 */
#include "einvoice/xrechnung/schematron.h"

#include "einvoice/xrechnung/svrl_reader.h"
#include "foundation/job_runner.h"
#include "foundation/program/java.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <fmt/format.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view SVRL = "http://purl.oclc.org/dsdl/svrl";
constexpr size_t SHOWN_LINES = 10;
constexpr size_t SHOWN_ERRORS = 500;

// libxslt objects have to be released by the library's own functions, so these deleters let
// unique_ptr own them on each early return.
struct FreeStyleSheet {
    void operator()(xsltStylesheet* sheet) const { xsltFreeStylesheet(sheet); }
};
struct FreeContext {
    void operator()(xsltTransformContext* context) const { xsltFreeTransformContext(context); }
};
struct FreeSecurity {
    void operator()(xsltSecurityPrefs* prefs) const { xsltFreeSecurityPrefs(prefs); }
};

SchematronResult failed(const std::string& message)
{
    return {false, {{.message = message}}};
}

// "[BR-01] …" and "BR-01: …" name their rule.
void take_rule(Finding& finding, bool is_assertion)
{
    // A reference into the finding: the rule must be copied out before the text is overwritten.
    auto& text = finding.message;
    const auto bracket = text.find(']');
    const auto colon = text.find(':');
    // The bracket form is tried first, so a colon later in the sentence does no harm: "[BR-01]
    // Note: x" gives the rule "BR-01" and the message "Note: x".
    if (text.starts_with('[') && bracket != std::string::npos) {
        finding.rule = text.substr(1, bracket - 1);
        text = trimmed(text.substr(bracket + 1));
    } else if (colon < 20) {
        // A missing colon is npos and fails the test against 20 as well. "BR-01: No number" has
        // its colon at 5 and gives "BR-01" and "No number".
        const auto rule = trimmed(text.substr(0, colon));
        // A failed assertion may begin with an ordinary word and a colon, so its prefix must look
        // like a rule. A report's short prefix is taken as it is: "Hint: x" gets the rule "Hint".
        if (is_assertion && !rule.starts_with("BR-") && !rule.starts_with("XR-"))
            return;
        finding.rule = rule;
        text = trimmed(text.substr(colon + 1));
    }
}

// The rule is taken from the message and the severity from the kind of entry. The id, flag and
// role that read_svrl_issue also evaluates are not used here.
Finding read_entry(const xmlNode* entry, bool is_assertion)
{
    auto issue = read_svrl_issue(entry);
    Finding finding{.place = std::move(issue.location),
        .message = text_or(issue.message, is_assertion ? "Assertion failed" : "Report triggered"),
        .test = std::move(issue.test)};
    take_rule(finding, is_assertion);
    const bool is_business_rule = finding.rule.starts_with("BR-") || finding.rule.starts_with("XR-");
    // A failed assertion is an error whatever its rule. A triggered report is a warning under a
    // rule such as "BR-DE-21" and mere information under "Hint" or none.
    finding.severity = is_assertion ? Severity::error : is_business_rule ? Severity::warning : Severity::info;
    if (finding.rule.empty())
        finding.rule = is_assertion ? "SCHEMATRON-ERROR" : "SCHEMATRON-INFO";
    return finding;
}

SchematronResult read_report(const xmlDoc* report)
{
    SchematronResult result;
    const auto* root = xmlDocGetRootElement(report);
    // The walk includes the root and goes through all depths; a report without entries leaves the
    // findings empty.
    for (const auto* node = root; node; node = xml_next(node, root)) {
        const bool is_assertion = xml_name(node) == "failed-assert";
        if (xml_namespace(node) == SVRL && (is_assertion || xml_name(node) == "successful-report"))
            result.findings.push_back(read_entry(node, is_assertion));
    }
    result.ok = !has_errors(result.findings);
    return result;
}

SchematronResult transform(const fs::path& xml, const SchematronCheck& check)
{
    // Unreadable XML leaves by exception here and becomes a finding in check_schematron.
    const auto document = parse_foreign_xml_file(xml);
    if (!is_file(check.style_sheet))
        return failed("Schematron XSL nicht gefunden: " + from_path(check.style_sheet));
    const std::unique_ptr<xsltStylesheet, FreeStyleSheet> sheet(
        xsltParseStylesheetFile(reinterpret_cast<const xmlChar*>(from_path(check.style_sheet).c_str())));
    if (!sheet)
        return failed("XSLT load failed: " + from_path(check.style_sheet));

    // Rules only read what they are given.
    const std::unique_ptr<xsltSecurityPrefs, FreeSecurity> security(xsltNewSecurityPrefs());
    for (const auto option : {XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY,
             XSLT_SECPREF_READ_NETWORK, XSLT_SECPREF_WRITE_NETWORK})
        xsltSetSecurityPrefs(security.get(), option, xsltSecurityForbid);
    // The context refers to the style sheet, the document and the preferences. Declared after
    // them, it is destroyed before them; keep this order.
    const std::unique_ptr<xsltTransformContext, FreeContext> context(
        xsltNewTransformContext(sheet.get(), document.get()));
    // The preferences take effect through the context, so they must be attached before the
    // transformation starts.
    xsltSetCtxtSecurityPrefs(security.get(), context.get());
    const XmlDocument report(
        xsltApplyStylesheetUser(sheet.get(), document.get(), nullptr, nullptr, nullptr, context.get()));
    // libxslt can hand back a document although the run was stopped or met an error, so the state
    // of the context counts too.
    if (!report || context->state != XSLT_STATE_OK)
        return failed("XSLT transformation failed");
    // The verdict comes from the tree in memory, so what becomes of the saved copy does not change
    // it.
    if (!check.report.empty())
        xmlSaveFormatFileEnc(from_path(check.report).c_str(), report.get(), "UTF-8", 1);
    return read_report(report.get());
}

SchematronResult run_program(const fs::path& xml, const SchematronCheck& check)
{
    // No Java command and no JAR end in the same message.
    auto command = java_command();
    if (command.empty() || !is_file(check.jar))
        return failed("External validator setup failed: JAR nicht gefunden: " + from_path(check.jar));
    parse_foreign_xml_file(xml); // neither program may meet a document type
    const bool is_kosit = check.strategy == SchematronStrategy::external_kosit;
    command.insert(command.end(), {"-jar", from_path(check.jar)});
    // KoSIT takes an option and its value as two arguments, Saxon as one word: "-s", "a.xml"
    // against "-s:a.xml".
    if (is_kosit)
        command.insert(command.end(), {"-s", from_path(check.scenarios), "-h", from_path(xml)});
    else
        command.insert(command.end(), {"-s:" + from_path(xml), "-xsl:" + from_path(check.style_sheet)});
    // The same difference for the report: KoSIT gets "-o" here and the path as the next argument,
    // Saxon gets both at once.
    if (!check.report.empty())
        command.push_back((is_kosit ? "-o" : "-o:" + from_path(check.report)));
    if (!check.report.empty() && is_kosit)
        command.push_back(from_path(check.report));

    const auto run = JobRunner().run({.command = std::move(command), .timeout = check.time_limit});
    if (run.timed_out)
        return failed(fmt::format("Validation timeout ({}s)", check.time_limit.count()));
    if (!run.error.empty())
        return failed("External validation failed: " + run.error);
    SchematronResult result{.ok = run.exit_code == 0};
    // Kept after exit code 0 too, so a passed check can still carry this finding.
    if (!run.stderr_text.empty())
        result.findings.push_back({.message = "STDERR: " + run.stderr_text.substr(0, SHOWN_ERRORS)});
    auto lines = split(run.stdout_text, "\n");
    // Blank lines count towards the limit, because they are dropped only afterwards. The minimum
    // keeps resize from adding empty lines.
    lines.resize(std::min(lines.size(), SHOWN_LINES));
    for (const auto& line : lines)
        if (!result.ok && !trimmed(line).empty())
            result.findings.push_back({.message = trimmed(line)});
    return result;
}

}

SchematronResult check_schematron(const fs::path& xml, const SchematronCheck& check)
{
    try {
        switch (check.strategy) {
        case SchematronStrategy::skip:
            // A skipped check passes, and the warning is the trace of it.
            return {true,
                {{.severity = Severity::warning,
                    .message = "Schematron-Validierung übersprungen (strategy='skip'). Für vollständige "
                               "Validierung KoSIT Validator nutzen."}}};
        case SchematronStrategy::in_process:
            return transform(xml, check);
        default:
            return run_program(xml, check);
        }
    } catch (const XmlError& error) {
        // Caught ahead of std::exception so that unreadable XML gets a message of its own on both
        // roads.
        return failed(std::string("XML parse failed: ") + error.what());
    } catch (const std::exception& error) {
        return failed(std::string("External validation failed: ") + error.what());
    }
}

}
