/*
 * Builds an XML tree from paths and writes it in the order of a schema. A path is parsed once in a
 * thread into steps; child finds or makes the element for a step, at and add walk with it, and set
 * fills in text or attributes. Writer then leaves out elements without content, sorts siblings and
 * emits them. Elements point into the thread's cache of steps, so a layout must not outlive the
 * thread that filled it.
 */
#include "einvoice/xrechnung/xml_layout.h"

#include "foundation/files/xml_writer.h"
#include "foundation/text.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_map>

namespace orvedo::einvoice {

namespace {

// Declared ahead because a predicate contains a path of its own, which makes the two parsers call
// each other.
XmlPlace parse_place(std::string_view path);

// `cac:TaxScheme/cbc:ID='VAT'`, or a mere number that tells two elements apart.
void read_predicate(XmlStep& step, std::string_view predicate)
{
    const auto equals = predicate.find('=');
    // A number needs no content, since it already tells the elements apart through the step's key.
    if (equals == std::string_view::npos)
        return;
    // Skips the equals sign and both quotes. In the example above it stands at 20 of 26
    // characters, so three characters from 22 on are taken: VAT.
    const auto value = predicate.substr(equals + 2, predicate.size() - equals - 3);
    step.fixed.emplace_back(parse_place(predicate.substr(0, equals)), value);
}

XmlPlace parse_place(std::string_view path)
{
    XmlPlace place;
    while (!path.empty()) {
        size_t end = 0;
        // A slash inside brackets belongs to the predicate and does not end the step. The first
        // closing bracket ends it, so predicates cannot be nested.
        for (bool inside = false; end < path.size() && (inside || path[end] != '/'); ++end)
            inside = path[end] == '[' || (inside && path[end] != ']');
        XmlStep step;
        step.key = path.substr(0, end);
        step.is_attribute = step.key.starts_with('@');
        const auto bracket = step.key.find('[');
        step.name = step.key.substr(step.is_attribute ? 1 : 0, bracket);
        // For "a[2]" the bracket is at 1 and the end at 4, which leaves one character from 2 on:
        // "2".
        if (bracket != std::string::npos)
            read_predicate(step, std::string_view(step.key).substr(bracket + 1, end - bracket - 2));
        place.push_back(std::move(step));
        // The last step has no slash behind it, so the length to remove is capped.
        path.remove_prefix(std::min(path.size(), end + 1));
    }
    return place;
}

// A second value replaces the first, as an attribute may appear once. The name is kept as a view
// and must outlive the element; here it comes from a cached step or a literal.
void set_attribute(XmlElement& element, std::string_view name, std::string_view value)
{
    const auto known
        = std::ranges::find(element.attributes, name, [](const auto& entry) { return entry.first; });
    if (known != element.attributes.end())
        known->second = value;
    else
        element.attributes.emplace_back(name, value);
}

class Writer {
public:
    explicit Writer(const SchemaOrder& order) : order_(order) { }

    std::string write(const XmlElement& root)
    {
        const auto& name = order_.root().name;
        const auto root_prefix = name.substr(0, name.find(':'));
        // The "ubl" prefix becomes the default namespace: "ubl:Invoice" is written as "Invoice",
        // with the four characters cut off. Other roots keep their prefix.
        const bool is_default = root_prefix == "ubl";
        xml_.open(is_default ? name.substr(4) : name);
        for (const auto& [prefix, uri] : order_.namespaces())
            xml_.name_space(is_default && prefix == root_prefix ? "" : prefix, uri);
        write_children(root, order_.root().type);
        return xml_.finish();
    }

private:
    struct Place {
        size_t rank = 0;
        std::string_view type;
    };
    using Places = std::unordered_map<std::string_view, Place>;

    // Attributes alone are no content, so an element with nothing but a currency is dropped. Text
    // laid by a predicate does count.
    static bool has_content(const XmlElement& element)
    {
        return element.may_be_empty || !element.text.empty()
            || std::ranges::any_of(element.children, [](const auto* child) { return has_content(*child); });
    }

    // Built once for each type. The keys are views into the schema, which must outlive the writer.
    const Places& places_in(std::string_view type)
    {
        auto [entry, is_new] = types_.try_emplace(type);
        if (is_new)
            for (const auto& child : order_.children_of(type))
                entry->second.emplace(child.name, Place{entry->second.size(), child.type});
        return entry->second;
    }

    void write_children(const XmlElement& element, std::string_view type)
    {
        const auto& places = places_in(type);
        std::vector<std::pair<Place, const XmlElement*>> children;
        children.reserve(element.children.size());
        for (const auto* child : element.children) {
            // Skipped before the lookup, so an empty element that the schema does not know raises
            // no error.
            if (!has_content(*child))
                continue;
            const auto place = places.find(child->step->name);
            if (place == places.end())
                throw std::runtime_error(
                    "The schema has no place for " + child->step->name + " in " + std::string(type));
            children.emplace_back(place->second, child);
        }
        // Stable, so elements of one name, such as invoice lines, keep the order in which they
        // were added.
        std::ranges::stable_sort(children, {}, [](const auto& entry) { return entry.first.rank; });
        for (const auto& [place, child] : children)
            write_element(*child, place.type);
    }

    void write_element(const XmlElement& element, std::string_view type)
    {
        xml_.open(element.step->name);
        for (const auto& [name, value] : element.attributes)
            xml_.attribute(std::string(name), value);
        // Text wins: an element that has text is written without its children.
        if (!element.text.empty())
            xml_.text(element.text);
        else if (!element.children.empty())
            write_children(element, type);
        xml_.close();
    }

    const SchemaOrder& order_;
    XmlWriter xml_;
    std::unordered_map<std::string_view, Places> types_;
};

}

// Pass literals only: a buffer that is filled anew would get the place of its earlier content.
// References stay valid while the cache grows, because the map does not move its values.
const XmlPlace& parsed_place(const char* place)
{
    // Literals are known by their addresses.
    thread_local std::unordered_map<const char*, XmlPlace> known;
    const auto [entry, is_new] = known.try_emplace(place);
    if (is_new) {
        const std::string_view path = place;
        // The leading slash is no step; at and add test for it themselves and start from the root.
        entry->second = parse_place(full_path(path.starts_with('/') ? path.substr(1) : path));
    }
    return entry->second;
}

XmlLayout::XmlLayout(XmlTarget target) : target_(std::move(target)) { }

std::string XmlLayout::number_text(const Decimal& number, Kind kind)
{
    // An amount of 12.5 becomes "12.50"; other numbers are not padded.
    return kind == Kind::amount ? number.to_fixed(2) : number.to_string();
}

XmlElement& XmlLayout::child(XmlElement& from, const XmlStep& step, bool always_new)
{
    // The keys are compared with their predicates, so "cac:TaxTotal" and "cac:TaxTotal[2]" are two
    // siblings that share a name. Equal addresses merely save the comparison of strings.
    if (!always_new)
        for (auto* known : from.children)
            if (known->step == &step || known->step->key == step.key)
                return *known;
    // A deque does not move its elements when it grows at the end, so pointers in the tree survive
    // this and the recursion below.
    auto& element = elements_.emplace_back();
    element.step = &step;
    from.children.push_back(&element);
    // A new element fulfils its predicate at once: with cac:TaxScheme/cbc:ID='VAT' it gets both
    // inner elements and the text "VAT".
    for (const auto& [place, value] : step.fixed) {
        auto* at = &element;
        for (const auto& inner : place) {
            if (inner.is_attribute)
                set_attribute(*at, inner.name, value);
            else
                at = &child(*at, inner, false);
        }
        if (!place.back().is_attribute)
            at->text = value;
    }
    return element;
}

// Attribute steps are passed over, so the result is the element that carries the attribute; set
// relies on this.
XmlElement& XmlLayout::at(XmlElement& from, const char* place)
{
    auto* element = *place == '/' ? &root_ : &from;
    for (const auto& step : parsed_place(place))
        if (!step.is_attribute)
            element = &child(*element, step, false);
    return *element;
}

XmlElement& XmlLayout::add(XmlElement& from, const char* place)
{
    auto* element = *place == '/' ? &root_ : &from;
    const auto& steps = parsed_place(place);
    // Only the last step makes a new element; those before it are reused. The address tells the
    // last one from an equal step earlier in the path.
    for (const auto& step : steps)
        element = &child(*element, step, &step == &steps.back());
    return *element;
}

void XmlLayout::set(XmlElement& from, const char* place, std::string_view text, Kind kind)
{
    // Returns before at is called, so a missing value leaves no empty elements behind.
    if (text.empty())
        return;
    auto& element = at(from, place);
    const auto& last = parsed_place(place).back();
    if (last.is_attribute) {
        set_attribute(element, last.name, text);
        return;
    }
    element.text = text;
    // Dates arrive with hyphens: "2024-03-01" becomes "20240301" in CII and stays as it is in UBL.
    if (kind == Kind::date && target_.syntax == Syntax::CII) {
        std::erase(element.text, '-');
        set_attribute(element, "format", "102");
    }
    // UBL wants the currency on its amounts, CII here on the tax total alone. A different currency
    // has to be set after this call.
    if (target_.syntax == Syntax::UBL ? last.name.ends_with("Amount") : last.name == "ram:TaxTotalAmount")
        set_attribute(element, "currencyID", target_.currency);
}

std::string XmlLayout::write(const SchemaOrder& order) const
{
    return Writer(order).write(root_);
}

}
