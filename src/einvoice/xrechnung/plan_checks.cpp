/*
 * Checks a plan, finds an element in it and supplies a small plan to start from. Checking and
 * searching both walk the element tree depth first, a parent before its children. Problems are
 * gathered as German messages instead of being thrown, so one call reports them all.
 */
#include "einvoice/xrechnung/plan_checks.h"

namespace orvedo::einvoice {

namespace {

void check(
    const std::vector<PlanElement>& elements, const std::string& parent, std::vector<std::string>& messages)
{
    for (const auto& element : elements) {
        // An element without a name leaves an empty step: "cbc:ID" below a nameless top element is
        // reported as "//cbc:ID".
        const auto path = parent + "/" + element.qname;
        if (element.qname.empty())
            messages.push_back(path + ": qname fehlt");
        // An element with a repeat_source may do without a pointer of its own.
        if (element.source_type == SourceType::path && element.source_pointer.empty()
            && element.repeat_source.empty())
            messages.push_back(path + ": source_pointer fehlt bei SourceType.JSON_PATH");
        check(element.children, path, messages);
    }
}

// The result points into the plan's own vectors, so it is valid only while the plan lives and its
// elements stay unchanged.
const PlanElement* find(const std::vector<PlanElement>& elements, std::string_view qname)
{
    for (const auto& element : elements) {
        if (element.qname == qname)
            return &element;
        if (const auto* below = find(element.children, qname))
            return below;
    }
    return nullptr;
}

}

std::vector<std::string> validate(const InvoicePlan& plan)
{
    std::vector<std::string> messages;
    if (plan.root_element.empty())
        messages.emplace_back("root_element fehlt");
    if (plan.elements.empty())
        messages.emplace_back("Keine Elemente im Plan definiert");
    check(plan.elements, {}, messages);
    return messages;
}

const PlanElement* get_element_by_qname(const InvoicePlan& plan, std::string_view qname)
{
    return find(plan.elements, qname);
}

InvoicePlan create_minimal_plan()
{
    // Fields not named here keep the defaults of their types.
    return {.elements
        = {{.qname = "cbc:UBLVersionID", .source_type = SourceType::static_value, .static_value = "2.1"},
            {.qname = "cbc:CustomizationID",
                .source_pointer = "invoice.customizationID",
                .occurs = "1..1",
                .bt_reference = "BT-24"},
            {.qname = "cbc:ID", .source_pointer = "invoice.id", .occurs = "1..1", .bt_reference = "BT-1"}}};
}

}
