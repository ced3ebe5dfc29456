/*
 * Records which bundle a set of artefacts was made from and later checks that the two still belong
 * together. make_bundle_manifest builds the JSON with the bundle's name, paths, file counts and
 * digests; once that is saved, resolve_official_first_context loads it into a context, and
 * verify_official_first_contract compares the context with the disk. verify_cii_xsd_tree_contract
 * does a like check on the content of the CII schema tree. Both checks gather findings in a list
 * and throw them together as one AutogenContractError. The Schematron search works on the names in
 * BundleFiles and also serves the manifest.
 */
#include "einvoice/bundles/contract.h"

#include "einvoice/bundles/schema_tree.h"
#include "foundation/files/read_once.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr size_t MOST_ANCHORS = 60;

// Files of these folders decide how an invoice is written and judged.
bool is_preferred(const std::string& name)
{
    // Whole parts of the path are compared, in lower case: Schematron/ubl/a.sch is preferred,
    // docs/xsd-notes.txt is not.
    constexpr std::string_view FOLDERS[]
        = {"xsd", "schematron", "validation", "codelist", "codelists", "code_lists"};
    for (const auto& part : split(to_lower(name), "/"))
        if (std::ranges::find(FOLDERS, part) != std::end(FOLDERS))
            return true;
    return false;
}

Json count_files(const BundleFiles& bundle)
{
    constexpr std::pair<const char*, std::string_view> KINDS[] = {{"xsd", ".xsd"}, {"schematron", ".sch"},
        {"xml", ".xml"}, {"genericode", ".gc"}, {"csv", ".csv"}, {"json", ".json"}};
    Json counts;
    // Kinds without a file are recorded as 0. The ending is tested in lower case, so A.XSD counts
    // as xsd.
    for (const auto& [kind, extension] : KINDS)
        counts[kind] = std::ranges::count_if(
            bundle.names(), [&](const auto& name) { return to_lower(name).ends_with(extension); });
    return counts;
}

Json make_anchors(const BundleFiles& bundle)
{
    auto names = bundle.names();
    // false sorts before true, so preferred files come first and each group is alphabetical
    // regardless of case. The sort must precede the cut to 60, and since the verification starts
    // at the front, it looks at preferred files first.
    std::ranges::sort(
        names, {}, [](const auto& name) { return std::pair(!is_preferred(name), to_lower(name)); });
    names.resize(std::min(names.size(), MOST_ANCHORS));
    auto anchors = Json::array();
    for (const auto& name : names) {
        const auto path = bundle.path(name);
        // An unreadable file fails the whole manifest instead of leaving an anchor without digest.
        const auto digest = sha256_file(path);
        if (!digest)
            throw std::runtime_error("Datei des Bundles nicht lesbar: " + from_path(path));
        // The name is stored with backslashes; check_anchor turns them back before it looks for
        // the file.
        anchors.push_back(
            {{"relpath", replace_all(name, "/", "\\")}, {"size", fs::file_size(path)}, {"sha256", *digest}});
    }
    return anchors;
}

// The bundle's own folder: all above it may have moved, together with the artefacts.
std::string folder_for_compare(const fs::path& path)
{
    auto text = replace_all(from_path(path.lexically_normal()), "\\", "/");
    while (text.size() > 1 && text.ends_with('/'))
        text.pop_back();
    return to_lower(file_name_of(text));
}

void check_anchor(const Json& anchor, const fs::path& bundle, std::vector<std::string>& problems)
{
    const auto name = text_at(anchor, "relpath");
    const auto expected = text_at(anchor, "sha256");
    // An anchor without a name or digest cannot be compared and is passed over.
    if (name.empty() || expected.empty())
        return;
    const auto relative = replace_all(name, "\\", "/");
    const auto find_file = [&] {
        const auto file = resolve_inside(bundle, relative);
        return file && is_file(*file) ? file : std::nullopt;
    };
    static ReadOnce<std::optional<std::string>> digests;
    // digests is static and so shared by all calls, with the file's path as key. The function
    // handed over yields nothing both for a missing and for an unreadable file, which is why the
    // message below asks find_file again.
    const auto actual = digests.get(bundle / to_path(relative), [&] {
        const auto file = find_file();
        return file ? sha256_file(*file) : std::nullopt;
    });
    if (!actual)
        problems.push_back((find_file() ? "SHA256 konnte nicht berechnet werden für "
                                        : "Anchor-Datei fehlt im Bundle (manifest anchor): ")
            + name);
    else if (*actual != to_lower(expected))
        problems.push_back(
            fmt::format("Anchor-SHA256 mismatch (Bundle wurde nach Autogen geändert?).\n  File: {}\n"
                        "  Expected: {}\n  Got:      {}",
                name, expected, *actual));
}

void throw_if_any(const std::string& heading, const std::vector<std::string>& problems)
{
    if (!problems.empty())
        throw AutogenContractError(heading + "\n- " + join(problems, "\n- "));
}

BundleManifest read_bundle_manifest(const fs::path& path)
{
    auto file = read_json_file(path);
    // A missing manifest is a breach of contract, as the bundle has no artefacts to judge; any
    // other failure is passed on as a plain runtime_error with its own text.
    if (file.status == JsonFile::Status::missing)
        throw AutogenContractError("Official-First Contract verletzt: bundle_manifest.json fehlt unter: "
            + from_path(path.parent_path()));
    if (!file.ok())
        throw std::runtime_error(file.error);
    BundleManifest manifest{.path = path,
        .meta = {text_at(file.value, "meta.created_at_utc"), text_at(file.value, "meta.bundle_id"),
            text_at(file.value, "meta.bundle_current_path"),
            text_at(file.value, "meta.bundle_resolved_path")}};
    // Collected first, so that the message names all empty fields at once. bundle_resolved_path is
    // not required here.
    std::vector<std::string> missing;
    for (const char* key : {"created_at_utc", "bundle_id", "bundle_current_path"})
        if (text_at(get(file.value, "meta"), key).empty())
            missing.emplace_back(key);
    if (!missing.empty())
        throw AutogenContractError(fmt::format("bundle_manifest.json ist unvollständig ({} fehlt). Pfad: {}",
            join(missing, ", "), from_path(path)));
    // Moved last, because the fields above are read from file.value.
    manifest.raw = std::move(file.value);
    return manifest;
}

}

std::shared_ptr<const BundleManifest> load_bundle_manifest(const fs::path& path)
{
    static ReadOnce<std::shared_ptr<const BundleManifest>> manifests;
    return manifests.get(
        path, [&] { return std::make_shared<const BundleManifest>(read_bundle_manifest(path)); });
}

Json make_bundle_manifest(const BundleFiles& bundle, const fs::path& active_folder)
{
    // This bundle_id is the folder name of bundle.root(), which the pipeline passes as a canonical
    // path. resolve_official_first_context also takes the canonical name, so the two can be
    // compared; bundle_current_path keeps the active folder as it was given.
    Json manifest = {{"meta",
                         {{"created_at_utc", replace_all(utc_now_iso(), "Z", "+00:00")},
                             {"bundle_id", from_path(bundle.root().filename())},
                             {"bundle_current_path", from_path(active_folder)},
                             {"bundle_resolved_path", from_path(bundle.root())}}},
        {"bundle", {{"file_counts", count_files(bundle)}, {"anchors_sha256", make_anchors(bundle)}}}};
    // A syntax without rules gets no entry; with neither found, the schematron key is absent
    // altogether.
    for (const auto syntax : SYNTAXES)
        if (const auto rules = find_schematron(bundle, syntax))
            manifest["schematron"][to_lower(to_text(syntax))] = from_path(*rules);
    return manifest;
}

OfficialFirstContext resolve_official_first_context(const fs::path& bundle_root, const fs::path& autogen_dir)
{
    return {.bundle_root = bundle_root,
        .bundle_id = from_path(platform::canonical_path(bundle_root).filename()),
        .autogen_dir = autogen_dir,
        .manifest = load_bundle_manifest(autogen_dir / BUNDLE_MANIFEST)};
}

void verify_official_first_contract(const OfficialFirstContext& context, size_t anchor_sample)
{
    std::vector<std::string> problems;
    const auto& meta = context.manifest->meta;
    // Remembered for the anchors below: with the folder gone, each anchor would only add another
    // missing file to the message.
    const bool has_bundle = fs::is_directory(context.bundle_root);
    if (!has_bundle)
        problems.push_back("Aktives Bundle existiert nicht: " + from_path(context.bundle_root));
    if (!fs::is_directory(context.autogen_dir))
        problems.push_back("Aktives Autogen existiert nicht: " + from_path(context.autogen_dir));

    // Both trees must be there, whichever syntaxes the run was configured for.
    std::vector<std::string> missing;
    for (const auto& name :
        {std::string(BUNDLE_MANIFEST), schema_tree_name(Syntax::UBL), schema_tree_name(Syntax::CII)})
        if (!is_file(context.autogen_dir / name))
            missing.push_back(name);
    if (!missing.empty())
        problems.push_back("Autogen-Artefakte fehlen im aktiven Autogen: " + join(missing, ", "));

    // Only folder names are compared, so moving the data folder does not break the match.
    if (folder_for_compare(context.bundle_root) != folder_for_compare(to_path(meta.bundle_current_path)))
        problems.push_back(
            fmt::format("bundle_manifest.meta.bundle_current_path passt nicht zum aktiven Bundle.\n"
                        "  Manifest: {}\n  Actual:   {}",
                meta.bundle_current_path, from_path(context.bundle_root)));
    if (context.bundle_id != meta.bundle_id)
        problems.push_back(fmt::format("Bundle-Version (BundleRef) passt nicht zur Autogen bundle_id.\n"
                                       "  BundleRef.bundle_version: {}\n  Manifest.meta.bundle_id:  {}",
            context.bundle_id, meta.bundle_id));

    const auto& anchors = list_at(context.manifest->raw, "bundle.anchors_sha256");
    const auto bundle = platform::canonical_path(context.bundle_root);
    // Checks a sample from the front, 5 by default; min keeps the index inside a shorter list, and
    // a sample of 0 leaves the digests out.
    for (size_t index = 0; has_bundle && index < std::min(anchors.size(), anchor_sample); ++index)
        check_anchor(anchors[index], bundle, problems);
    throw_if_any("❌ OFFICIAL-FIRST CONTRACT (G0) – FEHLGESCHLAGEN", problems);
}

void verify_cii_xsd_tree_contract(const fs::path& autogen_dir)
{
    const auto path = autogen_dir / schema_tree_name(Syntax::CII);
    if (!is_file(path))
        throw AutogenContractError("CII Contract Self-Check: xsd_tree_CII.json fehlt: " + from_path(path));
    const auto tree = SchemaOrder::load(autogen_dir, Syntax::CII);
    std::vector<std::string> problems;
    if (to_upper(tree->syntax()) != "CII")
        problems.push_back("meta.syntax != CII (got: " + text_or(tree->syntax(), "-") + ")");
    if (tree->total_elements() <= 1)
        problems.push_back(fmt::format("meta.total_elements <= 1 (got: {})", tree->total_elements()));
    if (!tree->root().name.ends_with(":CrossIndustryInvoice"))
        problems.push_back("root is not CrossIndustryInvoice (ref='" + tree->root().name + "')");
    const auto& namespaces = tree->namespaces();
    const auto is_ubl = [](const auto& entry) {
        return entry.second.find("oasis:names:specification:ubl:schema:xsd") != std::string::npos;
    };
    if (std::ranges::any_of(namespaces, is_ubl))
        problems.push_back("namespaces enthalten UBL-Namespace (erwartet reine CII-Namespaces)");
    // Each expected prefix must be there with exactly its URI; further prefixes are accepted
    // unless they belong to UBL.
    for (const auto& [prefix, uri] : cii_namespaces())
        if (const auto known = namespaces.find(prefix); known == namespaces.end() || known->second != uri)
            problems.push_back("namespaces." + prefix + " fehlt oder ist falsch");
    throw_if_any(
        "CII Contract Self-Check fehlgeschlagen (xsd_tree_CII.json).\nDatei: " + from_path(path), problems);
}

std::optional<fs::path> find_schematron(const BundleFiles& bundle, Syntax syntax)
{
    // Three attempts, from strict to loose: the usual place such as
    // schematron/ubl/XRechnung-UBL-validation.sch, at the root or below other folders; then that
    // file name anywhere; last the name in any case.
    const auto file_name = fmt::format("XRechnung-{}-validation.sch", to_text(syntax));
    const auto place = fmt::format("schematron/{}/{}", to_lower(to_text(syntax)), file_name);
    const std::string* best = nullptr;
    for (const auto& name : bundle.names()) {
        // The slash in front keeps a folder such as old-schematron/ubl from matching.
        if (name != place && !name.ends_with("/" + place))
            continue;
        const auto depth = std::ranges::count(name, '/');
        if (!best || depth < std::ranges::count(*best, '/'))
            best = &name;
    }
    if (best)
        return bundle.path(*best);
    if (auto file = bundle.find(file_name))
        return file;
    for (const auto& name : bundle.names())
        if (to_lower(file_name_of(name)) == to_lower(file_name))
            return bundle.path(name);
    return std::nullopt;
}

}
