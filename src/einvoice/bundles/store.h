#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orvedo::einvoice {

struct BundleInfo {
    std::string name; // the folder's name, which is the bundle's id
    std::filesystem::path path;
    bool is_active = false;
    bool is_valid = false; // its manifest can be read
    std::string error_msg;
    Json manifest;
};

// The messages are short and technical; windows show them below a German sentence.
struct BundleResult {
    bool success = false;
    std::string message;
    std::string details;
    std::string bundle_id; // of the installed bundle
    bool needs_pipeline = false; // the active bundle was replaced: its artefacts are those of the old copy
};

// The official XRechnung bundles that the user has installed, one folder each. No operation throws.
class BundleService {
public:
    BundleService();

    // Newer versions first.
    std::vector<BundleInfo> get_installed_bundles() const;

    // Unpacks the release ZIP and the ZIPs in it beside the store's bundles and then takes the place of an
    // older copy: whatever fails, the installed bundles stay as they were.
    BundleResult install_bundle(const std::filesystem::path& zip_path) const;
    BundleResult activate_bundle(std::string_view name) const;
    // Compares the files with the manifest's digests.
    BundleResult verify_bundle(std::string_view name) const;
    BundleResult rename_bundle(std::string_view old_name, std::string_view new_name) const;
    BundleResult delete_bundle(std::string_view name) const;
    BundleResult repair_store() const;

    const std::filesystem::path& bundles_root() const { return bundles_root_; }

private:
    std::optional<std::string> active() const;

    std::filesystem::path bundles_root_;
};

}
