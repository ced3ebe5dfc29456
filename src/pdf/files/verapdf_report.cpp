/*
 * Boils a veraPDF report down to a verdict: compliant or not, a number of failures and a short
 * text on the first one. It depends on no fixed layout, but walks through all elements and goes by
 * the names of elements and attributes. Only for a file that fails does first_violation walk
 * through the tree again. No verdict comes back if there is no root element or nothing speaks for
 * either side.
 */
#include "pdf/files/verapdf_report.h"

#include "foundation/files/xml.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <libxml/parser.h>

namespace orvedo::pdf {

namespace {

constexpr size_t LONGEST_SUMMARY = 220;

// A report cut short still tells what stands before the cut.
constexpr int READ_OPTIONS = XML_PARSE_RECOVER | XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;

std::string child_text(const xmlNode* element, std::string_view name)
{
    // The walk may go deeper than one level; the test of the parent keeps to direct children.
    for (const auto* child = xml_next(element, element); child; child = xml_next(child, element))
        if (child->parent == element && xml_name(child) == name)
            return xml_whole_text(child);
    return {};
}

bool names_a_failure(const std::string& name, std::initializer_list<std::string_view> words)
{
    return std::any_of(
        words.begin(), words.end(), [&](auto word) { return name.find(word) != std::string::npos; });
}

std::optional<bool> yes_or_no(const std::string& value)
{
    const auto text = to_lower(trimmed(value));
    if (text == "1" || text == "yes" || text == "true")
        return true;
    if (text == "0" || text == "no" || text == "false")
        return false;
    return std::nullopt;
}

std::string rule_number(const xmlNode* rule)
{
    const auto test = xml_attribute(rule, "testNumber");
    return xml_attribute(rule, "clause") + (test.empty() ? "" : "." + test);
}

std::string summary(const std::vector<std::string>& parts)
{
    std::vector<std::string> present;
    std::copy_if(parts.begin(), parts.end(), std::back_inserter(present),
        [](const auto& part) { return !part.empty(); });
    return first_characters(join(present, " | "), LONGEST_SUMMARY);
}

std::string first_violation(const xmlNode* root)
{
    std::optional<std::string> check;
    std::optional<std::string> rule;
    for (const auto* element = root; element; element = xml_next(element, root)) {
        if (xml_attribute(element, "status") != "failed")
            continue;
        const auto name = xml_name(element);
        if (name == "check" && !check) {
            // Only the last step of the path is kept: "root/pages[0]/image[2]" gives "image[2]".
            // Without a slash rfind gives npos, and npos + 1 is 0, so all of it stays.
            const auto context = child_text(element, "context");
            check = summary({rule_number(element->parent), context.substr(context.rfind('/') + 1),
                child_text(element, "errorMessage")});
        } else if (name == "rule" && !rule) {
            rule = summary({rule_number(element), child_text(element, "description")});
        }
    }
    // A failed check wins over a failed rule even if the rule comes first, as it also names the
    // place in the file.
    return check.value_or(rule.value_or(""));
}

}

std::optional<VerapdfVerdict> read_verapdf_report(const std::string& report)
{
    const XmlDocument document(
        xmlReadMemory(report.data(), static_cast<int>(report.size()), nullptr, nullptr, READ_OPTIONS));
    const auto* root = document ? xmlDocGetRootElement(document.get()) : nullptr;
    if (!root)
        return std::nullopt;

    std::optional<bool> compliant;
    int failures = 0;
    int failure_elements = 0;
    for (const auto* element = root; element; element = xml_next(element, root)) {
        if (names_a_failure(to_lower(xml_name(element)), {"failed", "error"}))
            ++failure_elements;
        for (const auto* property = element->properties; property; property = property->next) {
            const auto name = to_lower(reinterpret_cast<const char*>(property->name));
            const auto value = xml_attribute(element, reinterpret_cast<const char*>(property->name));
            // The first value that reads as yes or no decides; an unreadable one leaves the
            // question open for the next element.
            if (!compliant && (name == "compliant" || name == "iscompliant"))
                compliant = yes_or_no(value);
            else if (names_a_failure(name, {"failed", "noncompliant", "violat", "error"}))
                failures += std::max(0, static_cast<int>(parse_number(value).value_or(0)));
        }
    }
    // Without a plain answer, elements named after failures speak against the file. Three of them
    // with counts of 2 in all give 3.
    if (!compliant && failure_elements > 0) {
        compliant = false;
        failures = std::max(failures, failure_elements);
    }
    if (!compliant)
        return std::nullopt;
    if (*compliant)
        return VerapdfVerdict{true, failures, ""};
    // A file that fails has at least one error, even if the report gives no count.
    return VerapdfVerdict{false, std::max(failures, 1), first_violation(root)};
}

}
