/*
 * Builds comparison lists from the Genericode, Schematron, XSLT and XSD files of a bundle. Code
 * lists are collected in two passes: the .gc files give the codes, then the .sch files tell which
 * rules mention which list, and both are joined by list id. Rule targets come from pairing the
 * business terms named in a rule file with the first path found in the same node, where files read
 * earlier win over later ones. The schema index reads a single XSD and looks only at the children
 * of its root.
 */
#include "einvoice/bundles/rule_catalogues.h"

#include "einvoice/bundles/contract.h"
#include "foundation/json_access.h"
#include "foundation/matching.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <map>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const xmlNode* first_below(const xmlNode* parent, std::string_view name)
{
    for (const auto* node = xml_next(parent, parent); node; node = xml_next(node, parent))
        if (xml_name(node) == name)
            return node;
    return nullptr;
}

// A null parent gives an empty list, so the result of first_below can be passed on without a
// check.
std::vector<const xmlNode*> children_of(const xmlNode* parent, std::string_view name)
{
    std::vector<const xmlNode*> found;
    for (const auto* child = parent ? xmlFirstElementChild(const_cast<xmlNode*>(parent)) : nullptr; child;
         child = xmlNextElementSibling(const_cast<xmlNode*>(child)))
        if (xml_name(child) == name)
            found.push_back(child);
    return found;
}

// Files that cannot be read are left out: other lists are of use without them.
template <class Read>
void for_each_document(const BundleFiles& bundle, std::string_view extension, Read read)
{
    // The extension must be given in lower case, because only the file name is lowered before the
    // comparison. The callback runs inside the try, so an XmlError it throws also skips the file,
    // while other exceptions end the whole walk.
    for (const auto& name : bundle.names()) {
        if (!to_lower(name).ends_with(extension))
            continue;
        try {
            const auto document = parse_official_xml(bundle.path(name));
            read(bundle.path(name), xmlDocGetRootElement(document.get()));
        } catch (const XmlError&) {
            continue;
        }
    }
}

// --- code lists

struct Row {
    std::vector<std::pair<std::string, std::string>> values; // column and value, in the columns' order

    // The order of the columns decides, not the order of the names asked for. With the columns Id
    // and Code both filled, asking for code, id, value returns the Id.
    std::string first_of(std::initializer_list<std::string_view> columns) const
    {
        for (const auto& [column, value] : values)
            if (!value.empty() && std::ranges::count(columns, to_lower(column)) > 0)
                return value;
        return {};
    }
    std::string code() const
    {
        // Without a column of a known name, the first value in the row that is not empty serves as
        // the code.
        auto code = first_of({"code", "id", "value"});
        for (const auto& [column, value] : values)
            code = text_or(code, value);
        return code;
    }
};

Json codes_in(const fs::path& file, const xmlNode* root)
{
    std::vector<std::string> columns;
    for (const auto* column : children_of(first_below(root, "ColumnSet"), "Column"))
        columns.push_back(xml_attribute(column, "Id"));
    auto codes = Json::array();
    for (const auto* entry : children_of(first_below(root, "SimpleCodeList"), "Row")) {
        // Cells are gathered by column first, since a row may leave some out or give them in
        // another order. Below, a missing cell becomes an empty value, and a cell whose ColumnRef
        // is not in the ColumnSet is dropped.
        std::map<std::string, std::string> cells;
        for (const auto* cell : children_of(entry, "Value"))
            if (const auto* text = first_below(cell, "SimpleValue"))
                cells[xml_attribute(cell, "ColumnRef")] = xml_own_text(text);
        Row row;
        for (const auto& column : columns)
            row.values.emplace_back(column, cells[column]);
        // Rows without any value give no code. The empty rule_refs are filled in by
        // collect_code_lists once the rules have been read.
        if (const auto code = row.code(); !code.empty())
            codes.push_back(
                {{"code", code}, {"name", text_or_null(row.first_of({"name", "description", "desc"}))},
                    {"source", "bundle"}, {"source_file", from_path(file)}, {"rule_refs", Json::array()}});
    }
    return codes;
}

// An empty ShortName falls through to LongName, and the file's stem is the last resort, so a list
// without a title still has an id.
std::string list_id(const fs::path& file, const xmlNode* root)
{
    for (const auto* name : {"ShortName", "LongName"})
        if (const auto* node = first_below(root, name))
            if (auto id = xml_own_text(node); !id.empty())
                return id;
    return from_path(file.stem());
}

// Gathers ids in two ways: a name that follows a word for "code list", and tokens that look like
// list ids. The message is searched for the first kind only when the test has none. The set keeps
// an id found both ways, such as ISO4217 in "codelist 'ISO4217'", from being counted twice.
std::set<std::string> lists_named_in(const std::string& test, const std::string& text)
{
    static const std::regex NAMED(
        "(?:codelist|code\\s*list|liste)[^A-Za-z0-9]{0,8}([A-Za-z0-9][A-Za-z0-9_.-]{1,60})",
        std::regex::icase);
    static const std::regex TOKEN("\\b([A-Z]{2,10}[0-9]{2,6}|UNCL[0-9]{3,5}|ICD|VATEX|UNECE)\\b");
    std::set<std::string> ids;
    std::smatch found;
    if (std::regex_search(test, found, NAMED) || std::regex_search(text, found, NAMED))
        ids.insert(found[1]);
    // The iterators below point into this string, so it needs a name and must outlive the loop.
    const auto both = test + " " + text;
    for (std::sregex_iterator token(both.begin(), both.end(), TOKEN); token != std::sregex_iterator();
         ++token)
        ids.insert((*token)[1]);
    return ids;
}

// --- paths named by rules

// The first path in an expression, without conditions and without the document element.
std::string first_path(const std::string& expression)
{
    static const std::regex PATH(
        "((?:(?:rsm|ram|qdt|udt|cac|cbc):[A-Za-z0-9_.-]+/)*(?:rsm|ram|qdt|udt|cac|cbc):"
        "[A-Za-z0-9_.-]+)(?:\\[[^\\]]*\\])?(@[A-Za-z0-9_:.-]+)?");
    std::smatch found;
    if (!finds(expression, found, PATH))
        return {};
    // The match ends at the first condition: "ram:A[x]/ram:B" gives "ram:A". The second group is
    // empty when no attribute follows directly.
    auto path = found[1].str() + found[2].str();
    constexpr std::string_view ROOT = "rsm:CrossIndustryInvoice/";
    // The document element goes only when something follows it: "rsm:CrossIndustryInvoice/ram:X"
    // becomes "ram:X", while the element alone stays as it is.
    return path.starts_with(ROOT) ? path.substr(ROOT.size()) : path;
}

// Climbs from the node to the nearest rule or template with a context that is not empty. The climb
// ends at the document node, which is no element.
std::string context_of(const xmlNode* node)
{
    for (; node && node->type == XML_ELEMENT_NODE; node = node->parent) {
        const auto context = xml_name(node) == "rule" ? xml_attribute(node, "context")
            : xml_name(node) == "template"            ? xml_attribute(node, "match")
                                                      : std::string();
        if (!context.empty())
            return context;
    }
    return {};
}

std::vector<int> terms_in(const std::string& text)
{
    // Four digits at most keep std::stoi from overflowing. Of "BT-21-1" only 21 is taken.
    static const std::regex TERM("BT-([0-9]{1,4})");
    std::vector<int> terms;
    for (std::sregex_iterator term(text.begin(), text.end(), TERM); term != std::sregex_iterator(); ++term)
        terms.push_back(std::stoi((*term)[1]));
    return terms;
}

// Compiled stylesheets may write the test as a child named attribute instead of a real attribute;
// the real one is preferred, then the first such child with text.
std::string test_of(const xmlNode* assertion)
{
    auto test = xml_attribute(assertion, "test");
    for (const auto* attribute : children_of(assertion, "attribute"))
        if (test.empty() && xml_attribute(attribute, "name") == "test")
            test = xml_whole_text(attribute);
    return test;
}

using Targets = std::map<int, std::string>;

// Within a file, nodes that carry a term in their name and a path in value or select come first,
// and the last of them wins. Assertions only fill the terms still open, and there the first one
// wins. A file that cannot be parsed ends the whole collection, unlike in for_each_document.
void collect_targets(Targets& targets, const fs::path& file)
{
    const auto document = parse_official_xml(file);
    const auto* root = xmlDocGetRootElement(document.get());
    Targets found;
    for (const auto* node = root; node; node = xml_next(node, root)) {
        const auto value = text_or(xml_attribute(node, "value"), xml_attribute(node, "select"));
        if (const auto path = first_path(value); !path.empty())
            for (const int term : terms_in(xml_attribute(node, "name")))
                found[term] = path;
    }
    for (const auto* node = root; node; node = xml_next(node, root)) {
        if (xml_name(node) != "assert" && xml_name(node) != "failed-assert")
            continue;
        auto path = first_path(test_of(node));
        if (path.empty())
            continue;
        // Such a path starts at the rule's context. With the context
        // "/rsm:CrossIndustryInvoice/rsm:SupplyChainTradeTransaction", the test path "ram:X"
        // becomes "rsm:SupplyChainTradeTransaction/ram:X".
        const bool is_relative
            = path.starts_with("ram:") || path.starts_with("qdt:") || path.starts_with("udt:");
        if (const auto context = first_path(context_of(node)); is_relative && !context.empty())
            path = context + "/" + path;
        for (const int term : terms_in(xml_whole_text(node)))
            found.try_emplace(term, path);
    }
    targets.merge(found); // what earlier files say stays
}

}

// When two files yield the same list id, the one read later replaces the other.
Json collect_code_lists(const BundleFiles& bundle)
{
    auto lists = Json::object();
    for_each_document(bundle, ".gc", [&](const fs::path& file, const xmlNode* root) {
        const auto id = list_id(file, root);
        auto codes = codes_in(file, root);
        // Entries in braces are evaluated from left to right, so the size is taken before the
        // codes are moved away. Keep code_count ahead of codes.
        lists[id] = {{"list_id", id}, {"source", "bundle"}, {"source_file", from_path(file)},
            {"code_count", codes.size()}, {"codes", std::move(codes)}};
    });
    auto references = Json::object();
    for_each_document(bundle, ".sch", [&](const fs::path& file, const xmlNode* root) {
        for (const auto* rule = root; rule; rule = xml_next(rule, root))
            if (xml_name(rule) == "rule")
                for (const auto* assertion : children_of(rule, "assert")) {
                    const auto message = xml_whole_text(assertion);
                    const auto rule_id
                        = text_or(xml_attribute(rule, "id", "http://www.w3.org/XML/1998/namespace"),
                            xml_attribute(rule, "id"));
                    for (const auto& id : lists_named_in(xml_attribute(assertion, "test"), message))
                        references[id].push_back(
                            {{"source_file", from_path(file)}, {"rule_id", text_or_null(rule_id)},
                                {"context", text_or_null(xml_attribute(rule, "context"))},
                                {"message", text_or_null(message)}});
                }
    });
    // For a list in the bundle, each code gets a copy of all rules that name the list, not just
    // those about that code. A list known only from rules carries them itself and has no codes.
    // Ids are compared with case.
    for (const auto& [id, rules] : references.items())
        if (lists.contains(id))
            for (auto& code : lists[id]["codes"])
                code["rule_refs"] = rules;
        else
            lists[id] = {{"list_id", id}, {"source", "schematron_only"}, {"source_file", nullptr},
                {"code_count", 0}, {"codes", Json::array()}, {"rule_refs", rules}};
    return lists;
}

Json collect_rule_targets(const BundleFiles& bundle, Syntax syntax)
{
    Targets targets;
    const auto rules = find_schematron(bundle, syntax);
    if (!rules)
        throw std::runtime_error("Schematron-Datei nicht gefunden: " + std::string(to_text(syntax)));
    // The order of these calls is the order of precedence: the Schematron file, then the
    // stylesheet of the same name beside it, then for CII the common EN 16931 stylesheet. A later
    // file adds only terms that are still missing.
    collect_targets(targets, *rules);
    if (auto compiled = fs::path(*rules).replace_extension(".xsl"); is_file(compiled))
        collect_targets(targets, compiled);
    if (const auto common = bundle.find("EN16931-CII-validation.xsl"); common && syntax == Syntax::CII)
        collect_targets(targets, *common);
    auto result = Json::object();
    for (const auto& [term, path] : targets)
        result["BT-" + std::to_string(term)] = path;
    return result;
}

Json index_schema(const fs::path& schema)
{
    const auto document = parse_official_xml(schema);
    const auto* root = xmlDocGetRootElement(document.get());
    // Looks at direct children of the root only, so elements declared inside types do not appear.
    // Each requested attribute gets a member in the entry, even when the node lacks it.
    const auto list = [&](const char* element, std::initializer_list<const char*> attributes) {
        auto entries = Json::array();
        for (const auto* node : children_of(root, element)) {
            auto entry = Json::object();
            for (const auto* attribute : attributes)
                entry[attribute] = text_or_null(xml_attribute(node, attribute));
            entries.push_back(std::move(entry));
        }
        return entries;
    };
    return {{"xsd_root", {{"path", from_path(schema)}, {"name", from_path(schema.filename())}}},
        {"schema",
            {{"targetNamespace", text_or_null(xml_attribute(root, "targetNamespace"))},
                {"top_level_elements", list("element", {"name", "type"})},
                {"imports", list("import", {"namespace", "schemaLocation"})},
                {"includes", list("include", {"schemaLocation"})}}}};
}

}
