#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "sales/form/form_load.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

constexpr const char* UNKNOWN_TYPE = "application/octet-stream";

constexpr std::pair<const char*, const char*> MIME_TYPES[] = {
    {".pdf", "application/pdf"},
    {".png", "image/png"},
    {".jpg", "image/jpeg"},
    {".jpeg", "image/jpeg"},
    {".csv", "text/csv"},
    {".txt", "text/plain"},
    {".xml", "application/xml"},
    {".zip", "application/zip"},
    {".docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    {".xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    {".ods", "application/vnd.oasis.opendocument.spreadsheet"},
};

std::string guess_mime(const std::string& file_name)
{
    const auto extension = to_lower(from_path(to_path(file_name).extension()));
    const auto known
        = std::ranges::find_if(MIME_TYPES, [&](const auto& type) { return extension == type.first; });
    return known == std::end(MIME_TYPES) ? UNKNOWN_TYPE : known->second;
}

std::string first_trimmed(const Json& item, std::initializer_list<std::string_view> keys)
{
    return trimmed(first_text(item, keys));
}

// Paths may come from another system: both slashes separate.
std::string last_component(const std::string& path)
{
    const auto separator = path.find_last_of("/\\");
    const auto name = path.substr(separator == std::string::npos ? 0 : separator + 1);
    return name.empty() ? path : name;
}

}

Json normalize_attachment_item(const Json& item)
{
    const auto path
        = item.is_string() ? trimmed(as_text(item)) : first_trimmed(item, {"file_path", "path", "rel_path"});
    auto name = first_trimmed(item, {"file_name", "filename"});
    if (name.empty())
        name = last_component(path);
    if (name.empty())
        return {};
    auto mime = first_trimmed(item, {"mime_type", "mime"});
    if (mime.empty())
        mime = guess_mime(name);
    return {{"filename", name}, {"mime", mime}, {"hash", first_trimmed(item, {"sha256", "hash"})},
        {"rel_path", path.empty() ? name : path}};
}

std::string attachment_display_text(const Json& item)
{
    if (item.is_string())
        return as_text(item);
    auto text = first_trimmed(item, {"file_path", "rel_path", "file_name", "filename"});
    const auto description = first_trimmed(item, {"description", "purpose_text"});
    if (!description.empty())
        text = trimmed(text + " (" + description + ")");
    return text.empty() ? item.dump() : text;
}

}
