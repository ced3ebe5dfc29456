#pragma once

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

// Which installed XRechnung bundle is active, and where its parts lie. The pointer file names it; the
// registry keeps a second record from which a lost pointer is restored.
namespace orvedo {

inline constexpr const char* CURRENT_POINTER_FILENAME = "_current.txt";
inline constexpr const char* REGISTRY_ACTIVE_BUNDLE_KEY = "Software\\Orvedo";
inline constexpr const char* REGISTRY_ACTIVE_BUNDLE_VALUE = "ActiveBundle";

class NoActiveBundle : public std::runtime_error {
public:
    NoActiveBundle();
};

std::filesystem::path get_xr_bundle_root();

// Nothing unless the pointer names an existing folder directly in the store.
std::optional<std::string> read_current_bundle_id(const std::filesystem::path& bundles_root);
// Throws std::invalid_argument for an empty id, std::runtime_error when there is no such bundle.
void write_current_bundle_id(const std::filesystem::path& bundles_root, std::string_view bundle_id);

std::optional<std::filesystem::path> get_active_bundle_dir_optional();
std::filesystem::path get_active_bundle_dir(); // throws NoActiveBundle
std::optional<std::string> try_get_active_bundle_name();
std::string get_current_bundle_id(); // throws NoActiveBundle

// Clears a registry value that leads nowhere and restores a lost pointer; true when something changed.
bool sanitize_active_bundle_pointer();
std::optional<std::string> validate_or_clear_active_bundle();
// Older versions marked the active bundle by a link `current`: turns it into the pointer and removes it. True
// when there was something to do.
bool migrate_current_alias_to_pointer(
    const std::filesystem::path& bundles_root, const std::filesystem::path& autogen_root = {});
// "3.0.2_2025-07-10" for the folder xrechnung-3.0.2-bundle-2025-07-10.
std::optional<std::string> derive_bundle_id_from_bundle_dir(const std::filesystem::path& bundle_dir);

enum class Ensure { no, yes };

// Generated artefacts, one folder per bundle.
std::filesystem::path get_xr_autogen_root(std::string_view bundle_id = {});
std::filesystem::path get_active_autogen_dir(Ensure ensure = Ensure::yes); // throws NoActiveBundle
std::filesystem::path get_xr_autogen_bundle_dir(std::string_view bundle_id, Ensure ensure = Ensure::yes);

std::optional<std::filesystem::path> get_kosit_scenarios_path();

// Called by nothing yet: the program finds the validator by `einvoice/bundles/validator_set.h`.
std::optional<std::filesystem::path> get_xr_visualization_dir();
std::optional<std::filesystem::path> get_xr_schematron_dir();
std::optional<std::filesystem::path> get_xr_testsuite_dir();
std::optional<std::filesystem::path> get_validator_configuration_dir();
// The folder with the mapping artefacts; throws when there is none.
std::filesystem::path get_xr_artifacts_dir();
std::optional<std::filesystem::path> get_kosit_jar_path();
struct KositArtifacts {
    std::optional<std::filesystem::path> jar;
    std::optional<std::filesystem::path> scenarios;
};
KositArtifacts ensure_kosit_artifacts();

}
