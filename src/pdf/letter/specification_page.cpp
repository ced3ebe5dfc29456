/*
 * Finds, shares and inlines the specification picture of a document. All three steps start from
 * the path that kept_path cuts out of the document, and both sharing and inlining go through
 * find_specification. A missing or unreadable picture leads to a warning or to nothing, so the
 * letter can go on without it.
 */
#include "pdf/letter/specification_page.h"

#include "foundation/files/file_copy.h"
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

// From that folder on: those before it are of the workstation where the document was written.
std::string kept_path(const Json& document)
{
    const auto path = replace_all(trimmed_at(document, "excel_spec.path"), "\\", "/");
    // Backslashes are already slashes here, so "D:\data\doc_assets\list.png" yields
    // "doc_assets/list.png". The search runs from the end, in case a folder further up has the
    // same name.
    const auto start = path.rfind(std::string(FOLDER) + "/");
    return !flag_at(document, "excel_spec.has_spec") || start == path.npos ? "" : path.substr(start);
}

}

std::filesystem::path specification_folder()
{
    return (get_active_context().read_only ? get_data_dir() : get_asset_roots().front()) / FOLDER;
}

std::filesystem::path find_specification(const Json& document)
{
    const auto path = kept_path(document);
    if (path.empty())
        return {};
    // The order of the roots decides when several hold the same path: the first file found wins.
    for (const auto& root : get_asset_roots())
        if (auto file = resolve_inside(root, path); file && is_file(*file))
            return *file;
    return {};
}

void share_specification(const Json& document)
{
    const auto file = find_specification(document);
    if (file.empty())
        return;
    // The kept path begins with "doc_assets" itself, so it is resolved from the parent; from the
    // folder the name would stand twice.
    const auto target = resolve_inside(specification_folder().parent_path(), kept_path(document));
    try {
        // A file already at the target is left as it is, which also covers a picture that was
        // found right there.
        if (target && !is_file(*target))
            copy_file_atomic(file, *target);
    } catch (const std::exception& error) { // the document counts more
        LOG.warning("Das Bild der Spezifikation bleibt auf diesem PC: {}", error.what());
    }
}

Json specification_page(const Json& document)
{
    const auto path = find_specification(document);
    if (path.empty()) {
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
