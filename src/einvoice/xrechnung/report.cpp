/*
 * Turns the XML report of the official validator, or the summary of a profile check, into
 * findings, a verdict and texts for people. read_validation_report walks the steps and their
 * messages, applies the scenario's own severities and falls back on the assessment when there are
 * no messages. read_findings picks the reader by the root element, sorts the result and turns
 * failures into an empty list. The helpers return copied strings or nodes that belong to the
 * parsed document, which must outlive them.
 */
#include "einvoice/xrechnung/report.h"

#include "einvoice/checks/rule_texts.h"
#include "foundation/files/xml.h"
#include "foundation/log.h"
#include "foundation/matching.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace orvedo::einvoice {

namespace {

const Logger LOG("validation_report");

constexpr std::string_view VARL = "http://www.xoev.de/de/validator/varl/1";

// Collects in document order. The namespace keeps out elements of the same name from the embedded
// page or the invoice; "customLevel" is exempt because it belongs to the scenario and not to the
// report's own vocabulary.
std::vector<const xmlNode*> all_below(const xmlNode* root, std::string_view name)
{
    std::vector<const xmlNode*> found;
    for (const auto* node = xml_next(root, root); node; node = xml_next(node, root))
        if (xml_name(node) == name && (xml_namespace(node) == VARL || name == "customLevel"))
            found.push_back(node);
    return found;
}

const xmlNode* first_below(const xmlNode* root, std::string_view name)
{
    const auto found = all_below(root, name);
    return found.empty() ? nullptr : found.front();
}

std::string text_below(const xmlNode* root, std::string_view name)
{
    const auto* node = first_below(root, name);
    return node ? xml_own_text(node) : std::string();
}

// A missing level counts as a mere notice, but a word that is not known here, such as "fatal",
// counts as an error, so that nothing serious is played down.
Severity severity_of(std::string_view level)
{
    const auto name = to_lower(level);
    if (name.empty() || name == "info" || name == "information" || name == "notice")
        return Severity::info;
    return name == "warning" || name == "warn" ? Severity::warning : Severity::error;
}

// The scenario judges some rules more mildly or more strictly than the rules themselves.
std::map<std::string, Severity> custom_levels(const xmlNode* root)
{
    std::map<std::string, Severity> levels;
    // One element may list several rules: "BR-DE-1 BR-DE-2" with the level "warning" gives two
    // entries. A rule that is listed twice keeps the later level.
    for (const auto* node : all_below(root, "customLevel"))
        for (const auto& rule : split(collapse_blanks(xml_own_text(node)), " "))
            levels[rule] = severity_of(xml_attribute(node, "level"));
    return levels;
}

// "/Invoice[1]/PaymentMeans[1]": the validator writes each element's whole namespace.
std::string readable_path(const std::string& path)
{
    return without_enclosed(path, "Q{", "}");
}

// From the first element that says anything; without a text of its own, an attribute as "line: 12".
std::string place_of(const xmlNode* section)
{
    for (const auto* name : {"location", "path", "xpath"})
        if (const auto* node = first_below(section, name)) {
            if (auto text = xml_own_text(node); !text.empty())
                return text;
            for (const auto* attribute : {"line", "column", "xpath", "location"})
                if (const auto value = xml_attribute(node, attribute); !value.empty())
                    return fmt::format("{}: {}", attribute, value);
        }
    return {};
}

// "BR-DE-15", also when only the test that failed names it.
std::string rule_of(const xmlNode* section)
{
    // Compiled once, at the first call. It finds "BR-CO-10" within a longer test, but not "BR-01",
    // which has no group of letters in the middle.
    static const std::regex RULE("BR-[A-Z]+-[0-9]+");
    for (const auto* name : {"code", "id"})
        if (const auto* node = first_below(section, name)) {
            // Needs a variable of its own: the match refers into this string until its text is
            // copied out.
            const auto test = xml_attribute(node, "test");
            std::smatch found;
            if (const auto code = text_or(xml_own_text(node), xml_attribute(node, "id")); !code.empty())
                return code;
            if (finds(test, found, RULE))
                return found.str();
        }
    return {};
}

// Builds one finding from a message. The step gives only its id, which tells the user at which
// stage the message arose.
Finding finding_of(const xmlNode* message, const xmlNode* step, const std::map<std::string, Severity>& levels)
{
    // A missing line or column gives 0, and a negative one is raised to 0, so 0 means that the
    // position is not known.
    Finding finding{.severity = severity_of(xml_attribute(message, "level")),
        .rule = text_or(xml_attribute(message, "code"), xml_attribute(message, "id")),
        .place = readable_path(xml_attribute(message, "xpathLocation")),
        .message = collapse_blanks(xml_own_text(message)),
        .line = std::max(0, std::atoi(xml_attribute(message, "lineNumber").c_str())),
        .column = std::max(0, std::atoi(xml_attribute(message, "columnNumber").c_str())),
        .step = text_or(xml_attribute(step, "id"), "unknown")};
    // The scenario's level replaces the one in the message, so a rule reported as an error can end
    // as a warning. The lookup needs the exact rule code.
    if (const auto level = levels.find(finding.rule); level != levels.end())
        finding.severity = level->second;
    explain(finding);
    // Comes after explain, so the general text fills in only where the message is still empty by
    // then.
    if (finding.message.empty())
        finding.message = "Validierungsfehler (Step: " + finding.step + ")";
    return finding;
}

// A report without messages still says in its assessment why.
Findings findings_of_assessment(const xmlNode* assessment)
{
    // The order of the rows is the order of the findings: errors, warnings, notices. A "reject"
    // without a text gives "Fehler in der Validierung" with the step "assessment-reject".
    const struct {
        const char* section;
        Severity severity;
        const char* message;
    } sections[] = {{"reject", Severity::error, "Fehler in der Validierung"},
        {"warning", Severity::warning, "Warnung"}, {"info", Severity::info, "Hinweis"}};
    Findings findings;
    for (const auto& [section, severity, message] : sections) {
        for (const auto* node : all_below(assessment, section)) {
            Finding finding{.severity = severity,
                .rule = rule_of(node),
                .place = place_of(node),
                .message = text_or(text_below(node, "text"), message),
                .step = std::string("assessment-") + section};
            explain(finding);
            findings.push_back(std::move(finding));
        }
    }
    return findings;
}

// "Konformitätsprüfung: …" and "Bewertung: …" stand in paragraphs of their own.
void read_sentences(ValidationReport& report, const xmlNode* assessment)
{
    // Holds references into the report, so an assignment to `sentence` below writes straight into
    // it. The German and the English title share one field.
    const struct {
        std::string_view title;
        std::string& sentence;
    } sentences[] = {{"Konformitätsprüfung:", report.conformance}, {"Conformance check:", report.conformance},
        {"Bewertung:", report.assessment}, {"Assessment:", report.assessment}};
    for (const auto* node = assessment; node; node = xml_next(node, assessment)) {
        // The paragraphs are HTML, so their namespace is not asked for. The class may hold further
        // words besides "important".
        if (xml_name(node) != "p" || xml_attribute(node, "class").find("important") == std::string::npos)
            continue;
        const auto text = xml_whole_text(node);
        // "Bewertung: Annahme" leaves "Annahme". The first sentence found stays, and later
        // paragraphs with the same title are ignored.
        for (const auto& [title, sentence] : sentences)
            if (sentence.empty() && text.starts_with(title))
                sentence = trimmed(text.substr(title.size()));
    }
}

// Cuts the page for people out of the report as a document of its own. It is the first element
// within "explanation"; without one the result is empty.
std::string html_of(const xmlNode* assessment)
{
    const auto* explanation = first_below(assessment, "explanation");
    auto* page = explanation ? xmlFirstElementChild(const_cast<xmlNode*>(explanation)) : nullptr;
    if (!page)
        return {};
    // libxml2 does not free the buffer by itself; the pointer does so also when building the
    // string throws.
    const std::unique_ptr<xmlBuffer, decltype(&xmlBufferFree)> buffer(xmlBufferCreate(), xmlBufferFree);
    // Level 0 and format 0: no indentation is added, so the blanks in the page stay as they are.
    xmlNodeDump(buffer.get(), page->doc, page, 0, 0);
    return "<!DOCTYPE html>\n"
        + std::string(reinterpret_cast<const char*>(xmlBufferContent(buffer.get())),
            static_cast<size_t>(xmlBufferLength(buffer.get())));
}

// Reads the summary, whose "rule" and "error" elements may stand at any depth. Any severity other
// than "warning" counts as an error, and an "error" element gets the fixed code "XSD-ERROR"
// because it is not read for a rule id.
Findings findings_of_summary(const xmlNode* root)
{
    Findings findings;
    for (const auto* node = root; node; node = xml_next(node, root)) {
        const bool is_rule = xml_name(node) == "rule";
        if (!is_rule && xml_name(node) != "error")
            continue;
        const auto number = [&](const char* name) { return std::atoi(xml_attribute(node, name).c_str()); };
        findings.push_back(
            {.severity = xml_attribute(node, "severity") == "warning" ? Severity::warning : Severity::error,
                .rule = is_rule ? xml_attribute(node, "id") : "XSD-ERROR",
                .place = xml_attribute(node, "location"),
                .message = xml_own_text(node),
                .line = number("line"),
                .column = number("column"),
                .test = xml_attribute(node, "test")});
        explain(findings.back());
    }
    return findings;
}

}

ValidationReport read_validation_report(const std::filesystem::path& path)
{
    const auto document = parse_foreign_xml_file(path);
    const auto* root = xmlDocGetRootElement(document.get());
    ValidationReport report{
        .xml_file = text_below(root, "documentReference"), .timestamp = text_below(root, "timestamp")};
    report.has_rules = !first_below(root, "noScenarioMatched");
    // Has to be gathered before the messages, as finding_of looks up each rule in it.
    const auto levels = custom_levels(root);
    // Goes step by step, since a finding also records the id of the step around it.
    for (const auto* step : all_below(root, "validationStepResult"))
        for (const auto* message : all_below(step, "message"))
            report.findings.push_back(finding_of(message, step, levels));

    // The scenario, which is copied into the report, names both verdicts: only the assessment counts.
    if (const auto* assessment = first_below(root, "assessment")) {
        // "reject" is asked for first and wins should both be there. With neither, the verdict
        // stays unknown.
        if (first_below(assessment, "reject"))
            report.verdict = Verdict::rejected;
        else if (first_below(assessment, "accept"))
            report.verdict = Verdict::acceptable;
        // Used only as a fallback, or the same trouble would be listed twice. Without a matching
        // scenario nothing is added, and has_rules tells the caller why.
        if (report.findings.empty() && report.has_rules)
            report.findings = findings_of_assessment(assessment);
        report.html = html_of(assessment);
        read_sentences(report, assessment);
    }
    return report;
}

Findings read_findings(const std::filesystem::path& report)
{
    try {
        const auto document = parse_foreign_xml_file(report);
        const auto* root = xmlDocGetRootElement(document.get());
        // The root element decides: "validation_report" is the summary, everything else is read as
        // a report of the official validator, for which the file is parsed a second time.
        auto findings = xml_name(root) == "validation_report" ? findings_of_summary(root)
                                                              : read_validation_report(report).findings;
        // Sorts by the enum's values, so "worst first" depends on their order. Being stable, it
        // keeps findings of equal severity in the order of the report.
        std::ranges::stable_sort(findings, {}, &Finding::severity);
        return findings;
    } catch (const std::exception& error) {
        LOG.warning("Report not readable: {}", error.what());
        return {};
    }
}

std::string format_issue_for_display(const Finding& finding)
{
    // Indexed by the value of the severity: the order here must match the enum, and a new severity
    // needs an icon.
    constexpr const char* ICONS[] = {"❌", "⚠️", "ℹ️"};
    auto text = fmt::format("{} {}", ICONS[static_cast<int>(finding.severity)], finding.message);
    if (!finding.rule.empty())
        text += "\n   Code: " + finding.rule;
    auto place = finding.place;
    if (place.empty() && finding.line > 0)
        place = fmt::format("Zeile {}", finding.line);
    if (finding.place.empty() && finding.column > 0)
        place += fmt::format("{}Spalte {}", place.empty() ? "" : ", ", finding.column);
    if (!place.empty())
        text += "\n   Ort: " + place;
    if (!finding.step.empty())
        text += "\n   Schritt: " + finding.step;
    return text;
}

}
