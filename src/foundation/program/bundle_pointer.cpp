/*
 * Finds the active XRechnung bundle and the files that belong to it. The pointer file in the store
 * is asked first and the registry only when it yields nothing; both answers pass through
 * `find_bundle`, so that a name cannot lead out of the store. The searches for parts, validator
 * and scenarios build on `get_active_bundle_dir_optional` and look at the disk anew each time.
 * `validate_or_clear_active_bundle` repairs the two records before it answers.
 */
#include "foundation/program/bundle_pointer.h"

#include "foundation/files/archive.h"
#include "foundation/log.h"
#include "foundation/matching.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/wildcard.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "platform/registry.h"

#include <algorithm>

namespace orvedo {

namespace {

namespace fs = std::filesystem;

const Logger LOG("bundle_pointer");

// A folder counts as a source of mapping artefacts only when it holds both.
constexpr const char* MAPPING_ARTEFACTS[]
    = {"invoice_mapping_template_xr302.json", "invoice_tree_mapping_xr302.json"};

// The installed bundle of that name. The name comes from a file or the registry and a program of the bundle
// is run later, so that it must be one folder directly in the store.
std::optional<fs::path> find_bundle(const fs::path& store, std::string_view name)
{
    // Counting path elements keeps nested folders out. For the store /d/xr_bundles there are three
    // ("/", "d", "xr_bundles"), so /d/xr_bundles/a with four passes and /d/xr_bundles/a/b with
    // five does not.
    const auto folder = resolve_inside(store, name);
    if (!folder
        || std::distance(folder->begin(), folder->end()) != std::distance(store.begin(), store.end()) + 1)
        return std::nullopt;
    if (folder->filename() == "." || !fs::is_directory(*folder))
        return std::nullopt;
    return folder;
}

std::optional<std::string> read_registry_pointer()
{
    // A value of blanks counts as no value.
    const auto text = platform::registry().read(REGISTRY_ACTIVE_BUNDLE_KEY, REGISTRY_ACTIVE_BUNDLE_VALUE);
    return text && !trimmed(*text).empty() ? std::optional(trimmed(*text)) : std::nullopt;
}

// The value may be a bare name or an absolute path. Of a path, the parent must be the store and
// the last element must again pass `find_bundle`.
std::optional<fs::path> resolve_registry_pointer(const std::string& text)
{
    const auto store = get_xr_bundle_root();
    const auto path = to_path(text);
    if (!platform::is_absolute_path(path))
        return find_bundle(store, text);
    std::error_code error;
    // Compares the folders themselves and not their spelling, so another way of writing the
    // store's path is accepted. An error, such as a parent that does not exist, counts as outside.
    const bool in_store = fs::equivalent(path.parent_path(), store, error) && !error;
    return in_store ? find_bundle(store, from_path(path.filename())) : std::nullopt;
}

// The iterator type decides whether subfolders are searched. An error ends the search without
// throwing: a missing folder gives an empty list, a later failure what was found until then.
template <class Iterator>
std::vector<fs::path> find_matching(const fs::path& folder, std::string_view pattern)
{
    std::vector<fs::path> found;
    std::error_code error;
    for (auto entry = Iterator(folder, error); !error && entry != Iterator(); entry.increment(error))
        if (matches_wildcard(from_path(entry->path().filename()), pattern))
            found.push_back(entry->path());
    // The order in which a directory is read is unspecified; callers that take the first or last
    // entry rely on this sorting.
    std::sort(found.begin(), found.end());
    return found;
}

std::optional<fs::path> first_file(const fs::path& folder, std::string_view pattern)
{
    // A folder can match the pattern too and is passed over.
    for (auto& path : find_matching<fs::directory_iterator>(folder, pattern))
        if (fs::is_regular_file(path))
            return std::move(path);
    return std::nullopt;
}

std::optional<fs::path> first_existing(std::initializer_list<fs::path> files)
{
    for (const auto& file : files)
        if (fs::is_regular_file(file))
            return file;
    return std::nullopt;
}

// Releases name their parts differently, but each name contains its word.
std::vector<fs::path> find_components(const fs::path& bundle, std::string_view word)
{
    auto found = find_matching<fs::directory_iterator>(bundle, "*");
    // Names are put into small letters before the comparison, so the word must be given in small
    // letters. The sorted order survives the erasing.
    std::erase_if(found, [&](const fs::path& path) {
        return to_lower(from_path(path.filename())).find(word) == std::string::npos
            || !fs::is_directory(path);
    });
    return found;
}

// The folder of the newest version: names are compared backwards.
std::optional<fs::path> find_component(std::string_view word)
{
    // The list is sorted upwards, so the last entry wins: of visualization-3.0.1 and
    // visualization-3.0.2 the second is taken.
    const auto bundle = get_active_bundle_dir_optional();
    const auto found = bundle ? find_components(*bundle, word) : std::vector<fs::path>();
    return found.empty() ? std::nullopt : std::optional(found.back());
}

bool is_validator_jar(const fs::path& path)
{
    // The start of the name tells the validator from the libraries that may lie beside it.
    const auto name = to_lower(from_path(path.filename()));
    return name.ends_with(".jar") && (name.starts_with("validationtool") || name.starts_with("validator"))
        && fs::is_regular_file(path);
}

// One that brings its libraries along comes first.
std::optional<fs::path> choose_jar(std::vector<fs::path> jars)
{
    // The first match in the given order wins, so the callers' sorted lists make the choice
    // repeatable. Without a standalone jar the first validator is taken.
    std::erase_if(jars, [](const fs::path& path) { return !is_validator_jar(path); });
    for (const auto& jar : jars)
        if (to_lower(from_path(jar.filename())).find("standalone") != std::string::npos)
            return jar;
    return jars.empty() ? std::nullopt : std::optional(jars.front());
}

std::optional<fs::path> generated_validator()
{
    const auto name = try_get_active_bundle_name();
    // Without an active bundle the path stays empty, which is no directory and so gives nothing.
    auto folder = name ? get_xr_autogen_root(*name) / "validator" : fs::path();
    return fs::is_directory(folder) ? std::optional(std::move(folder)) : std::nullopt;
}

std::optional<fs::path> jar_in_component(const fs::path& bundle)
{
    // The word "validator" also occurs in names of configuration folders, which are skipped here.
    // The jar may lie at any depth below the others.
    for (const auto& folder : find_components(bundle, "validator"))
        if (from_path(folder.filename()).find("validator-configuration") == std::string::npos)
            if (auto jar = choose_jar(find_matching<fs::recursive_directory_iterator>(folder, "*.jar")))
                return jar;
    return std::nullopt;
}

bool holds_mapping_artefacts(const fs::path& folder)
{
    return std::all_of(std::begin(MAPPING_ARTEFACTS), std::end(MAPPING_ARTEFACTS),
        [&](const char* name) { return fs::exists(folder / name); });
}

}

NoActiveBundle::NoActiveBundle()
    : std::runtime_error("Kein aktives Bundle definiert (_current.txt/Registry fehlt oder ungültig).")
{
}

fs::path get_xr_bundle_root()
{
    return get_data_dir() / "xr_bundles";
}

std::optional<std::string> read_current_bundle_id(const fs::path& bundles_root)
{
    const auto name = trimmed(platform::read_file(bundles_root / CURRENT_POINTER_FILENAME).text);
    // A pointer to a bundle that has since been removed is treated like no pointer, which lets the
    // registry be asked.
    return find_bundle(bundles_root, name) ? std::optional(name) : std::nullopt;
}

void write_current_bundle_id(const fs::path& bundles_root, std::string_view bundle_id)
{
    const auto name = trimmed(bundle_id);
    if (name.empty())
        throw std::invalid_argument("bundle_id is empty");
    // Checked before anything is written, so that a refused id leaves the previous pointer as it
    // was.
    if (!find_bundle(bundles_root, name))
        throw std::runtime_error("Bundle not found: " + from_path(bundles_root / to_path(name)));
    platform::write_file_atomic(bundles_root / CURRENT_POINTER_FILENAME, name);
}

std::optional<fs::path> get_active_bundle_dir_optional()
{
    // The name was checked while reading and can be joined to the store directly.
    if (const auto name = read_current_bundle_id(get_xr_bundle_root()))
        return get_xr_bundle_root() / to_path(*name);
    const auto text = read_registry_pointer();
    return text ? resolve_registry_pointer(*text) : std::nullopt;
}

fs::path get_active_bundle_dir()
{
    if (auto folder = get_active_bundle_dir_optional())
        return std::move(*folder);
    throw NoActiveBundle();
}

std::optional<std::string> try_get_active_bundle_name()
{
    // Taken from the folder and not from the pointer file, so that the answer has the same form
    // when it comes from the registry.
    const auto folder = get_active_bundle_dir_optional();
    return folder ? std::optional(from_path(folder->filename())) : std::nullopt;
}

std::string get_current_bundle_id()
{
    return from_path(get_active_bundle_dir().filename());
}

bool sanitize_active_bundle_pointer()
{
    // A registry value that leads nowhere is removed even when the pointer file is fine. A good
    // one is used only when the file names no installed bundle; otherwise nothing changes.
    const auto text = read_registry_pointer();
    if (!text)
        return false;
    const auto folder = resolve_registry_pointer(*text);
    if (!folder) {
        const bool removed
            = platform::registry().remove(REGISTRY_ACTIVE_BUNDLE_KEY, REGISTRY_ACTIVE_BUNDLE_VALUE);
        if (removed)
            LOG.warning("ActiveBundle registry pointer cleared (missing bundle).");
        return removed;
    }
    if (read_current_bundle_id(get_xr_bundle_root()))
        return false;
    const auto name = from_path(folder->filename());
    write_current_bundle_id(get_xr_bundle_root(), name);
    LOG.info("ActiveBundle pointer restored from registry: {}", name);
    return true;
}

std::optional<std::string> validate_or_clear_active_bundle()
{
    // A failed repair is only logged: the lookup afterwards still answers from whichever record is
    // usable.
    try {
        sanitize_active_bundle_pointer();
    } catch (const std::exception& error) {
        LOG.warning("Active bundle pointer not repaired: {}", error.what());
    }
    return try_get_active_bundle_name();
}

bool migrate_current_alias_to_pointer(const fs::path& bundles_root, const fs::path& autogen_root)
{
    constexpr const char* ALIAS = "current";
    bool changed = false;
    try {
        // A real folder of that name may hold the only copy of a bundle and stays.
        if (const auto target = platform::link_target(bundles_root / ALIAS)) {
            // The pointer is written before the link goes. When the link leads to no bundle of
            // this store, writing throws, the link stays and the second folder is not touched.
            write_current_bundle_id(bundles_root, from_path(target->filename()));
            changed = fs::remove(bundles_root / ALIAS);
        }
        const bool is_bundle = fs::is_directory(bundles_root / ALIAS); // with artefacts of its own
        // The status is taken from the link itself, so that a link whose target is gone is found
        // and removed as well.
        if (!autogen_root.empty() && !is_bundle)
            if (fs::exists(fs::symlink_status(autogen_root / ALIAS))) {
                remove_tree(autogen_root / ALIAS); // a junction goes without what it leads to
                changed = true;
            }
    } catch (const std::exception& error) {
        LOG.warning("Alias 'current' nicht übernommen: {}", error.what());
    }
    // Stays true when the link was replaced but a later step failed.
    return changed;
}

std::optional<std::string> derive_bundle_id_from_bundle_dir(const fs::path& bundle_dir)
{
    static const std::regex FORM(
        R"(xrechnung-(\d\.\d\.\d)-bundle-(\d{4}-\d{2}-\d{2}))", std::regex::icase | std::regex::optimize);
    // Only the last folder of the expanded path counts. Each part of the version is a single
    // digit, so a name with 3.0.10 gives nothing.
    const auto name = from_path(expand_path(from_path(bundle_dir)).filename());
    std::smatch parts;
    if (!matches(name, parts, FORM))
        return std::nullopt;
    return parts.str(1) + "_" + parts.str(2);
}

fs::path get_xr_autogen_root(std::string_view bundle_id)
{
    // Without an id this is the common folder of all bundles. Whether the bundle is installed is
    // not checked.
    const auto root = get_data_dir() / "xr_autogen";
    return bundle_id.empty() ? root : root / to_path(bundle_id);
}

fs::path get_active_autogen_dir(Ensure ensure)
{
    return get_xr_autogen_bundle_dir(get_current_bundle_id(), ensure);
}

fs::path get_xr_autogen_bundle_dir(std::string_view bundle_id, Ensure ensure)
{
    auto folder = get_xr_autogen_root(bundle_id);
    // Parent folders are created too; an existing folder is no error, a failure throws.
    if (ensure == Ensure::yes)
        fs::create_directories(folder);
    return folder;
}

std::optional<fs::path> get_xr_visualization_dir()
{
    return find_component("visualization");
}

std::optional<fs::path> get_xr_schematron_dir()
{
    return find_component("schematron");
}

std::optional<fs::path> get_xr_testsuite_dir()
{
    return find_component("testsuite");
}

std::optional<fs::path> get_validator_configuration_dir()
{
    return find_component("validator-configuration");
}

fs::path get_xr_artifacts_dir()
{
    // A configured folder that lacks one of the artefacts is passed over silently and the active
    // bundle is tried. Without an active bundle NoActiveBundle is thrown instead of the message
    // below.
    const auto configured = to_path(platform::environment("XRARTIFACTSDIR"));
    if (!configured.empty() && holds_mapping_artefacts(configured))
        return configured;
    auto bundle = get_active_bundle_dir();
    if (!holds_mapping_artefacts(bundle))
        throw std::runtime_error("XRechnung-Artefakte nicht gefunden. Setzen Sie XRARTIFACTSDIR oder "
                                 "installieren Sie das Bundle.");
    return bundle;
}

std::optional<fs::path> get_kosit_jar_path()
{
    // The places are tried from the most specific to the most general: the configured file, the
    // generated validator, the validator folders of the bundle, then the bundle folder itself.
    const auto configured = to_path(platform::environment("KOSIT_JAR_PATH"));
    if (configured.extension() == ".jar" && fs::is_regular_file(configured))
        return configured;
    // In `bin` a jar with the validator's name is preferred to any other jar; directly in the
    // folder only the named one is accepted.
    if (const auto validator = generated_validator())
        for (const auto& [folder, pattern] : {std::pair(*validator / "bin", "validat*.jar"),
                 std::pair(*validator / "bin", "*.jar"), std::pair(*validator, "validat*.jar")})
            if (auto jar = first_file(folder, pattern))
                return jar;
    const auto bundle = get_active_bundle_dir_optional();
    if (!bundle)
        return std::nullopt;
    if (auto jar = jar_in_component(*bundle))
        return jar;
    return choose_jar(find_matching<fs::directory_iterator>(*bundle, "*.jar"));
}

std::optional<fs::path> get_kosit_scenarios_path()
{
    constexpr const char* NAME = "scenarios.xml";
    const auto configured = to_path(platform::environment("KOSIT_SCENARIOS_PATH"));
    if (configured.filename() == NAME && fs::is_regular_file(configured))
        return configured;
    if (const auto validator = generated_validator()) {
        // The two usual places come before the search through all subfolders, which takes the
        // first match in path order.
        if (auto file = first_existing({*validator / "scenarios" / NAME, *validator / NAME}))
            return file;
        if (const auto found = find_matching<fs::recursive_directory_iterator>(*validator, NAME);
            !found.empty())
            return found.front();
    }
    const auto bundle = get_active_bundle_dir_optional();
    if (!bundle)
        return std::nullopt;
    // Unlike `find_component` this goes upwards through the names and takes the first folder that
    // has the file, so that a folder without it does not end the search.
    for (const auto& folder : find_components(*bundle, "validator-configuration"))
        if (auto file = first_existing({folder / NAME}))
            return file;
    return first_existing({*bundle / NAME, *bundle / "validator" / NAME});
}

KositArtifacts ensure_kosit_artifacts()
{
    // Both are looked up independently, so one may be missing while the other is there.
    return {get_kosit_jar_path(), get_kosit_scenarios_path()};
}

}
