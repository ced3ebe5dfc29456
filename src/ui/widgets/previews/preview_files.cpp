/*
 * Finds the files that a preview of an entity shows. find_preview_files walks the kinds in the
 * caller's order, and look_up puts each file it finds into the pdf, xml or image slot. The first
 * file to reach a slot keeps it, so the order of the kinds is their priority. If no image came up
 * this way, the place where an unregistered scan would lie is tried. find_report likewise goes
 * through the kinds first and then falls back to the path it was given. An exception while looking
 * up one kind is logged and the search goes on with the next.
 */
#include "ui/widgets/previews/preview_files.h"

#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "sales/files/artifact_store.h"

namespace orvedo::ui {

namespace fs = std::filesystem;

namespace {

const Logger LOG("artifact_preview");

// The overload with an error code makes an unreadable or vanished path count as no file instead of
// throwing.
bool is_file(const fs::path& path)
{
    std::error_code ignored;
    return !path.empty() && fs::is_regular_file(path, ignored);
}

// Later files never replace an earlier one; this is what turns the order of the kinds into a
// priority.
void fill(fs::path& slot, const fs::path& path)
{
    if (slot.empty())
        slot = path;
}

void sort_in(PreviewFiles& files, const fs::path& path)
{
    // Lower case lets "Scan.PDF" land in the pdf slot. A file with another ending, such as ".txt",
    // is dropped without a word.
    const std::string ending = to_lower(from_path(path.extension()));
    if (ending == ".pdf")
        fill(files.pdf, path);
    else if (ending == ".xml")
        fill(files.xml, path);
    else if (ending == ".png" || ending == ".jpg" || ending == ".jpeg")
        fill(files.image, path);
}

void look_up(PreviewFiles& files, const std::string& entity_id, const std::string& kind)
{
    if (!sales::get_artifact(entity_id, kind))
        return;
    // A registered file whose path cannot be resolved becomes an empty path, which is_file turns
    // down below.
    const fs::path path = sales::resolve_artifact_path(entity_id, kind).value_or(fs::path());
    if (to_upper(trimmed(kind)) == sales::KIND_INCOMING_IMAGE_RAW) {
        // Set before the file is checked, so that a registered scan without its file can be told
        // from no scan at all. A raw image also goes straight into the image slot, whatever its
        // ending, while other kinds are sorted by ending.
        files.image_expected = true;
        if (is_file(path)) {
            fill(files.image, path);
            LOG.info("FIN_PREVIEW_DIAG image_kind resolved entity_id={} path={}", entity_id, from_path(path));
        } else {
            LOG.info("FIN_PREVIEW_DIAG image_kind unresolved entity_id={} kind={} path={}", entity_id, kind,
                from_path(path));
        }
    } else if (is_file(path)) {
        sort_in(files, path);
    }
}

// A scan that lies in its place without being registered: beside the bound database, else among the files of
// this PC. A checkout has its own.
fs::path unregistered_image(const std::string& entity_id)
{
    const std::string place = sales::artifact_rel_path(entity_id, sales::KIND_INCOMING_IMAGE_RAW, "");
    std::vector<fs::path> roots{sales::active_artifacts_root()};
    if (get_operating_mode() != TEAM_CHECKOUT_MODE)
        roots.push_back(get_data_dir() / "artifacts");
    // The first root that holds the file wins, so the active artifacts root goes before the data
    // folder.
    for (const auto& root : roots)
        if (const auto path = resolve_inside(root, place); path && is_file(*path))
            return *path;
    return {};
}

}

PreviewFiles find_preview_files(const std::string& entity_id, const std::vector<std::string>& kind_priorities)
{
    PreviewFiles files;
    if (trimmed(entity_id).empty() || kind_priorities.empty())
        return files;
    for (const std::string& kind : kind_priorities) {
        try {
            look_up(files, entity_id, kind);
        } catch (const std::exception& error) {
            LOG.warning("ArtifactPreviewPanel load error for {}: {}", kind, error.what());
        }
    }
    if (files.image.empty()) {
        try {
            files.image = unregistered_image(trimmed(entity_id));
            if (!files.image.empty()) {
                // The flag thus also holds for a scan that was found on disk without being
                // registered.
                files.image_expected = true;
                LOG.info("ArtifactPreviewPanel: using fallback image path (entity_id={}, path={})", entity_id,
                    from_path(files.image));
            }
        } catch (const std::exception& error) {
            LOG.warning(
                "ArtifactPreviewPanel load error for {}: {}", sales::KIND_INCOMING_IMAGE_RAW, error.what());
        }
    }
    return files;
}

fs::path find_report(const std::string& report_path, const std::string& entity_id,
    const std::vector<std::string>& report_kinds)
{
    for (const std::string& kind : report_kinds) {
        try {
            const auto path = sales::resolve_artifact_path(trimmed(entity_id), kind);
            if (path && is_file(*path))
                return *path;
        } catch (const std::exception& error) {
            LOG.warning("Report of kind {} not found: {}", kind, error.what());
        }
    }
    const std::string given = trimmed(report_path);
    if (given.empty())
        return {};
    // An absolute path counts only if is_own_path accepts it; a relative one is resolved below the
    // application data and must stay inside.
    if (const auto path = to_path(given); platform::is_absolute_path(path))
        return is_own_path(path) && is_file(path) ? path : fs::path();
    const auto below = resolve_inside(get_appdata_root(), given);
    return below && is_file(*below) ? *below : fs::path();
}

}
