/*
 * Converts between UTF-8 and UTF-16 with two calls each way, the first to measure and the second
 * to fill. Lengths are passed along, so no closing null gets into the result, and empty text
 * measures 0 and stays empty.
 */
#include "platform/wide_text.h"

#include <windows.h>

namespace orvedo::platform {

std::wstring to_wide(const std::string& text)
{
    const auto length = static_cast<int>(text.size());
    std::wstring result(
        static_cast<size_t>(MultiByteToWideChar(CP_UTF8, 0, text.data(), length, nullptr, 0)), L'\0');
    MultiByteToWideChar(CP_UTF8, 0, text.data(), length, result.data(), static_cast<int>(result.size()));
    return result;
}

std::string to_utf8(const std::wstring& text)
{
    const auto length = static_cast<int>(text.size());
    const int size = WideCharToMultiByte(CP_UTF8, 0, text.data(), length, nullptr, 0, nullptr, nullptr);
    std::string result(static_cast<size_t>(size), '\0');
    WideCharToMultiByte(CP_UTF8, 0, text.data(), length, result.data(), size, nullptr, nullptr);
    return result;
}

}
