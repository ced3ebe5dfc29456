/*
 * Finds the five XSL entry points of a bundle, gathers what is known of each in a JSON value, and
 * later turns such JSON back into paths. describe_style_sheets locates the xsl folder and
 * describes the table's entries in turn; find_style_sheet reads the JSON below the artefacts and
 * picks one entry by its id. Both use the ENTRYPOINTS table, so the ids agree. A missing file or
 * template ends the description with an exception, while the lookup answers with nothing when no
 * entry fits.
 */
#include "einvoice/bundles/visualisation.h"

#include "foundation/files/xml.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <fmt/format.h>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr const char* XSL_FOLDER = "xsl/";
constexpr const char* DOCUMENTATION = "http://www.oxygenxml.com/ns/doc/xsl";

struct EntryPoint {
    const char* id;
    const char* file;
    // Must be lower case, since describe searches for it in a match pattern that it has turned to
    // lower case.
    const char* match_hint;
    const char* syntax; // null: any
    const char* output;
    const char* role;
};

// In the order of the enumeration.
constexpr EntryPoint ENTRYPOINTS[] = {
    {"ubl_invoice_canonical", "xsl/ubl-invoice-xr.xsl", "invoice:invoice", "UBL", "canonical", "invoice"},
    {"ubl_creditnote_canonical", "xsl/ubl-creditnote-xr.xsl", "creditnote:creditnote", "UBL", "canonical",
        "creditnote"},
    {"cii_invoice_canonical", "xsl/cii-xr.xsl", "crossindustryinvoice", "CII", "canonical", "invoice"},
    {"html_viewer", "xsl/xrechnung-html.xsl", "xr:invoice", nullptr, "html", "viewer"},
    {"pdf_renderer", "xsl/xr-pdf.xsl", "xr:invoice", nullptr, "pdf", "viewer"},
};

fs::path find_visualization_dir(const BundleFiles& bundle)
{
    if (const auto folder = bundle.folder_with("visualization"); folder && fs::is_directory(*folder / "xsl"))
        return *folder / "xsl";
    // Falls back to the file names: the first one with "xsl/" in it and "visualization" in any
    // case decides. The cut keeps "xsl" without its slash, so "visualization/xsl/cii-xr.xsl" gives
    // "visualization/xsl".
    for (const auto& name : bundle.names())
        if (const auto place = name.find(XSL_FOLDER);
            place != std::string::npos && to_lower(name).find("visualization") != std::string::npos)
            return bundle.path(name.substr(0, place + 3));
    throw std::runtime_error("Could not locate visualization xsl directory.");
}

// Takes the first documentation block in document order and joins its non-empty direct paragraphs;
// later blocks are not looked at, even when the first has no text.
std::string description_of(const xmlNode* root)
{
    for (const auto* node = root; node; node = xml_next(node, root)) {
        if (xml_name(node) != "desc" || xml_namespace(node) != DOCUMENTATION)
            continue;
        std::vector<std::string> paragraphs;
        for (const auto* child = xmlFirstElementChild(const_cast<xmlNode*>(node)); child;
             child = xmlNextElementSibling(const_cast<xmlNode*>(child)))
            if (xml_name(child) == "p")
                if (auto text = xml_whole_text(child); !text.empty())
                    paragraphs.push_back(std::move(text));
        return join(paragraphs, " ");
    }
    return {};
}

Json describe(const EntryPoint& entry, const fs::path& folder)
{
    // The file names of the table already start with "xsl/", so they are appended to the parent of
    // the xsl folder.
    const auto path = folder.parent_path() / entry.file;
    if (!is_file(path))
        throw std::runtime_error("Entry-point XSL missing: " + from_path(path));
    const auto document = parse_official_xml(path);
    const auto* root = xmlDocGetRootElement(document.get());
    const xmlNode* start = nullptr;
    // A set, so that a style sheet named twice is listed once and the order does not depend on the
    // document.
    std::set<std::string> includes;
    for (const auto* node = root; node; node = xml_next(node, root)) {
        const auto name = xml_name(node);
        // The first matching template in document order wins; its match and mode go into the
        // description.
        if (name == "template" && !start
            && to_lower(xml_attribute(node, "match")).find(entry.match_hint) != std::string::npos)
            start = node;
        if (name == "include" || name == "import") {
            auto href = replace_all(xml_attribute(node, "href"), "\\", "/");
            includes.insert(href.starts_with("./") ? href.substr(2) : href);
        }
    }
    if (!start)
        throw std::runtime_error(
            fmt::format("Template hint '{}' not found in {}", entry.match_hint, entry.file));
    return {{"id", entry.id}, {"syntax", entry.syntax ? Json(entry.syntax) : Json()}, {"file", entry.file},
        {"output", entry.output}, {"role", entry.role}, {"match", xml_attribute(start, "match")},
        {"mode", text_or_null(xml_attribute(start, "mode"))}, {"description", description_of(root)},
        {"includes", includes}};
}

}

Json describe_style_sheets(const BundleFiles& bundle)
{
    const auto folder = find_visualization_dir(bundle);
    auto entries = Json::array();
    for (const auto& entry : ENTRYPOINTS)
        entries.push_back(describe(entry, folder));
    return {{"generated_at", utc_now_iso()}, {"bundle_id", from_path(bundle.root().filename())},
        {"bundle_root", from_path(bundle.root())}, {"xsl_dir", from_path(folder)}, {"entrypoints", entries}};
}

std::optional<fs::path> find_style_sheet(const fs::path& artefacts, StyleSheet which)
{
    const auto file = read_json_file(artefacts / VISUALISATION_ENTRYPOINTS);
    const auto folder = present_path(artefacts, to_path(text_at(file.value, "xsl_dir")));
    // The enumeration value is the index into the table, so both must keep the same order.
    const std::string_view id = ENTRYPOINTS[static_cast<size_t>(which)].id;
    for (const auto& entry : list_at(file.value, "entrypoints")) {
        auto name = text_at(entry, "file");
        if (text_at(entry, "id") != id || folder.empty())
            continue;
        // The folder read above is the xsl folder itself: "xsl/cii-xr.xsl" must become
        // "cii-xr.xsl", or "xsl" would stand in the path twice.
        if (name.starts_with(XSL_FOLDER))
            name = name.substr(std::string_view(XSL_FOLDER).size());
        if (auto path = resolve_inside(folder, name); path && is_file(*path))
            return path;
    }
    return std::nullopt;
}

}
