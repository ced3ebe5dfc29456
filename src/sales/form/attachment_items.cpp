/*
 * Brings attachment entries, which are either bare paths or records with varying keys, into one
 * record of filename, mime, hash and rel_path. The list of a form's files and the reminder for a
 * copy both rest on that record, so an entry that yields no name is missing from them. The display
 * text reads the entry as it stands instead.
 */
#include "foundation/files/mime.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "sales/form/form_load.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

std::string first_trimmed(const Json& item, std::initializer_list<std::string_view> keys)
{
    return trimmed(first_text(item, keys));
}

// Paths may come from another system: both slashes separate.
std::string last_component(const std::string& path)
{
    const auto separator = path.find_last_of("/\\");
    const auto name = path.substr(separator == std::string::npos ? 0 : separator + 1);
    // A path that ends in a slash, such as "docs/", has nothing behind it and stays whole; the
    // name is empty only when the path is.
    return name.empty() ? path : name;
}

}

Json normalize_attachment_item(const Json& item)
{
    const auto path = item.is_string() ? trimmed(as_text(item))
                                       : first_trimmed(item, {"file_path", "path", "rel_path", "uri"});
    auto name = first_trimmed(item, {"file_name", "filename"});
    if (name.empty())
        name = last_component(path);
    // Null marks an entry with neither name nor path. Callers test is_null() before they read a
    // member.
    if (name.empty())
        return {};
    auto mime = first_trimmed(item, {"mime_type", "mime"});
    if (mime.empty())
        mime = text_or(std::string(mime_type(name)), "application/octet-stream");
    Json result = {{"filename", name}, {"mime", mime}, {"hash", first_trimmed(item, {"sha256", "hash"})},
        {"rel_path", path.empty() ? name : path}};
    copy_einvoice_members(result, item);
    return result;
}

void copy_einvoice_members(Json& target, const Json& attachment)
{
    for (const auto* key : {"description", "uri", EMBED_IN_XML})
        if (!is_empty(get(attachment, key)))
            target[key] = Json(get(attachment, key));
}

bool is_web_address(const Json& attachment)
{
    return text_at(attachment, "uri").find("://") != std::string::npos; // older records have paths there
}

std::vector<std::string> attached_files(const EditorForm& form)
{
    std::vector<std::string> names;
    for (const auto& entry : form.attachments_list)
        if (const auto item = normalize_attachment_item(entry); !item.is_null())
            names.push_back(text_at(item, "filename"));
    if (form.has_excel_spec)
        names.push_back(last_component(form.excel_spec_path));
    return names;
}

// Loads the copy into a form first and lists the files of that. The text begins with a full stop
// because it continues a sentence; without files it is empty and adds nothing.
std::string reminder_of_files(const Json& copy)
{
    const auto names = attached_files(load_form(copy).form);
    return names.empty() ? std::string()
                         : fmt::format(". Angehängt wie in der Vorlage: {}", join(names, ", "));
}

std::string attachment_display_text(const Json& item)
{
    if (item.is_string())
        return as_text(item);
    auto text = first_trimmed(item, {"file_path", "rel_path", "file_name", "filename", "uri"});
    const auto description = first_trimmed(item, {"description", "purpose_text"});
    // The trim matters when only a description is there: " (Plan)" becomes "(Plan)".
    if (!description.empty())
        text = trimmed(text + " (" + description + ")");
    return text.empty() ? item.dump() : text;
}

}
