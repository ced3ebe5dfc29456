#include "foundation/files/mime.h"

#include "foundation/text.h"

#include <utility>

namespace orvedo {

namespace {

constexpr std::pair<std::string_view, std::string_view> TYPES[] = {
    {"pdf", "application/pdf"},
    {"xml", "application/xml"},
    {"png", "image/png"},
    {"jpg", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"gif", "image/gif"},
    {"svg", "image/svg+xml"},
    {"tif", "image/tiff"},
    {"tiff", "image/tiff"},
    {"bmp", "image/bmp"},
    {"webp", "image/webp"},
    {"txt", "text/plain"},
    {"csv", "text/csv"},
    {"html", "text/html"},
    {"json", "application/json"},
    {"zip", "application/zip"},
    {"doc", "application/msword"},
    {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    {"odt", "application/vnd.oasis.opendocument.text"},
    {"xls", "application/vnd.ms-excel"},
    {"xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    {"ods", "application/vnd.oasis.opendocument.spreadsheet"},
    {"eml", "message/rfc822"},
};

}

std::string_view mime_type(std::string_view file_name)
{
    const auto point = file_name.rfind('.');
    if (point == std::string_view::npos)
        return {};
    const auto extension = to_lower(file_name.substr(point + 1));
    for (const auto& [known, type] : TYPES)
        if (known == extension)
            return type;
    return {};
}

}
