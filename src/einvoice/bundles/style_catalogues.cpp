/*
 * Turns the JSON description of the style sheets into catalogues by opening the XSL files that it
 * names. One path walks through the XSL files of the folder and records their declared parameters
 * together with the entry points that use them. The other looks for templates and template calls
 * whose mode names a business term, and takes their match or select expression as the place of
 * that term. Where several places name the same term the first one wins, so the order of the
 * search decides the result. Nothing is cached; each call parses its files anew.
 */
#include "einvoice/bundles/style_catalogues.h"

#include "einvoice/bundles/bundle_files.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <map>
#include <regex>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

fs::path folder_of(const Json& style_sheets)
{
    return to_path(text_at(style_sheets, "xsl_dir"));
}

// "xsl/cii-xr.xsl" lies directly in the folder `xsl`.
fs::path file_of(const Json& style_sheets, const std::string& name)
{
    // The names already begin with the folder, so they are joined to its parent; joined to the
    // folder itself, "xsl/cii-xr.xsl" would end up under "xsl/xsl".
    return folder_of(style_sheets).parent_path() / to_path(name);
}

// Makes a path relative to the invoice element: "/Invoice:Invoice/cbc:ID" and "./cbc:ID" both
// become "cbc:ID". One prefix is removed at most, and a path with none of them is just trimmed.
std::string without_document(std::string path)
{
    path = trimmed(path);
    for (const std::string_view start : {"/Invoice:Invoice/", "/rsm:CrossIndustryInvoice/", "./"})
        if (path.starts_with(start))
            return path.substr(start.size());
    return path;
}

struct Mapping {
    int term;
    std::string path;
    const char* method;
    std::string match; // as the style sheet has it
};

// Templates say more than the places that apply them, and come first.
std::vector<Mapping> mappings_in(const fs::path& file, const std::regex& mode_form)
{
    std::vector<Mapping> mappings;
    // A style sheet that is not there yields no mappings and no error.
    if (!is_file(file))
        return mappings;
    const auto document = parse_official_xml(file);
    const auto* root = xmlDocGetRootElement(document.get());
    constexpr std::tuple<std::string_view, const char*, const char*> KINDS[]
        = {{"template", "match", "template"}, {"apply-templates", "select", "apply"}};
    // Walks the document once for each kind, so templates precede calls wherever they stand in it.
    // Callers keep the first mapping of a term and rely on this.
    for (const auto& [element, attribute, method] : KINDS)
        for (const auto* node = root; node; node = xml_next(node, root)) {
            if (xml_name(node) != element)
                continue;
            const auto mode = xml_attribute(node, "mode");
            const auto match = xml_attribute(node, attribute);
            std::smatch term;
            // mode="BT-1" with match="/rsm:CrossIndustryInvoice/rsm:ExchangedDocument/ram:ID"
            // gives term 1 and the path "rsm:ExchangedDocument/ram:ID", while the full text stays
            // in match. Both patterns in use capture one to four digits, so stoi cannot overflow.
            if (auto path = without_document(match);
                !path.empty() && std::regex_search(mode, term, mode_form))
                mappings.push_back({std::stoi(term[1]), std::move(path), method, match});
        }
    return mappings;
}

// The entry points that use a file, by the file's name in the folder.
std::map<std::string, std::set<std::string>> users_of_files(const Json& style_sheets)
{
    std::map<std::string, std::set<std::string>> users;
    const auto folder = folder_of(style_sheets);
    for (const auto& entry : list_at(style_sheets, "entrypoints")) {
        const auto file = file_of(style_sheets, text_at(entry, "file"));
        const auto add = [&](const fs::path& path) {
            // Normalised and made relative to the folder, so that the keys have the form of the
            // file names that collect_parameters looks up.
            users[path.lexically_normal().lexically_relative(folder).generic_string()].insert(
                text_at(entry, "id"));
        };
        add(file);
        // Includes are resolved against the folder of the including file, and just those listed
        // for the entry point are followed.
        for (const auto& include : list_at(entry, "includes"))
            add(file.parent_path() / to_path(as_text(include)));
    }
    return users;
}

}

Json collect_parameters(const Json& style_sheets)
{
    const auto folder = folder_of(style_sheets);
    const auto users = users_of_files(style_sheets);
    const BundleFiles files(folder);
    auto parameters = Json::array();
    for (const auto& name : files.names()) {
        if (!name.ends_with(".xsl"))
            continue;
        const auto document = parse_official_xml(folder / to_path(name));
        const auto* root = xmlDocGetRootElement(document.get());
        // One set for each file: a name repeated in several templates of a file is recorded once,
        // at its first place, but the same name in two files gives two records.
        std::set<std::string> seen;
        for (const auto* node = root; node; node = xml_next(node, root)) {
            const auto parameter = xml_attribute(node, "name");
            // The insertion stands last so that other named elements, such as templates, do not
            // use up a parameter's name.
            if (xml_name(node) != "param" || parameter.empty() || !seen.insert(parameter).second)
                continue;
            const auto select = xml_attribute(node, "select");
            const auto used_by = users.find(name);
            // The default is the select expression or else the element's text. The location is the
            // name of the parent element, which tells a parameter of the whole style sheet from
            // one of a template.
            parameters.push_back({{"name", parameter}, {"file", name},
                {"default", text_or_null(text_or(select, xml_whole_text(node)))},
                {"select", text_or_null(select)}, {"as", text_or_null(xml_attribute(node, "as"))},
                {"location", xml_name(node->parent)},
                {"applies_to", used_by == users.end() ? Json::array() : Json(used_by->second)},
                {"description", nullptr}});
        }
    }
    return {{"param_count", parameters.size()}, {"params", parameters}};
}

Json collect_term_paths(const Json& style_sheets)
{
    // Unanchored, so a mode that merely contains a term counts: "BT-29-x" is read as term 29.
    static const std::regex NAMES_TERM("BT-([0-9]{1,4})");
    auto catalogue = Json::object();
    for (const auto* syntax : {"UBL", "CII"}) {
        auto files = Json::array();
        // Keyed by number, which puts BT-2 before BT-10; as text it would be the other way round.
        std::map<int, Json> entries;
        for (const auto& entry : list_at(style_sheets, "entrypoints")) {
            const auto file = text_at(entry, "file");
            if (text_at(entry, "syntax") != syntax || text_at(entry, "output") != "canonical")
                continue;
            files.push_back(file);
            // try_emplace leaves an existing term alone, so an earlier entry point takes
            // precedence over later ones.
            for (const auto& mapping : mappings_in(file_of(style_sheets, file), NAMES_TERM))
                entries.try_emplace(mapping.term,
                    Json{{"bt", "BT-" + std::to_string(mapping.term)}, {"xpath", mapping.path},
                        {"method", mapping.method}, {"file", file}, {"match", mapping.match}});
        }
        // A syntax without a canonical entry point is left out of the catalogue altogether.
        if (files.empty())
            continue;
        auto list = Json::array();
        for (auto& [term, entry] : entries)
            list.push_back(std::move(entry));
        catalogue[syntax] = {{"entries", std::move(list)}, {"source_files", std::move(files)}};
    }
    return {{"catalog", catalogue}};
}

Json collect_mappings(const Json& style_sheets, Syntax syntax)
{
    // Anchored, unlike the pattern in collect_term_paths: the mode must be the term and nothing
    // else, so "BT-29-x" is skipped here.
    static const std::regex IS_TERM("^BT-([0-9]{1,4})$");
    const auto* name = syntax == Syntax::UBL ? "xsl/ubl-invoice-xr.xsl" : "xsl/cii-xr.xsl";
    std::map<int, std::string> paths;
    for (const auto& mapping : mappings_in(file_of(style_sheets, name), IS_TERM))
        paths.try_emplace(mapping.term, mapping.path);
    auto result = Json::object();
    for (const auto& [term, path] : paths)
        result["BT-" + std::to_string(term)] = path;
    return result;
}

}
