/*
 * Reads Schematron reports in SVRL. The path goes from the file's text through the parsed tree to
 * one SvrlIssue for each failed assertion. The reader for a single entry is also open to callers
 * that hold a tree already; it does not check the element's name, so they must pass a real entry.
 */
#include "einvoice/xrechnung/svrl_reader.h"

#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

namespace orvedo::einvoice {

namespace {

constexpr std::string_view SVRL = "http://purl.oclc.org/dsdl/svrl";
constexpr size_t LONGEST_RULE = 80;

// The namespace is compared instead of the prefix, which a report may choose freely.
bool is_svrl(const xmlNode* element, std::string_view name)
{
    return xml_name(element) == name && xml_namespace(element) == SVRL;
}

std::string message_of(const xmlNode* assertion)
{
    // Direct children are searched and the first match wins; the type is checked because white
    // space between elements is a node too.
    for (const xmlNode* child = assertion->children; child; child = child->next) {
        if (child->type == XML_ELEMENT_NODE && is_svrl(child, "text"))
            return xml_own_text(child);
    }
    return {};
}

// Reports without ids begin their messages with the rule: "BR-01: …".
std::string rule_in(const std::string& message)
{
    // Without a colon the whole message is the candidate. The limit is in characters, not bytes,
    // so umlauts do not count twice.
    const std::string rule = message.substr(0, message.find(':'));
    const bool names_a_rule = rule.find("BR-") != rule.npos || rule.find("BT-") != rule.npos;
    return names_a_rule && to_code_points(rule).size() <= LONGEST_RULE ? rule : std::string();
}

}

SvrlIssue read_svrl_issue(const xmlNode* entry)
{
    SvrlIssue issue;
    issue.message = message_of(entry);
    issue.rule_id = xml_attribute(entry, "id");
    if (issue.rule_id.empty())
        issue.rule_id = rule_in(issue.message);
    // Both attributes are joined so that one search covers them: flag "warning" or role "WARN"
    // gives a warning, while "fatal" or nothing at all gives an error.
    const std::string weight = to_lower(xml_attribute(entry, "flag") + " " + xml_attribute(entry, "role"));
    issue.severity = weight.find("warn") != weight.npos ? "warning" : "error";
    issue.location = xml_attribute(entry, "location");
    issue.test = xml_attribute(entry, "test");
    return issue;
}

std::vector<SvrlIssue> read_svrl_issues(const std::filesystem::path& svrl_path)
{
    const platform::FileContent file = platform::read_file(svrl_path);
    if (file.status == platform::FileContent::Status::missing)
        throw std::runtime_error("SVRL file not found: " + from_path(svrl_path));
    if (!file.ok())
        throw std::runtime_error(file.error);
    const std::string text = trimmed(file.text);
    // An empty report has no issues; the parser would reject it as broken XML.
    if (text.empty())
        return {};

    std::vector<SvrlIssue> issues;
    try {
        const XmlDocument document = parse_xml(text);
        const xmlNode* root = xmlDocGetRootElement(document.get());
        // The issues hold their own strings, so they outlive the document.
        for (const xmlNode* element = xml_next(root, root); element; element = xml_next(element, root)) {
            if (is_svrl(element, "failed-assert"))
                issues.push_back(read_svrl_issue(element));
        }
    } catch (const XmlError& error) {
        // Callers are promised std::runtime_error, so the parser's own type ends here.
        throw std::runtime_error(std::string("SVRL parse error: ") + error.what());
    }
    return issues;
}

}
