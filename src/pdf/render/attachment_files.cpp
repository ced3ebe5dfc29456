/*
 * Lists the files attached to a document as pairs of path and name. attachment_files accepts
 * several shapes of "items" and leaves each path to resolve, which tries the known places in
 * order.
 */
#include "pdf/render/attachment_files.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "sales/form/form_load.h"

namespace orvedo::pdf {

namespace {

std::filesystem::path resolve(const std::string& text, const std::string& default_dir)
{
    const auto path = to_path(text);
    std::error_code error;
    // An empty text, an absolute path or one that exists from the working directory is taken as it
    // stands. The error code keeps exists from throwing; a failed check counts as not found.
    if (text.empty() || platform::is_absolute_path(path) || std::filesystem::exists(path, error))
        return path;
    // Files that the program keeps itself lie beside the database, which has another path on each computer.
    if (auto kept = resolve_inside(get_document_attachments_root(), text); kept && exists(*kept, error))
        return *kept;
    if (auto other = find_checkout_file("document_attachments", text))
        return *other;
    // Nothing was found, so this path may name no file; the caller has to check.
    return default_dir.empty() ? path : to_path(default_dir) / path;
}

}

std::string attachment_mode(const Json& attachments)
{
    return to_upper(text_at(attachments, "mode"));
}

std::vector<AttachmentFile> attachment_files(const Json& attachments)
{
    const auto& items = get(attachments, "items");
    const auto default_dir = trimmed_at(attachments, "default_dir");
    std::vector<AttachmentFile> files;
    // A single object counts as a list of one, and anything else that is no array as an empty
    // list.
    for (const auto& item : items.is_array() ? items
            : items.is_object()              ? Json::array({items})
                                             : Json::array()) {
        if (sales::is_web_address(item))
            continue;
        const auto path = item.is_string()
            ? as_text(item)
            : first_text(item, {"rel_path", "file_path", "path", "filename", "file_name"});
        files.push_back({resolve(trimmed(path), default_dir),
            trimmed(first_text(item, {"display_name", "filename", "file_name"}))});
    }
    return files;
}

}
