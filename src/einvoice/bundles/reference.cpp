/*
 * Finds the bundle in use, picks out the files that validation needs and reports on their state.
 * find_active_bundle yields a folder, get_bundle_ref turns it into a BundleRef, and
 * check_bundle_sanity takes that and looks into the files. A missing UBL schema makes
 * get_bundle_ref throw, while missing rules or code lists leave their field empty and turn up in
 * the sanity result. The sanity check gathers its findings instead of stopping at the first.
 */
#include "einvoice/bundles/reference.h"

#include "foundation/files/xml.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <fmt/format.h>
#include <map>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("bundle_provider");

constexpr const char* ENTRY_SCHEMA = "UBL-Invoice-2.1.xsd";
constexpr const char* RULES = "XRechnung-UBL-validation.xsl";

// The bundle that the settings name; "current" leaves it to the store's pointer.
std::optional<fs::path> bundle_of_settings()
{
    const auto name = SettingsStore(get_config_path()).get_active_bundle();
    // A name with a separator is refused, so the setting cannot hold a path. A name whose folder
    // is gone is treated like no name, and the caller goes on to the pointer.
    if (name.empty() || name == "current" || name.find_first_of("/\\") != std::string::npos)
        return std::nullopt;
    const auto folder = resolve_inside(get_xr_bundle_root(), name);
    return folder && fs::is_directory(*folder) ? folder : std::nullopt;
}

std::string version_of(const fs::path& bundle)
{
    // The first file that can be read decides, even a blank one, which gives "unknown". The
    // folder's name serves when none can be read.
    for (const char* name : {"VERSION", "version.txt", "bundle_version.txt"})
        if (const auto file = platform::read_file(bundle / name); file.ok())
            return text_or(trimmed(file.text), "unknown");
    return from_path(bundle.filename());
}

// A file in one of the known folders ends the search at once; the first other folder with
// "codelist" in its path is merely remembered in case none turns up. If two known folders exist,
// the order of the names decides.
std::optional<fs::path> find_codelists(const BundleFiles& files)
{
    const std::string* first = nullptr;
    for (const auto& name : files.names()) {
        // For a file at the top, npos + 1 wraps to 0 and leaves an empty folder. The slash kept at
        // the end stops "codes_old/" from passing as "codes/".
        const auto folder = to_lower(name.substr(0, name.rfind('/') + 1));
        for (const char* place : {"codelists/", "code_lists/", "codes/", "validator/codelists/"})
            if (folder.starts_with(place))
                return files.root() / place;
        if (!first && folder.find("codelist") != std::string::npos)
            first = &name;
    }
    return first ? std::optional(files.path(*first).parent_path()) : std::nullopt;
}

// Good for one run, which moves the result out. It refers to the caller's bundle without a copy,
// so the bundle must outlive it.
class SanityCheck {
public:
    SanityCheck(const BundleRef& bundle) : bundle_(bundle)
    {
        result_.bundle_version = bundle.bundle_version;
        result_.bundle_root = bundle.bundle_root;
    }

    SanityCheckResult run()
    {
        check_root();
        // A check that answers false has already noted its error, so the file is not parsed.
        if (check_schema())
            parse("UBL Invoice XSD", bundle_.ubl_invoice_entry_xsd, "element", "xsd_element_count");
        if (check_rules())
            parse("Schematron XSL", *bundle_.schematron_xsl, "template", "schematron_template_count");
        check_codelists();
        return std::move(result_);
    }

private:
    void check_root()
    {
        const auto root = from_path(bundle_.bundle_root);
        if (!fs::exists(bundle_.bundle_root))
            result_.errors.push_back("Bundle root does not exist: " + root);
        else if (!fs::is_directory(bundle_.bundle_root))
            result_.errors.push_back("Bundle root is not a directory: " + root);
        else
            result_.info.push_back("Bundle root exists: " + root);
    }

    bool check_schema()
    {
        const auto& path = bundle_.ubl_invoice_entry_xsd;
        const auto name = from_path(path.filename());
        if (!is_file(path)) {
            result_.errors.push_back("UBL Invoice XSD not found: " + from_path(path));
            return false;
        }
        // A wrong name is an error, yet the answer stays true: the file exists, so its size and
        // syntax are still reported.
        if (name == ENTRY_SCHEMA)
            result_.info.push_back("UBL Invoice XSD found: " + name + " ✅");
        else
            result_.errors.push_back(
                fmt::format("CRITICAL: Wrong entry XSD! Found '{}' but REQUIRED is '{}'. XSD "
                            "validation will fail without proper entry point!",
                    name, ENTRY_SCHEMA));
        result_.details["ubl_entry_xsd_is_fallback"] = name != ENTRY_SCHEMA;
        result_.details["ubl_invoice_xsd_size"] = fs::file_size(path);
        return true;
    }

    bool check_rules()
    {
        const auto& path = bundle_.schematron_xsl;
        if (!path || !is_file(*path)) {
            result_.errors.push_back("Schematron XSL not found: " + (path ? from_path(*path) : "(none)"));
            return false;
        }
        result_.info.push_back("Schematron XSL found: " + from_path(path->filename()));
        result_.details["schematron_xsl_size"] = fs::file_size(*path);
        if (path->extension() != ".xsl")
            result_.warnings.push_back("Schematron file is not .xsl: " + from_path(path->extension()));
        return true;
    }

    // Notes whether the file can be parsed and how many elements of one name it holds, root
    // included. A count of 0 is no error; after an XmlError the detail is missing. Other
    // exceptions pass to the caller.
    void parse(const std::string& what, const fs::path& path, std::string_view element, const char* detail)
    {
        try {
            const auto document = parse_official_xml(path);
            const auto* root = xmlDocGetRootElement(document.get());
            size_t count = 0;
            for (const auto* node = root; node; node = xml_next(node, root))
                count += xml_name(node) == element;
            result_.info.push_back(what + " is parseable");
            result_.details[detail] = count;
        } catch (const XmlError& error) {
            result_.errors.push_back(what + " has syntax errors: " + error.what());
        }
    }

    void check_codelists()
    {
        const auto& folder = bundle_.codelists_dir;
        if (!folder || !fs::is_directory(*folder)) {
            result_.warnings.push_back(
                "Codelists dir not found: " + (folder ? from_path(*folder) : "(none)"));
            return;
        }
        result_.info.push_back("Codelists dir found: " + from_path(*folder));
        std::map<std::string, int> counts;
        // Looks at the folder itself, not below it, and takes extensions as written: ".XML" does
        // not count as ".xml".
        for (const auto& entry : fs::directory_iterator(*folder))
            ++counts[from_path(entry.path().extension())];
        // The index adds an absent extension with 0. Three .gc, one .json and two .txt files give
        // a total of 4.
        const int total = counts[".gc"] + counts[".json"] + counts[".xml"];
        if (total == 0) {
            result_.warnings.push_back("No codelist files found (.gc, .json, .xml)");
            return;
        }
        result_.info.push_back(fmt::format("Found {} codelist files ({} .gc, {} .json, {} .xml)", total,
            counts[".gc"], counts[".json"], counts[".xml"]));
        result_.details["codelist_files_count"] = total;
    }

    const BundleRef& bundle_;
    SanityCheckResult result_;
};

}

fs::path find_active_bundle()
{
    // The first source that yields a folder wins. A wrong OV_XR_BUNDLE throws instead of falling
    // through, so an explicit choice is not silently replaced by another bundle.
    if (const auto named = platform::environment("OV_XR_BUNDLE"); !named.empty()) {
        const auto folder = expand_path(named);
        if (!fs::is_directory(folder))
            throw std::runtime_error("OV_XR_BUNDLE zeigt auf keinen Ordner: " + from_path(folder));
        return folder;
    }
    if (auto folder = bundle_of_settings()) {
        LOG.info("✅ Bundle resolved via Orvedo Context: {}", from_path(*folder));
        return std::move(*folder);
    }
    if (auto folder = get_active_bundle_dir_optional()) {
        LOG.info("✅ Bundle resolved via AppData: {}", from_path(*folder));
        return std::move(*folder);
    }
    throw std::runtime_error(
        "BundleRoot nicht gefunden. Erwartet canonical: "
        "%LOCALAPPDATA%\\Orvedo\\data\\xr_bundles\\_current.txt Tipp: Stellen Sie sicher, dass das "
        "Bundle installiert ist, oder setzen Sie OV_XR_BUNDLE.");
}

BundleRef get_bundle_ref(const fs::path& bundle_root)
{
    // Files are sought below the resolved folder, whose name also gives the id. If the argument is
    // a link, bundle_root keeps the link while bundle_id names its target.
    const BundleFiles files(platform::canonical_path(bundle_root));
    auto schema = files.first_of({"validator/resources/ubl/2.1/xsd/maindoc/UBL-Invoice-2.1.xsd",
        "ubl/2.1/xsd/maindoc/UBL-Invoice-2.1.xsd", "ubl/UBL-Invoice-2.1.xsd",
        "xsd/maindoc/UBL-Invoice-2.1.xsd"});
    // The usual places come first; this search by file name is for bundles laid out otherwise.
    if (!schema)
        schema = files.find(ENTRY_SCHEMA);
    if (!schema)
        throw std::runtime_error(
            fmt::format("{} nicht gefunden unter: {}\nGesucht in: validator/resources/ubl/2.1/"
                        "xsd/maindoc/",
                ENTRY_SCHEMA, from_path(files.root())));
    auto rules = files.first_of({"validator/resources/xrechnung/3.0.2/xsl/XRechnung-UBL-validation.xsl",
        "schematron/ubl/XRechnung-UBL-validation.xsl", "xsl/XRechnung-UBL-validation.xsl"});
    if (!rules)
        rules = files.find(RULES);
    auto version = version_of(files.root());
    // The log reads schema and rules, which the return below moves away, so it must stay ahead of
    // it.
    LOG.info("📦 Bundle Root: {}", from_path(bundle_root));
    LOG.info("   Version: {}", version);
    LOG.info("   UBL XSD: {}", from_path(schema->filename()));
    LOG.info("   Schematron: {}", rules ? from_path(rules->filename()) : "NOT FOUND");
    return {.bundle_root = bundle_root,
        .bundle_id = from_path(files.root().filename()),
        .bundle_version = std::move(version),
        .ubl_invoice_entry_xsd = std::move(*schema),
        .schematron_xsl = std::move(rules),
        .codelists_dir = find_codelists(files)};
}

BundleRef get_bundle_ref()
{
    return get_bundle_ref(find_active_bundle());
}

SanityCheckResult check_bundle_sanity(const BundleRef& bundle)
{
    return SanityCheck(bundle).run();
}

Json SanityCheckResult::to_json() const
{
    return {{"bundle_version", bundle_version}, {"bundle_root", from_path(bundle_root)},
        {"is_valid", is_valid()}, {"errors", errors}, {"warnings", warnings}, {"info", info},
        {"details", details}};
}

}
