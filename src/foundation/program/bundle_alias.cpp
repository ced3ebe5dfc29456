/*
 * Makes an existing bundle active by writing the pointer file and only then removes `current`, so
 * that a failed write leaves the old folder in place.
 */
#include "foundation/program/bundle_alias.h"

#include "foundation/files/archive.h"
#include "foundation/log.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

namespace orvedo {

namespace {

const Logger LOG("bundle_alias");

constexpr const char* ALIAS = "current";

}

bool set_dir_alias_current(const std::filesystem::path& bundles_root, std::string_view bundle_id)
{
    const auto folder = bundles_root / to_path(trimmed(bundle_id));
    std::error_code error;
    // The name `current` is refused because that folder is removed below. An empty id passes here,
    // but `write_current_bundle_id` throws on it.
    if (!std::filesystem::is_directory(folder, error) || equals_ignoring_case(trimmed(bundle_id), ALIAS)) {
        LOG.error("Quell-Verzeichnis existiert nicht: {}", from_path(folder));
        return false;
    }
    try {
        write_current_bundle_id(bundles_root, bundle_id);
        LOG.info("_current.txt gesetzt: {}", bundle_id);
    } catch (const std::exception& failure) {
        LOG.error("_current.txt schreiben fehlgeschlagen: {}", failure.what());
        return false;
    }
    try {
        remove_tree(bundles_root / ALIAS);
    } catch (const std::exception& failure) {
        // The pointer is already written, so a failed removal does not change the answer.
        LOG.warning("Entfernen des alten current-Verzeichnisses fehlgeschlagen: {}", failure.what());
    }
    return true;
}

}
