/*
 * Translates paths to file URIs and back. On the way out, backslashes become slashes and each byte
 * outside the unreserved set is written as a percent sign and two hex digits; on the way in, these
 * are decoded and the slash before a drive letter is dropped.
 */
#include "foundation/file_uri.h"

#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <charconv>
#include <fmt/format.h>

namespace orvedo {

namespace {

constexpr std::string_view FILE_SCHEME = "file://";

bool is_file_uri(std::string_view text)
{
    return to_lower(text.substr(0, FILE_SCHEME.size())) == FILE_SCHEME;
}

std::string percent_decoded(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        unsigned value = 0;
        const auto* digits = text.data() + i + 1;
        // Both digits must exist and be hexadecimal; otherwise, as in "%4x" or a final "%2", the
        // percent sign stays as it is.
        if (text[i] == '%' && i + 2 < text.size()
            && std::from_chars(digits, digits + 2, value, 16).ptr == digits + 2) {
            result += static_cast<char>(value);
            i += 2;
        } else {
            result += text[i];
        }
    }
    return result;
}

}

std::string to_file_uri(const std::filesystem::path& path)
{
    constexpr std::string_view UNRESERVED = "-._~/:";
    auto text = replace_all(from_path(path), "\\", "/");
    if (!text.starts_with('/'))
        text.insert(0, "/");
    std::string uri(FILE_SCHEME);
    for (const char letter : text) {
        const auto byte = static_cast<unsigned char>(letter);
        if ((byte < 0x80 && std::isalnum(byte)) || UNRESERVED.find(letter) != std::string_view::npos)
            uri += letter;
        else
            uri += fmt::format("%{:02X}", byte);
    }
    return uri;
}

std::filesystem::path path_from_file_uri(std::string_view uri)
{
    const auto text = trimmed(uri);
    if (!is_file_uri(text))
        return to_path(text);
    auto path = percent_decoded(std::string_view(text).substr(FILE_SCHEME.size()));
    // "/C:/a" becomes "C:/a"; a path without a drive keeps its leading slash.
    const bool has_drive = path.size() > 2 && path[0] == '/' && path[2] == ':';
    return to_path(has_drive ? path.substr(1) : path);
}

}
