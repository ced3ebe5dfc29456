/*
 * Turns the XSD of an invoice into an ordered list of children per type, which tells in what order
 * elements must stand. write_schema_tree reads the schemas through SchemaTypes and has TreeWriter
 * store them as a nested JSON tree; SchemaOrder::load reads that file back with TreeReader and
 * folds the tree into one entry per type. SchemaOrder::of_cii_schema reaches the same form
 * straight from the XSD, without the stored tree. Both ways share one cache by path, and the
 * writer and TreeReader must agree on the member names of the JSON.
 */
#include "einvoice/bundles/schema_tree.h"

#include "foundation/files/read_once.h"
#include "foundation/files/xml.h"
#include "foundation/json.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

// Of an element below the root. Deeper ones occur in no invoice.
constexpr int DEEPEST_LEVEL = 6;

// The prefixes are fixed here and used in all refs, whatever prefixes a schema file declares for
// itself.
struct Namespace {
    const char* prefix;
    const char* uri;
};

constexpr Namespace UBL_NAMESPACES[]
    = {{"cbc", "urn:oasis:names:specification:ubl:schema:xsd:CommonBasicComponents-2"},
        {"cac", "urn:oasis:names:specification:ubl:schema:xsd:CommonAggregateComponents-2"},
        {"ext", "urn:oasis:names:specification:ubl:schema:xsd:CommonExtensionComponents-2"},
        {"ubl", "urn:oasis:names:specification:ubl:schema:xsd:Invoice-2"}};
// cii_namespaces picks entries by position, so rsm must stay first and ram second.
constexpr Namespace CII_NAMESPACES[]
    = {{"rsm", "urn:un:unece:uncefact:data:standard:CrossIndustryInvoice:100"},
        {"ram", "urn:un:unece:uncefact:data:standard:ReusableAggregateBusinessInformationEntity:100"},
        {"qdt", "urn:un:unece:uncefact:data:standard:QualifiedDataType:100"},
        {"udt", "urn:un:unece:uncefact:data:standard:UnqualifiedDataType:100"}};

std::span<const Namespace> namespaces_of(Syntax syntax)
{
    return syntax == Syntax::UBL ? std::span<const Namespace>(UBL_NAMESPACES) : CII_NAMESPACES;
}

// Searches the namespaces of both syntaxes. An unknown namespace gives an empty prefix, and
// element_of then falls back to the prefix of the element's type.
std::string prefix_of_namespace(std::string_view uri)
{
    for (const auto syntax : SYNTAXES)
        for (const auto& known : namespaces_of(syntax))
            if (uri == known.uri)
                return known.prefix;
    return {};
}

std::string prefix_of(std::string_view name)
{
    const auto colon = name.find(':');
    return colon == std::string_view::npos ? std::string() : std::string(name.substr(0, colon));
}

std::string without_prefix(std::string_view name)
{
    return std::string(name.substr(name.find(':') + 1)); // npos + 1 is 0
}

// The name and type carry no prefix, the ref does. max_occurs is text because a schema may say
// "unbounded".
struct Element {
    std::string name;
    std::string ref;
    int min_occurs = 1;
    std::string max_occurs = "1";
    std::string type;
};

// The types of a schema with all that it imports.
class SchemaTypes {
public:
    void load(const fs::path& path)
    {
        // The path is noted before the file is parsed, so schemas that import each other do not
        // recurse forever. The canonical form makes one file reached by different relative paths
        // count once.
        if (!loaded_.insert(platform::canonical_path(path)).second)
            return;
        const auto document = parse_official_xml(path);
        const auto* schema = xmlDocGetRootElement(document.get());
        for (const char* kind : {"import", "include"})
            for (const auto* node = first(schema); node; node = next(node))
                if (xml_name(node) == kind)
                    load_beside(path, xml_attribute(node, "schemaLocation"));

        // What a schema defines itself replaces what it imports under the same name.
        const auto owner = prefix_of_namespace(xml_attribute(schema, "targetNamespace"));
        // Types and elements are kept by name without a namespace, so of two with the same name
        // the one stored last remains. Types without a name and global elements without a type
        // attribute are passed over.
        for (const auto* node = first(schema); node; node = next(node)) {
            const auto name = xml_attribute(node, "name");
            const auto type = xml_attribute(node, "type");
            if (xml_name(node) == "complexType" && !name.empty())
                types_[name] = content_of(node, owner);
            else if (xml_name(node) == "element" && !name.empty() && !type.empty())
                global_elements_[name] = without_prefix(type);
        }
    }

    bool knows(const std::string& type) const { return types_.contains(type); }
    size_t size() const { return types_.size(); }
    size_t global_elements() const { return global_elements_.size(); }

    // Returns a copy in schema order, with types filled in from the global elements. This waits
    // until here because a ref such as "cbc:ID" has no type of its own, and its declaration may be
    // in a schema loaded later. An unknown type has no children.
    std::vector<Element> children_of(const std::string& type) const
    {
        const auto found = types_.find(type);
        if (found == types_.end())
            return {};
        auto children = found->second;
        for (auto& child : children)
            if (const auto known = global_elements_.find(child.name); known != global_elements_.end())
                child.type = known->second;
        return children;
    }

private:
    static const xmlNode* first(const xmlNode* parent)
    {
        return xmlFirstElementChild(const_cast<xmlNode*>(parent));
    }
    static const xmlNode* next(const xmlNode* node)
    {
        return xmlNextElementSibling(const_cast<xmlNode*>(node));
    }

    // Accepts a null parent and returns null for it, so lookups can be nested without checks.
    static const xmlNode* child(const xmlNode* parent, std::string_view name)
    {
        for (const auto* node = parent ? first(parent) : nullptr; node; node = next(node))
            if (xml_name(node) == name)
                return node;
        return nullptr;
    }

    // The location is taken relative to the folder of the importing schema. An import without a
    // location, or whose file is not there, is skipped without an error.
    void load_beside(const fs::path& path, const std::string& location)
    {
        if (const auto other = path.parent_path() / to_path(location); !location.empty() && is_file(other))
            load(other);
    }

    // Takes the first group present, in this order: the type's own sequence, the sequence and then
    // the choice of its extension, its own choice. Only elements directly in that group count, in
    // document order, and those without a name are dropped.
    static std::vector<Element> content_of(const xmlNode* type, const std::string& owner)
    {
        const auto* extension = child(child(type, "complexContent"), "extension");
        const xmlNode* content = nullptr;
        for (const auto* candidate : {child(type, "sequence"), child(extension, "sequence"),
                 child(extension, "choice"), child(type, "choice")})
            if (!content)
                content = candidate;
        std::vector<Element> elements;
        for (const auto* node = content ? first(content) : nullptr; node; node = next(node))
            if (xml_name(node) == "element")
                if (auto element = element_of(node, owner); !element.name.empty())
                    elements.push_back(std::move(element));
        return elements;
    }

    // A reference "cbc:ID" gives the name "ID" and leaves the type empty for now. A local element
    // "ID" of type "udt:IDType" in the ram schema gives the ref "ram:ID" and the type "IDType".
    static Element element_of(const xmlNode* node, const std::string& owner)
    {
        const auto type = xml_attribute(node, "type");
        Element element{.ref = xml_attribute(node, "ref"), .type = without_prefix(type)};
        element.name = element.ref.empty() ? xml_attribute(node, "name") : without_prefix(element.ref);
        if (element.ref.empty()) {
            const auto prefix = owner.empty() ? prefix_of(type) : owner;
            element.ref = prefix.empty() ? element.name : prefix + ":" + element.name;
        }
        const auto least = xml_attribute(node, "minOccurs");
        const bool is_number
            = std::ranges::all_of(least, [](char letter) { return letter >= '0' && letter <= '9'; });
        // A missing minOccurs means 1, as XML Schema defines it. The check for empty must come
        // first, because all_of is true for an empty text; anything but digits counts as 0.
        element.min_occurs = least.empty() ? 1 : is_number ? std::atoi(least.c_str()) : 0;
        element.max_occurs = text_or(xml_attribute(node, "maxOccurs"), "1");
        return element;
    }

    std::set<fs::path> loaded_;
    std::map<std::string, std::vector<Element>> types_;
    std::map<std::string, std::string> global_elements_;
};

// Writes the tree as text right away: as JSON values its hundred thousand nodes would take seconds.
class TreeWriter {
public:
    // Keeps a reference only, so the types must outlive the writer.
    explicit TreeWriter(const SchemaTypes& types) : types_(types) { }

    std::string write(const Element& root)
    {
        // The root has depth -1, which puts its children at depth 0 and the last ones written at
        // depth 6. The indent of 2 fits the place of "root" in the finished file.
        write_node(root, 2, -1);
        // The text is moved out, so a writer serves for one tree; total() has its final value
        // after this call.
        return std::move(text_);
    }

    size_t total() const { return total_; }

private:
    void write_node(const Element& element, int indent, int depth)
    {
        ++total_;
        const std::string blanks(static_cast<size_t>(indent), ' ');
        text_ += fmt::format(
            "{{\n{0}  \"name\": {1},\n{0}  \"ref\": {2},\n{0}  \"minOccurs\": {3},\n{0}  \"maxOccurs\": {4}",
            blanks, quoted(element.name), quoted(element.ref), element.min_occurs,
            quoted(element.max_occurs));
        if (!element.type.empty())
            text_ += fmt::format(",\n{}  \"type\": {}", blanks, quoted(element.type));
        // The children go last, before the closing brace, and add their own leading comma. A leaf
        // therefore ends without a dangling one.
        write_children(element, indent + 2, depth + 1);
        text_ += "\n" + blanks + "}";
    }

    void write_children(const Element& element, int indent, int depth)
    {
        // Elements with these prefixes hold values and are written as leaves. A type that is
        // already open further up is not opened again: if A holds B and B holds A, the inner A is
        // written without children, which ends the recursion.
        const auto prefix = prefix_of(element.ref);
        if (depth > DEEPEST_LEVEL || prefix == "cbc" || prefix == "qdt" || prefix == "udt"
            || std::ranges::find(open_types_, element.type) != open_types_.end())
            return;
        const auto children = types_.children_of(element.type);
        if (children.empty())
            return;
        const std::string blanks(static_cast<size_t>(indent), ' ');
        text_ += ",\n" + blanks + "\"children\": [";
        open_types_.push_back(element.type);
        // The first child follows a bare line break, each later one a comma and a line break.
        for (const char* separator = "\n"; const auto& child : children) {
            text_ += separator + blanks + "  ";
            write_node(child, indent + 2, depth);
            separator = ",\n";
        }
        open_types_.pop_back();
        text_ += "\n" + blanks + "]";
    }

    // The compact JSON of a text brings its own quotes and escapes.
    static std::string quoted(const std::string& text) { return to_compact_json(text); }

    const SchemaTypes& types_;
    // The types of the elements from the root down to the one being written, used as a stack.
    std::vector<std::string> open_types_;
    std::string text_;
    size_t total_ = 0;
};

}

// Reads the file node by node and keeps each type's children once.
class TreeReader : public nlohmann::json_sax<Json> {
public:
    explicit TreeReader(SchemaOrder& order) : order_(order) { }

    bool key(string_t& name) override
    {
        key_ = name;
        return true;
    }
    bool string(string_t& value) override
    {
        // An open node means the parser is inside the tree, where a text belongs to the innermost
        // node. The ref becomes the child's name, since the order is kept with prefixes; the plain
        // "name" member is ignored.
        if (!nodes_.empty()) {
            if (key_ == "ref")
                nodes_.back().self.name = value;
            else if (key_ == "type")
                nodes_.back().self.type = value;
        } else if (section_ == "namespaces") {
            order_.namespaces_[key_] = value;
        } else if (section_ == "meta" && key_ == "bundle_id") {
            order_.bundle_id_ = value;
        } else if (section_ == "meta" && key_ == "syntax") {
            order_.syntax_ = value;
        } else if (section_ == "meta" && key_ == "source_xsd") {
            order_.schema_ = to_path(value);
        }
        return true;
    }
    bool start_object(std::size_t) override
    {
        ++depth_;
        // Depth 1 is the whole document, so an object at depth 2 is one of its members and the
        // last key is its name. Below "root", this object and each one nested in it is a node of
        // the tree.
        if (depth_ == 2)
            section_ = key_;
        if (depth_ >= 2 && section_ == "root")
            nodes_.emplace_back();
        return true;
    }
    bool end_object() override
    {
        // Compares the depth before it is lowered, so the condition matches the one in
        // start_object and each node opened there is closed here.
        if (depth_-- >= 2 && section_ == "root")
            close_node();
        return true;
    }
    bool start_array(std::size_t) override { return true; }
    bool end_array() override { return true; }
    bool null() override { return true; }
    bool boolean(bool) override { return true; }
    bool number_integer(number_integer_t) override { return true; }
    // The parser reports whole numbers without a minus sign here, not in number_integer.
    bool number_unsigned(number_unsigned_t number) override
    {
        if (section_ == "meta" && key_ == "total_elements")
            order_.total_elements_ = number;
        return true;
    }
    bool number_float(number_float_t, const string_t&) override { return true; }
    bool binary(binary_t&) override { return true; }
    bool parse_error(std::size_t, const std::string&, const nlohmann::detail::exception& error) override
    {
        // Throwing matters because SchemaOrder::load does not look at the result of sax_parse;
        // returning false would let a half-read tree pass as a complete one.
        throw std::runtime_error(error.what());
    }

private:
    struct Node {
        SchemaChild self;
        std::vector<SchemaChild> children;
    };

    void close_node()
    {
        auto node = std::move(nodes_.back());
        nodes_.pop_back();
        // The first node of a type that has children sets the entry. TreeWriter writes a node's
        // direct children all or not at all, so a node cut off by depth or recursion has none and
        // cannot store a shortened list.
        if (!node.children.empty())
            order_.types_.try_emplace(node.self.type, std::move(node.children));
        // The last node to close is the root. Any other is handed to its parent, and as nodes
        // close in file order, the parent's children keep the order of the schema.
        if (nodes_.empty())
            order_.root_ = std::move(node.self);
        else
            nodes_.back().children.push_back(std::move(node.self));
    }

    SchemaOrder& order_;
    std::vector<Node> nodes_;
    std::string section_;
    std::string key_;
    int depth_ = 0;
};

std::string schema_tree_name(Syntax syntax)
{
    return fmt::format("xsd_tree_{}.json", to_text(syntax));
}

namespace {

std::shared_ptr<const SchemaOrder> read_once(
    const fs::path& path, const std::function<std::shared_ptr<const SchemaOrder>()>& read)
{
    // Checked on each call, ahead of the cache, so a file that has gone missing since it was read
    // also throws SchemaTreeMissing.
    if (!is_file(path))
        throw SchemaTreeMissing("XSD tree not found: " + from_path(path));
    // One cache for both ways of loading, with the path alone as the key. A path must therefore
    // always be read in the same way.
    static ReadOnce<std::shared_ptr<const SchemaOrder>> known;
    return known.get(path, read);
}

}

std::shared_ptr<const SchemaOrder> SchemaOrder::load(const fs::path& artefacts, Syntax syntax)
{
    const auto path = artefacts / schema_tree_name(syntax);
    return read_once(path, [&] {
        const auto order = std::make_shared<SchemaOrder>();
        TreeReader reader(*order);
        // A file that cannot be opened reads as empty input, which the parser reports as an error
        // through parse_error.
        std::ifstream file(path, std::ios::binary);
        Json::sax_parse(file, &reader);
        // Catches JSON that is well formed but holds no tree. An exception here leaves the
        // function without an order to hand out.
        if (order->types_.empty() || order->namespaces_.empty())
            throw std::runtime_error("No schema tree: " + from_path(path));
        order->schema_ = present_path(artefacts, order->schema_);
        return order;
    });
}

// Gives the same form as load, but without a limit on depth and with neither a bundle id nor a
// total of elements set.
std::shared_ptr<const SchemaOrder> SchemaOrder::of_cii_schema(const fs::path& xsd)
{
    return read_once(xsd, [&] {
        SchemaTypes types;
        types.load(xsd);
        const auto order = std::make_shared<SchemaOrder>();
        order->schema_ = xsd;
        order->syntax_ = to_text(Syntax::CII);
        order->root_ = {"rsm:CrossIndustryInvoice", "CrossIndustryInvoiceType"};
        for (const auto& known : namespaces_of(Syntax::CII))
            order->namespaces_[known.prefix] = known.uri;
        // Works off a stack of types still to visit, starting at the root's. The order of visits
        // does not matter, because each type's children are stored under its own name.
        std::vector<std::string> open{order->root_.type};
        while (!open.empty()) {
            const auto type = std::move(open.back());
            open.pop_back();
            // Skips types already entered, which ends cycles, and names that are no complex type
            // of the schemas, such as simple types. The entry is made before the children are
            // pushed, so a type that holds itself is entered once.
            if (!types.knows(type) || order->types_.contains(type))
                continue;
            auto& children = order->types_[type];
            for (const auto& child : types.children_of(type)) {
                children.push_back({child.ref, child.type});
                open.push_back(child.type);
            }
        }
        if (!order->types_.contains(order->root_.type))
            throw std::runtime_error("No schema of an invoice: " + from_path(xsd));
        return order;
    });
}

// The span points into this order, so the caller must keep the order alive while using it. An
// unknown type and a type without children both give an empty span.
std::span<const SchemaChild> SchemaOrder::children_of(std::string_view type) const
{
    const auto found = types_.find(type);
    return found == types_.end() ? std::span<const SchemaChild>() : found->second;
}

std::map<std::string, std::string> cii_namespaces()
{
    return {{"ram", CII_NAMESPACES[1].uri}, {"rsm", CII_NAMESPACES[0].uri}};
}

// Goes from the most certain match to the least: known places in the bundle, then the exact file
// name, then the first .xsd whose name begins like an invoice schema. Throws when none of them
// fits.
fs::path find_invoice_xsd(const BundleFiles& bundle, Syntax syntax)
{
    const bool is_ubl = syntax == Syntax::UBL;
    const auto known = is_ubl
        ? bundle.first_of({"validator/resources/ubl/2.1/xsd/maindoc/UBL-Invoice-2.1.xsd",
            "xsd/maindoc/UBL-Invoice-2.1.xsd"})
        : bundle.first_of({"validator/resources/cii/16b/xsd/CrossIndustryInvoice_100pD16B.xsd",
            "validator/resources/cii/d16b/xsd/CrossIndustryInvoice.xsd",
            "validator/resources/cii/16b/xsd/CrossIndustryInvoice.xsd",
            "xsd/CrossIndustryInvoice_100pD16B.xsd"});
    if (known)
        return *known;
    // Only the data types of CII come in files whose names begin in the same way.
    if (const auto exact = bundle.find(is_ubl ? "UBL-Invoice-2.1.xsd" : "CrossIndustryInvoice_100pD16B.xsd"))
        return *exact;
    for (const auto& name : bundle.names())
        if (file_name_of(name).starts_with(is_ubl ? "UBL-Invoice" : "CrossIndustryInvoice")
            && name.ends_with(".xsd"))
            return bundle.path(name);
    throw std::runtime_error(
        fmt::format("Could not find Invoice XSD for {} in {}", to_text(syntax), from_path(bundle.root())));
}

SchemaTreeSummary write_schema_tree(
    const BundleFiles& bundle, const std::string& bundle_id, Syntax syntax, const fs::path& artefacts)
{
    SchemaTreeSummary summary{.schema = find_invoice_xsd(bundle, syntax)};
    SchemaTypes types;
    types.load(summary.schema);
    summary.complex_types = types.size();
    summary.global_elements = types.global_elements();

    const auto root = syntax == Syntax::UBL
        ? Element{.name = "Invoice", .ref = "ubl:Invoice", .type = "InvoiceType"}
        : Element{.name = "CrossIndustryInvoice",
            .ref = "rsm:CrossIndustryInvoice",
            .type = "CrossIndustryInvoiceType"};
    // Checked before anything is written, so a schema without the expected root type leaves an
    // existing tree file untouched.
    if (!types.knows(root.type))
        throw std::runtime_error("Could not build tree for " + root.type);
    summary.top_level = types.children_of(root.type).size();
    TreeWriter writer(types);
    // The tree is written before the head, because the head states the total that is known only
    // afterwards.
    const auto tree = writer.write(root);
    summary.total = writer.total();

    Json head = {{"meta",
        {{"created_at_utc", replace_all(utc_now_iso(), "Z", "+00:00")}, {"bundle_id", bundle_id},
            {"syntax", to_text(syntax)}, {"source_xsd", from_path(summary.schema)},
            {"total_elements", summary.total}, {"top_level_count", summary.top_level}}}};
    for (const auto& known : namespaces_of(syntax))
        head["namespaces"][known.prefix] = known.uri;
    auto text = to_pretty_json(head);
    // Cuts off the closing brace of the head so that the tree can be added as text. The last line
    // break followed directly by a brace is the outermost one, since the braces of inner objects
    // are indented. This depends on to_pretty_json indenting its output.
    text.erase(text.rfind("\n}")); // the tree is the last member
    text += ",\n  \"root\": " + tree + "\n}\n";

    const auto path = artefacts / schema_tree_name(syntax);
    platform::write_file_atomic(path, text);
    summary.bytes = text.size();
    return summary;
}

}
