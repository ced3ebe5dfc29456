#include "pdf/files/verapdf_report.h"

#include "foundation/numbers.h"
#include "foundation/text.h"

#include <algorithm>
#include <functional>
#include <libxml/parser.h>
#include <memory>

namespace orvedo::pdf {

namespace {

constexpr size_t LONGEST_SUMMARY = 220;

// A report cut short still tells what stands before the cut.
constexpr int READ_OPTIONS = XML_PARSE_RECOVER | XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;

std::string own_text(const xmlChar* text)
{
    return text ? reinterpret_cast<const char*>(text) : "";
}

std::string attribute(const xmlNode* element, const char* name)
{
    const std::unique_ptr<xmlChar, void (*)(void*)> value(
        xmlGetNoNsProp(element, reinterpret_cast<const xmlChar*>(name)), [](void* text) { xmlFree(text); });
    return trimmed(own_text(value.get()));
}

std::string child_text(const xmlNode* element, const char* name)
{
    for (auto* child = element->children; child; child = child->next)
        if (child->type == XML_ELEMENT_NODE && own_text(child->name) == name) {
            const std::unique_ptr<xmlChar, void (*)(void*)> text(
                xmlNodeGetContent(child), [](void* content) { xmlFree(content); });
            return collapse_blanks(own_text(text.get()));
        }
    return {};
}

using Visitor = std::function<void(const xmlNode*)>;

void for_each_element(const xmlNode* element, const Visitor& visit)
{
    for (; element; element = element->next)
        if (element->type == XML_ELEMENT_NODE) {
            visit(element);
            for_each_element(element->children, visit);
        }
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
    const auto test = attribute(rule, "testNumber");
    return attribute(rule, "clause") + (test.empty() ? "" : "." + test);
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
    for_each_element(root, [&](const xmlNode* element) {
        if (attribute(element, "status") != "failed")
            return;
        const auto name = own_text(element->name);
        if (name == "check" && !check) {
            const auto context = child_text(element, "context");
            check = summary({rule_number(element->parent), context.substr(context.rfind('/') + 1),
                child_text(element, "errorMessage")});
        } else if (name == "rule" && !rule) {
            rule = summary({rule_number(element), child_text(element, "description")});
        }
    });
    return check.value_or(rule.value_or(""));
}

}

std::optional<VerapdfVerdict> read_verapdf_report(const std::string& report)
{
    const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
        xmlReadMemory(report.data(), static_cast<int>(report.size()), nullptr, nullptr, READ_OPTIONS),
        &xmlFreeDoc);
    const auto* root = document ? xmlDocGetRootElement(document.get()) : nullptr;
    if (!root)
        return std::nullopt;

    std::optional<bool> compliant;
    int failures = 0;
    int failure_elements = 0;
    for_each_element(root, [&](const xmlNode* element) {
        if (names_a_failure(to_lower(own_text(element->name)), {"failed", "error"}))
            ++failure_elements;
        for (const auto* property = element->properties; property; property = property->next) {
            const auto name = to_lower(own_text(property->name));
            const auto value = attribute(element, reinterpret_cast<const char*>(property->name));
            if (!compliant && (name == "compliant" || name == "iscompliant"))
                compliant = yes_or_no(value);
            else if (names_a_failure(name, {"failed", "noncompliant", "violat", "error"}))
                failures += std::max(0, static_cast<int>(parse_number(value).value_or(0)));
        }
    });
    if (!compliant && failure_elements > 0) {
        compliant = false;
        failures = std::max(failures, failure_elements);
    }
    if (!compliant)
        return std::nullopt;
    if (*compliant)
        return VerapdfVerdict{true, failures, ""};
    return VerapdfVerdict{false, std::max(failures, 1), first_violation(root)};
}

}
