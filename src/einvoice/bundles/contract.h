#pragma once

#include "einvoice/bundles/bundle_files.h"
#include "einvoice/bundles/reference.h"
#include "einvoice/bundles/syntax.h"
#include "foundation/json.h"

#include <filesystem>
#include <initializer_list>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

// The artefacts that the pipeline derives from a bundle must belong to the bundle that is active now.
namespace orvedo::einvoice {

inline constexpr const char* BUNDLE_MANIFEST = "bundle_manifest.json";

// Lists every violation, so that the user sees all of them at once.
struct AutogenContractError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct BundleManifestMeta {
    std::string created_at_utc;
    std::string bundle_id;
    std::string bundle_current_path;
    std::string bundle_resolved_path; // may be empty
};

struct BundleManifest {
    std::filesystem::path path;
    BundleManifestMeta meta;
    Json raw;
};

std::shared_ptr<const BundleManifest> load_bundle_manifest(const std::filesystem::path& path);
// Records which bundle the artefacts come from, with the digests of up to 60 of its files.
Json make_bundle_manifest(const BundleFiles& bundle, const std::filesystem::path& active_folder);

struct OfficialFirstContext {
    std::filesystem::path bundle_root;
    std::string bundle_id;
    std::filesystem::path autogen_dir;
    std::shared_ptr<const BundleManifest> manifest;
};

// Throws AutogenContractError when the bundle has no artefacts yet.
OfficialFirstContext resolve_official_first_context(
    const std::filesystem::path& bundle_root, const std::filesystem::path& autogen_dir);

// Throws AutogenContractError unless the artefacts are there and were made from this bundle as it is now.
void verify_official_first_contract(const OfficialFirstContext& context, size_t anchor_sample = 5);
// The same for the schema tree of CII.
void verify_cii_xsd_tree_contract(const std::filesystem::path& autogen_dir);

// The XRechnung rules for that syntax as Schematron; the one that lies least deep of the best place.
std::optional<std::filesystem::path> find_schematron(const BundleFiles& bundle, Syntax syntax);

}
