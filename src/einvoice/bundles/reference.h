#pragma once

#include "einvoice/bundles/bundle_files.h"
#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::einvoice {

// A bundle and what is needed of it to write and check invoices.
struct BundleRef {
    std::filesystem::path bundle_root;
    std::string bundle_id; // the folder's name
    std::string bundle_version; // for people; the id unless the bundle says otherwise
    std::filesystem::path ubl_invoice_entry_xsd;
    std::optional<std::filesystem::path> schematron_xsl; // XRechnung rules for UBL
    std::optional<std::filesystem::path> codelists_dir;
};

// The folder of the active bundle: the environment variable OV_XR_BUNDLE, the settings, the store's pointer.
// Throws std::runtime_error with the German message when there is none.
std::filesystem::path find_active_bundle();

// Throws std::runtime_error when the schema of the invoice is missing.
BundleRef get_bundle_ref(const std::filesystem::path& bundle_root);

// Called by nothing yet: the program names the bundle.
BundleRef get_bundle_ref();

struct SanityCheckResult {
    std::string bundle_version;
    std::filesystem::path bundle_root;
    std::vector<std::string> errors;
    std::vector<std::string> warnings;
    std::vector<std::string> info;
    Json details = Json::object();

    bool is_valid() const { return errors.empty(); }
    Json to_json() const;
};

// Whether the files of the bundle are there and can be read. Never throws.
SanityCheckResult check_bundle_sanity(const BundleRef& bundle);

}
