/*
 * Finds the picture that a document names as its specification and turns it into a title and an
 * inlined image. specification_page relies on find_specification, which keeps the stored path from
 * "doc_assets" on and tries it below each asset root in turn.
 */
#include "pdf/letter/specification.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/binding_context.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/file.h"

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_renderer");

constexpr const char* FOLDER = "doc_assets";

}

std::filesystem::path specification_folder()
{
    // The first asset root is used unless the context is read-only; the list of roots must not be
    // empty then.
    return (get_active_context().read_only ? get_data_dir() : get_asset_roots().front()) / FOLDER;
}

std::filesystem::path find_specification(const Json& document)
{
    const auto path = replace_all(trimmed_at(document, "excel_spec.path"), "\\", "/");
    // The last occurrence counts: "D:\data\doc_assets\a\list.png" is looked for as
    // "doc_assets/a/list.png". A path without that folder finds nothing.
    const auto start = path.rfind(std::string(FOLDER) + "/");
    if (!flag_at(document, "excel_spec.has_spec") || start == path.npos)
        return {};
    // The folders before it are those of the workstation where the document was written.
    for (const auto& root : get_asset_roots())
        if (auto file = resolve_inside(root, path.substr(start)); file && is_file(*file))
            return *file;
    return {};
}

Json specification_page(const Json& document)
{
    const auto path = find_specification(document);
    if (path.empty()) {
        // Only a document that claims a specification is worth a warning; for others an empty path
        // is normal.
        if (flag_at(document, "excel_spec.has_spec"))
            LOG.warning("Das Bild der Spezifikation fehlt: {}", text_at(document, "excel_spec.path"));
        return nullptr;
    }
    const auto content = platform::read_file(path);
    if (!content.ok()) {
        LOG.warning("Das Bild der Spezifikation ist nicht lesbar: {}", content.error);
        return nullptr;
    }
    return {{"title", from_path(path.stem())}, {"image", "data:image/png;base64," + to_base64(content.text)}};
}

}
