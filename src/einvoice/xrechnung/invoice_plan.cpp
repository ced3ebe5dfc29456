/*
 * Writes an invoice as XML by a plan, a tree of elements that each say where in a JSON record
 * their text comes from. Plans are read from either of two JSON forms or built from a compiled
 * plan, and can be turned back into JSON. An interpreter first resolves the whole plan against the
 * record into nodes, leaving out optional parts the record does not fill and throwing for required
 * ones. Only then are the nodes written, in the order of the plan. While a list is gone through,
 * its current entry is known by a name, and pointers such as $item.name refer to it.
 */
#include "einvoice/xrechnung/invoice_plan.h"

#include "einvoice/xrechnung/namespaces.h"
#include "foundation/files/xml_writer.h"
#include "foundation/json_access.h"
#include "foundation/text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <fmt/format.h>
#include <map>

namespace orvedo::einvoice {

namespace {

// Where the terms of a group stand in the record, for plans whose keys do not say it.
constexpr std::pair<std::string_view, const char*> SECTIONS[] = {{"SELLER", "supplier"},
    {"BUYER", "customer"}, {"PAYEE", "payee"}, {"DELIVERY_INFORMATION", "delivery"},
    {"DELIVER_TO_ADDRESS", "delivery"}, {"PAYMENT_INSTRUCTIONS", "payment"}, {"CREDIT_TRANSFER", "payment"},
    {"DIRECT_DEBIT", "payment"}, {"DOCUMENT_TOTALS", "totals"}, {"VAT_BREAKDOWN", "taxBreakdown.0"},
    {"INVOICE_LINE", "lines.0"}, {"LINE_VAT_INFORMATION", "lines.0"}, {"PRICE_DETAILS", "lines.0"},
    {"ITEM_INFORMATION", "lines.0"}, {"ITEM_ATTRIBUTES", "lines.0"}, {"INVOICE_LINE_ALLOWANCES", "lines.0"},
    {"INVOICE_LINE_CHARGES", "lines.0"}, {"INVOICING_PERIOD", "period"},
    {"ORDER_REFERENCE", "orderReference"}, {"CONTRACT_REFERENCE", "contractReference"},
    {"ADDITIONAL_SUPPORTING_DOCUMENTS", "supportingDocuments.0"}};

// Names under which other records know a term.
constexpr std::pair<std::string_view, std::string_view> ALIASES[] = {{"Invoicecurrencycode", "currency"},
    {"Invoicecurrencycode", "currencyCode"}, {"VATaccountingcurrencycode", "accountingCurrency"},
    {"VATaccountingcurrencycode", "accountingCurrencyCode"}};

// --- plans as JSON

struct SourceName {
    SourceType type;
    std::string_view name;
};
// The order matters: parsing accepts all five names, but name_of takes the first that fits. So
// json_path is written back as jsonpath, and conditional as computed.
constexpr SourceName SOURCES[] = {{SourceType::static_value, "static"}, {SourceType::path, "jsonpath"},
    {SourceType::none, "computed"}, {SourceType::none, "conditional"}, {SourceType::path, "json_path"}};

// Case does not matter. An unknown or empty name gives the caller's default, which is a path for
// elements and a fixed text for attributes.
SourceType parse_source(const std::string& name, SourceType otherwise)
{
    const auto source = std::ranges::find(SOURCES, to_lower(name), &SourceName::name);
    return source == std::end(SOURCES) ? otherwise : source->type;
}

std::string name_of(SourceType type)
{
    // The result of the search is used unchecked, so each SourceType must have an entry in
    // SOURCES.
    return std::string(std::ranges::find(SOURCES, type, &SourceName::type)->name);
}

// Only the four exact spellings count; a missing or different one makes the element optional and
// single.
std::string parse_occurs(const std::string& occurs)
{
    constexpr std::string_view KNOWN[] = {"1..1", "0..1", "1..n", "0..n"};
    return std::ranges::count(KNOWN, occurs) > 0 ? occurs : "0..1";
}

// What a plan says of itself, by its keys in the file.
template <class Plan>
auto texts_of(Plan& plan)
{
    // Pairs each key with a pointer into the plan, so reading and writing share one list of keys.
    // The plan must outlive the array; for a const plan the pointers are const, too.
    return std::array{std::pair("version", &plan.version), std::pair("bundle_version", &plan.bundle_version),
        std::pair("root_element", &plan.root_element), std::pair("root_namespace", &plan.root_namespace),
        std::pair("description", &plan.description), std::pair("created_at", &plan.created_at)};
}

PlanElement parse_element(const Json& entry)
{
    PlanElement element{.qname = text_at(entry, "qname"),
        .source_type = parse_source(text_at(entry, "source_type"), SourceType::path),
        .source_pointer = text_at(entry, "source_pointer"),
        .static_value = text_at(entry, "static_value"),
        .repeat_source = text_at(entry, "repeat.source"),
        .item_name = text_at(entry, "repeat.item_var", "item"),
        .occurs = parse_occurs(text_at(entry, "occurs")),
        .description = text_at(entry, "description"),
        .bt_reference = text_at(entry, "bt_reference")};
    // A name without a prefix passes only if it starts with Invoice: cbc:ID and InvoiceLine are
    // accepted, ID is not.
    if (element.qname.find(':') == std::string::npos && !element.qname.starts_with("Invoice"))
        throw std::runtime_error("QName muss prefix:localName Format haben: " + element.qname);
    // A fixed text may be empty, but it has to be given, so that a forgotten one is noticed on
    // reading.
    if (element.source_type == SourceType::static_value && is_missing(entry, "static_value"))
        throw std::runtime_error(
            "STATIC source_type benötigt static_value (kann leer sein): " + element.qname);
    // Since path is the default source, a block that only groups children must be declared static
    // or have a repeat source; otherwise it fails here.
    if (element.source_type == SourceType::path && element.source_pointer.empty()
        && element.repeat_source.empty())
        throw std::runtime_error("JSON_PATH source_type benötigt source_pointer: " + element.qname);
    // An attribute is required unless the plan says otherwise, the opposite of an element. Its
    // source may stand under any of three keys, of which source_value is asked first.
    for (const auto& rule : list_at(entry, "attributes"))
        element.attributes.push_back(
            {text_at(rule, "name"), parse_source(text_at(rule, "source_type"), SourceType::static_value),
                first_text(rule, {"source_value", "source_pointer", "source"}),
                is_missing(rule, "required") || flag_at(rule, "required"), text_at(rule, "default_value")});
    for (const auto& child : list_at(entry, "children"))
        element.children.push_back(parse_element(child));
    return element;
}

PlanElement parse_first_form(const std::string& qname, const Json& content)
{
    // This form knows only structure: emit gives the order of the children and children their
    // content by name. Each element becomes a static one without text, and a name that has no
    // content ends the branch.
    PlanElement element{
        .qname = qname, .source_type = SourceType::static_value, .description = "Legacy: " + qname};
    for (const auto& child : list_at(content, "emit"))
        element.children.push_back(
            parse_first_form(as_text(child), get(get(content, "children"), as_text(child))));
    return element;
}

// Uses the keys that parse_element reads, so that a written plan can be read again.
Json element_to_json(const PlanElement& element)
{
    auto attributes = Json::array();
    for (const auto& rule : element.attributes)
        attributes.push_back({{"name", rule.name}, {"source_type", name_of(rule.source_type)},
            {"source_value", rule.source_value}, {"required", rule.required},
            {"default_value", rule.default_value}});
    auto children = Json::array();
    for (const auto& child : element.children)
        children.push_back(element_to_json(child));
    return {{"qname", element.qname}, {"source_type", name_of(element.source_type)},
        {"source_pointer", element.source_pointer}, {"static_value", element.static_value},
        {"repeat", {{"source", element.repeat_source}, {"item_var", element.item_name}}},
        {"occurs", element.occurs}, {"attributes", std::move(attributes)}, {"children", std::move(children)},
        {"description", element.description}, {"bt_reference", element.bt_reference}};
}

// --- from a compiled plan

// "0..n" for any upper bound above one.
std::string occurs_of(const std::string& cardinality)
{
    // Without two dots nothing is known of the bounds. With them the text is not empty, so its
    // first character can be read below.
    const auto dots = cardinality.find("..");
    if (dots == std::string::npos)
        return "0..1";
    const bool is_required = cardinality[0] >= '1' && cardinality[0] <= '9';
    // 1..1 stays as it is, 0..* becomes 0..n and 1..3 becomes 1..n.
    return std::string(is_required ? "1.." : "0..") + (cardinality.substr(dots + 2) == "1" ? "1" : "n");
}

std::string pointer_of(const CompiledPlanItem& item)
{
    // A key with a dot is a path already: lines[].quantity gives lines.0.quantity. Any other key
    // is put behind the section of its group, so name in SELLER gives supplier.name; an unknown
    // group stands under invoice.
    if (item.key.find('.') != std::string::npos)
        return replace_all(item.key, "[]", ".0");
    const auto group = to_upper(item.group_id);
    const auto section = std::ranges::find(SECTIONS, group, [](const auto& entry) { return entry.first; });
    return std::string(section == std::end(SECTIONS) ? "invoice" : section->second) + "." + item.key;
}

// The element's names from the top, and the attribute at the end.
std::pair<std::vector<std::string>, std::string> split_target(const std::string& target)
{
    std::vector<std::string> names;
    std::string attribute;
    for (const auto& part : split(target, "/")) {
        // The condition in brackets is cut off before the search for @, or [@schemeID='VA'] would
        // be taken for an attribute to write.
        const auto name = trimmed(part.substr(0, part.find('[')));
        const auto at = name.find('@');
        if (at != std::string::npos)
            attribute = name.substr(at + 1);
        if (const auto element = name.substr(0, at); !element.empty())
            names.push_back(element);
    }
    // The root is opened by write_by_plan and must not appear again among its children. So
    // /ubl:Invoice/cac:Party/cbc:ID/@schemeID gives the names cac:Party and cbc:ID and the
    // attribute schemeID.
    if (!names.empty() && (names[0] == "Invoice" || to_lower(names[0]).ends_with(":invoice")))
        names.erase(names.begin());
    return {std::move(names), std::move(attribute)};
}

// Merges one target into the tree: names that are there already are walked through and missing
// ones added, so targets with a common beginning share their blocks. A target that names no
// element below the root adds nothing.
void add_target(std::vector<PlanElement>& elements, const CompiledPlanItem& item, const std::string& target,
    LoneAttributes lone)
{
    const auto [names, attribute] = split_target(target);
    auto* siblings = &elements;
    for (size_t i = 0; i < names.size(); ++i) {
        auto found = std::ranges::find(*siblings, names[i], &PlanElement::qname);
        const bool is_last = i + 1 == names.size();
        if (found == siblings->end()) {
            // No earlier target has made the element this attribute belongs to. With left_out it
            // is dropped, so the order of the items in the plan counts.
            if (is_last && !attribute.empty() && lone == LoneAttributes::left_out)
                return;
            siblings->push_back({.qname = names[i], .source_type = SourceType::static_value});
            // Adding to the vector makes the old iterator invalid, so it is taken anew.
            found = siblings->end() - 1;
        }
        // Never required and without a default: when the record has no value, the attribute is
        // simply not written.
        const AttributeRule rule{attribute, SourceType::path, pointer_of(item), false, {}};
        if (is_last && !attribute.empty()) {
            // The same attribute named twice must not be written twice, which would make the XML
            // malformed.
            if (std::ranges::count(found->attributes, rule) == 0)
                found->attributes.push_back(rule);
        } else if (is_last && found->source_type == SourceType::static_value) {
            // The first item to claim an element keeps it. From here on its source is a path, so a
            // later item with the same target changes nothing.
            found->source_type = SourceType::path;
            found->source_pointer = pointer_of(item);
            found->occurs = occurs_of(item.cardinality);
            found->bt_reference = item.bt;
        }
        // Only the innermost list grows, so the pointer to the children stays valid while the path
        // is followed.
        siblings = &found->children;
    }
}

// --- writing

struct Node {
    std::string qname;
    std::string text;
    std::vector<std::pair<std::string, std::string>> attributes;
    std::vector<Node> children;
};

// Resolves a plan against one record. The build methods decide by element whether it is repeated,
// a leaf or a block, and call run again for the children; the methods before them only ask the
// record and change nothing.
class Interpreter {
public:
    // Keeps a reference to the record, which must outlive the interpreter. Without a list for
    // skipped parts they are left out unreported.
    Interpreter(const Json& record, std::vector<SkippedOptional>* skipped)
        : record_(record), skipped_(skipped)
    {
    }

    // One element may give no node, one or several; they are joined in the order of the plan,
    // which thus is the order in the XML.
    std::vector<Node> run(const std::vector<PlanElement>& elements)
    {
        std::vector<Node> nodes;
        for (const auto& element : elements)
            for (auto& node : build(element))
                nodes.push_back(std::move(node));
        return nodes;
    }

private:
    // An entry's name holds for as long as the entry is written, and then means what it did before.
    class Binding {
    public:
        // Refers to a slot of items_. That is a std::map because its slots stay where they are
        // when an inner list adds a name of its own. The destructor also restores the former entry
        // when an exception ends the loop.
        Binding(const Json*& place, const Json& item)
            : place_(place), former_(std::exchange(place, &item)) { }
        ~Binding() { place_ = former_; }
        Binding(const Binding&) = delete;
        Binding& operator=(const Binding&) = delete;

    private:
        const Json*& place_;
        const Json* former_;
    };

    // supplier.name and $.supplier.name both start at the record, while $item.name starts at the
    // current entry of the list called item and $item is that entry itself. A name whose list is
    // finished has a null slot and counts as unknown.
    const Json& value_at(const std::string& pointer) const
    {
        if (!pointer.starts_with('$'))
            return walk(record_, pointer);
        const auto dot = pointer.find('.');
        if (const auto item = items_.find(pointer.substr(1, dot - 1)); item != items_.end() && item->second)
            return dot == std::string::npos ? *item->second : walk(*item->second, pointer.substr(dot + 1));
        if (dot == std::string::npos)
            return record_;
        return pointer.starts_with("$.") ? walk(record_, pointer.substr(2)) : missing();
    }

    static const Json& missing()
    {
        // Lasts for the whole run, so that a reference to nothing can be returned like one to a
        // real value.
        static const Json NOTHING;
        return NOTHING;
    }

    static const Json& walk(const Json& from, const std::string& path)
    {
        const auto* value = &from;
        // Brackets are rewritten as dots, so lines[0].name and lines.0.name are the same path. The
        // empty parts this can leave are skipped.
        for (const auto& part : split(replace_all(replace_all(path, "[", "."), "]", ""), ".")) {
            if (part.empty())
                continue;
            if (value->is_array()) {
                // Starts out of range on purpose: std::from_chars leaves it unchanged when the
                // part is no number or too large, and the value then counts as missing.
                size_t index = value->size();
                std::from_chars(part.data(), part.data() + part.size(), index);
                if (index >= value->size())
                    return missing();
                value = &(*value)[index];
                continue;
            }
            value = find_member(*value, part);
            if (!value)
                return missing();
        }
        return *value;
    }

    // In any case, else by another name.
    static const Json* find_member(const Json& record, std::string_view key)
    {
        if (!record.is_object())
            return nullptr;
        // An exact match goes before one in other case, so a record holding both ID and id answers
        // each as asked.
        if (const auto exact = record.find(key); exact != record.end())
            return &*exact;
        for (const auto& [name, value] : record.items())
            if (to_lower(name) == to_lower(key))
                return &value;
        // Tries the other names in the order of the table: Invoicecurrencycode looks for currency,
        // then currencyCode. The recursion ends because no alias is itself a term there.
        for (const auto& [term, alias] : ALIASES)
            if (term == key)
                if (const auto* value = find_member(record, alias))
                    return value;
        return nullptr;
    }

    // A source of type none gives an empty text, which for an attribute leads to its default
    // value.
    std::string text_of(SourceType type, const std::string& fixed, const std::string& pointer) const
    {
        return type == SourceType::static_value ? fixed
            : type == SourceType::path          ? as_text(value_at(pointer))
                                                : "";
    }

    static bool is_blank(const Json& value)
    {
        // A list is blank when all its entries are, and so is an empty one; [[], []] says nothing,
        // either.
        return value.is_array() ? std::ranges::all_of(value, is_blank) : is_empty(value);
    }

    bool has_value(const PlanElement& element) const
    {
        // For a repeated element a list with at least one entry is enough; what the entries hold
        // is judged one by one in build_repeated.
        if (!element.repeat_source.empty())
            return value_at(element.repeat_source).is_array() && !value_at(element.repeat_source).empty();
        return element.source_type == SourceType::static_value
            ? !trimmed(element.static_value).empty()
            : element.source_type == SourceType::path && !is_blank(value_at(element.source_pointer));
    }

    // Whether the record says anything that belongs there; fixed texts alone are no reason to write a block.
    bool has_content(const PlanElement& element) const
    {
        // A block is judged by its children alone, at whatever depth. One that holds only a fixed
        // VAT has no content, but as soon as the record fills a sibling, both are written.
        if (element.repeat_source.empty() && !element.children.empty())
            return any_has_content(element.children);
        const bool is_fixed
            = element.source_type == SourceType::static_value && element.repeat_source.empty();
        return !is_fixed && has_value(element);
    }

    bool any_has_content(const std::vector<PlanElement>& elements) const
    {
        return std::ranges::any_of(elements, [&](const auto& element) { return has_content(element); });
    }

    // Asks only for what is required: optional children may be absent, and a block without
    // required children is satisfied even when empty.
    bool is_satisfied(const PlanElement& element) const
    {
        if (element.children.empty() || !element.repeat_source.empty())
            return has_value(element);
        return std::ranges::all_of(
            element.children, [&](const auto& child) { return !child.is_required() || is_satisfied(child); });
    }

    static bool is_optional_block(const PlanElement& element)
    {
        return !element.is_required() && !element.children.empty();
    }

    // Half a block is a mistake: without its other half, what the record says would be lost.
    bool is_block_wanted(const PlanElement& block) const
    {
        // Nothing from the record means that the block is left out quietly. Only a block with some
        // content is held to its required children.
        if (!any_has_content(block.children))
            return false;
        for (const auto& child : block.children)
            if (child.is_required() && !is_satisfied(child))
                throw RequiredElementMissingError(
                    fmt::format("Optional aggregate partially filled, but required child missing: parent={}, "
                                "missing={}",
                        block.qname, child.qname),
                    child);
        return true;
    }

    void skip(const PlanElement& element, const std::string& reason, std::optional<size_t> item = {})
    {
        if (skipped_)
            skipped_->push_back({element.qname, reason, text_or(element.bt_reference, "N/A"), item});
    }

    std::vector<Node> build(const PlanElement& element)
    {
        // The order of these cases matters: a repeated element may have children as well, and a
        // leaf whose value is a list needs a node for each entry.
        if (!element.repeat_source.empty())
            return build_repeated(element);
        if (element.children.empty() && element.source_type == SourceType::path)
            if (const auto& value = value_at(element.source_pointer); value.is_structured())
                return build_each(element, value);
        // Leaves and required blocks are built directly, so a required part that is missing throws
        // to whoever called.
        if (!is_optional_block(element))
            return build_once(element);
        // Stands outside the try, so that a block found half filled here is not turned into a
        // skipped one at this level.
        if (!is_block_wanted(element)) {
            skip(element, "empty_optional_aggregate");
            return {};
        }
        // Something required can still fail further down, for instance an attribute, which
        // is_block_wanted does not look at. Then the whole optional block is dropped and the
        // reason noted.
        try {
            return build_once(element);
        } catch (const RequiredElementMissingError& error) {
            skip(element, std::string("missing_required_in_optional_aggregate: ") + error.what());
            return {};
        }
    }

    std::vector<Node> build_repeated(const PlanElement& element)
    {
        const auto& list = value_at(element.repeat_source);
        // For 1..n an absent list and an empty one are both errors, told apart in the message.
        // This error is no RequiredElementMissingError, so the handlers here do not turn it into a
        // skipped part.
        if (element.is_required() && element.allows_multiple() && !has_value(element))
            throw RepeatArrayMissingError(
                fmt::format("Required array {}: {} expects {} {}",
                    list.is_array() ? "is empty" : "missing/invalid", element.qname,
                    list.is_array() ? "at least 1 item in" : "array at", element.repeat_source),
                element);
        std::vector<Node> nodes;
        for (size_t index = 0; list.is_array() && index < list.size(); ++index) {
            // Must come before the checks and the children below, as their pointers may start at
            // this entry.
            const Binding binding(items_[element.item_name], list[index]);
            if (is_optional_block(element) && !is_block_wanted(element)) {
                // Reached when the entry fills none of the children. One that is filled but lacks
                // a required child throws from is_block_wanted instead.
                skip(element, "missing_required_children_in_repeat_item", index);
                continue;
            }
            try {
                nodes.push_back({element.qname, {}, {}, run(element.children)});
            } catch (const RequiredElementMissingError& error) {
                // An optional element loses only this entry and the loop goes on; for a required
                // one an incomplete entry ends the writing.
                if (element.is_required())
                    throw;
                skip(
                    element, std::string("missing_required_in_optional_repeat_item: ") + error.what(), index);
            }
        }
        return nodes;
    }

    // An element for each value of a list.
    std::vector<Node> build_each(const PlanElement& element, const Json& values)
    {
        std::vector<Node> nodes;
        for (const auto& value : values) {
            // Only a flat list can be spread over leaves: an object, or a list within the list,
            // has no single text to write.
            if (!values.is_array() || value.is_structured())
                throw std::runtime_error(fmt::format(
                    "Leaf element expects scalar: {} from {}", element.qname, element.source_pointer));
            if (!trimmed(as_text(value)).empty())
                nodes.push_back(with_attributes({.qname = element.qname, .text = as_text(value)}, element));
        }
        // Blank entries are gone by now: for an element that allows one, ["a", ""] is fine and
        // ["a", "b"] throws. Being a plain runtime_error, it is not caught as a skipped optional
        // part.
        if (nodes.size() > 1 && !element.allows_multiple())
            throw std::runtime_error(
                "Element not multiple but value is list with >1 items: " + element.qname);
        // A list with nothing but blank entries counts as a missing value.
        if (nodes.empty())
            require_none(element);
        return nodes;
    }

    std::vector<Node> build_once(const PlanElement& element)
    {
        // Children go first, and the element's own text is used only when none of them gave a
        // node; an element never gets both.
        Node node{.qname = element.qname, .children = run(element.children)};
        if (node.children.empty())
            node.text = text_of(element.source_type, element.static_value, element.source_pointer);
        // Decided before the attributes are resolved: they alone do not bring an element into the
        // XML, so an amount without a number leaves no empty tag with a currency.
        if (node.text.empty() && node.children.empty()) {
            require_none(element);
            return {};
        }
        return {with_attributes(std::move(node), element)};
    }

    // An optional element that has no value passes without a note; only blocks and list entries
    // are reported as skipped.
    static void require_none(const PlanElement& element)
    {
        if (element.is_required())
            throw RequiredElementMissingError(
                fmt::format("Required element missing: {} (BT={})", element.qname, element.bt_reference),
                element);
    }

    Node with_attributes(Node node, const PlanElement& element) const
    {
        for (const auto& rule : element.attributes) {
            // The same field serves as fixed text or as pointer, and text_of uses the one that
            // fits the source type. The default steps in when that gives nothing, so a required
            // attribute with a default cannot fail.
            auto value = text_or(
                text_of(rule.source_type, rule.source_value, rule.source_value), rule.default_value);
            if (value.empty() && rule.required)
                throw RequiredElementMissingError(fmt::format("Required attribute missing: {}@{} (source={})",
                                                      element.qname, rule.name, rule.source_value),
                    element);
            // An optional attribute without a value is left out rather than written empty.
            if (!value.empty())
                node.attributes.emplace_back(rule.name, std::move(value));
        }
        return node;
    }

    const Json& record_;
    std::vector<SkippedOptional>* skipped_;
    std::map<std::string, const Json*> items_; // of the lists that are being gone through, by their names
};

void write(XmlWriter& xml, const Node& node)
{
    // Names from a plan are checked only here, so an unknown one ends the writing with an
    // exception and no text is returned.
    if (!validate_qname(node.qname))
        throw std::runtime_error("Unbekannter QName: " + node.qname);
    xml.open(node.qname);
    for (const auto& [name, value] : node.attributes)
        xml.attribute(name, value);
    xml.text(node.text);
    for (const auto& child : node.children)
        write(xml, child);
    xml.close();
}

}

RequiredElementMissingError::RequiredElementMissingError(
    const std::string& message, const PlanElement& element)
    : std::runtime_error(message), qname(element.qname), bt_reference(element.bt_reference),
      source_pointer(element.source_pointer), occurs(element.occurs)
{
}

Json RequiredElementMissingError::to_dict() const
{
    // The fixed error_type lets a reader of the JSON tell this error from the one for a missing
    // list.
    return {{"error_type", "RequiredElementMissing"}, {"message", what()}, {"qname", qname},
        {"bt_reference", bt_reference}, {"source_pointer", source_pointer}, {"occurs", occurs}};
}

RepeatArrayMissingError::RepeatArrayMissingError(const std::string& message, const PlanElement& element)
    : std::runtime_error(message), qname(element.qname), array_source(element.repeat_source),
      occurs(element.occurs)
{
}

Json RepeatArrayMissingError::to_dict() const
{
    return {{"error_type", "RepeatArrayMissing"}, {"message", what()}, {"qname", qname},
        {"array_source", array_source}, {"occurs", occurs}};
}

InvoicePlan parse_plan(const Json& plan)
{
    InvoicePlan result;
    if (get(plan, "elements").is_array()) {
        // A key that is missing keeps the default of the new plan, as the present value is passed
        // as the fallback.
        for (const auto& [key, value] : texts_of(result))
            *value = text_at(plan, key, *value);
        for (const auto& element : plan["elements"])
            result.elements.push_back(parse_element(element));
    } else if (const auto root = text_at(plan, "root"); !root.empty() && get(plan, "emit").is_array()) {
        // The other form has root and emit at the top, so the whole file is the content of its
        // first element.
        result.elements.push_back(parse_first_form(root, plan));
        result.elements[0].description = "Legacy import: " + root;
        result.description = "Legacy Plan: " + root;
    } else {
        throw std::runtime_error("Unbekanntes Plan-Format");
    }
    return result;
}

Json to_json(const InvoicePlan& plan)
{
    auto elements = Json::array();
    for (const auto& element : plan.elements)
        elements.push_back(element_to_json(element));
    // The result has the form with elements, even for a plan that was read from root and emit.
    auto result = Json::object();
    for (const auto& [key, value] : texts_of(plan))
        result[key] = *value;
    result["elements"] = std::move(elements);
    return result;
}

InvoicePlan to_invoice_plan(const CompiledPlan& plan, Syntax syntax, LoneAttributes attributes)
{
    // The bundle of the compiled plan becomes the version. Root name and namespace keep their
    // defaults unless the syntax is CII.
    InvoicePlan result{.version = plan.bundle_id};
    if (syntax == Syntax::CII) {
        result.root_element = "CrossIndustryInvoice";
        result.root_namespace = "urn:un:unece:uncefact:data:standard:CrossIndustryInvoice:100";
    }
    // All targets go into one tree, so siblings stand in the order in which the items first name
    // them.
    for (const auto& item : plan.items)
        for (const auto& target : item.targets_for_syntax(to_text(syntax)))
            add_target(result.elements, item, as_text(target), attributes);
    return result;
}

std::string write_by_plan(
    const InvoicePlan& plan, const Json& record, std::vector<SkippedOptional>* skipped_optionals)
{
    XmlWriter xml;
    xml.open(plan.root_element);
    // The namespaces belong to the root and are declared before its first child. The one listed as
    // Invoice gets an empty prefix and so becomes the default namespace.
    for (const auto& [prefix, uri] : invoice_namespaces())
        xml.name_space(prefix == "Invoice" ? std::string() : std::string(prefix), uri);
    // The interpreter finishes before the loop starts, so a missing required part throws before
    // any node is written. The nodes own their texts and do not need the temporary interpreter any
    // more.
    for (const auto& node : Interpreter(record, skipped_optionals).run(plan.elements))
        write(xml, node);
    return xml.finish();
}

}
