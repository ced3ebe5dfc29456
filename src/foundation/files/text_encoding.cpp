#include "foundation/files/text_encoding.h"

#include "foundation/text.h"

#include <algorithm>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

namespace orvedo {

namespace {

constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";

// The bytes 0x80 to 0x9F, where Windows-1252 differs from Unicode; 0 where it has no character.
constexpr char32_t SPECIAL[] = {0x20AC, 0, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030,
    0x0160, 0x2039, 0x0152, 0, 0x017D, 0, 0, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014, 0x02DC,
    0x2122, 0x0161, 0x203A, 0x0153, 0, 0x017E, 0x0178};
constexpr unsigned char FIRST_SPECIAL = 0x80;
constexpr unsigned char FIRST_LATIN = 0xA0;

std::optional<std::string> from_windows_1252(std::string_view bytes)
{
    std::u32string text;
    text.reserve(bytes.size());
    for (const char letter : bytes) {
        const auto byte = static_cast<unsigned char>(letter);
        const bool special = byte >= FIRST_SPECIAL && byte < FIRST_LATIN;
        text += special ? SPECIAL[byte - FIRST_SPECIAL] : byte;
        if (special && text.back() == 0)
            return std::nullopt;
    }
    return from_code_points(text);
}

std::optional<std::string> from_utf16(std::string_view bytes, bool big_endian)
{
    if (bytes.size() % 2 != 0)
        return std::nullopt;
    std::u16string units;
    units.reserve(bytes.size() / 2);
    for (size_t at = 0; at < bytes.size(); at += 2) {
        const auto high = static_cast<unsigned char>(bytes[big_endian ? at : at + 1]);
        const auto low = static_cast<unsigned char>(bytes[big_endian ? at + 1 : at]);
        units += static_cast<char16_t>(high << 8 | low);
    }
    std::u32string text;
    for (size_t at = 0; at < units.size();) {
        UChar32 letter = 0;
        U16_NEXT(units.data(), at, units.size(), letter);
        if (U_IS_SURROGATE(letter))
            return std::nullopt;
        text += static_cast<char32_t>(letter);
    }
    return from_code_points(text);
}

char to_byte(char32_t letter)
{
    if (letter < FIRST_SPECIAL || (letter >= FIRST_LATIN && letter <= 0xFF))
        return static_cast<char>(letter);
    const auto* special = std::ranges::find(SPECIAL, letter);
    return special == std::end(SPECIAL) ? '?' : static_cast<char>(FIRST_SPECIAL + (special - SPECIAL));
}

}

bool is_utf8(std::string_view bytes)
{
    for (size_t at = 0; at < bytes.size();) {
        UChar32 letter = 0;
        U8_NEXT(bytes.data(), at, bytes.size(), letter);
        if (letter < 0)
            return false;
    }
    return true;
}

std::optional<std::string> decode_text(std::string_view bytes)
{
    constexpr std::string_view LITTLE_ENDIAN_MARK = "\xFF\xFE";
    constexpr std::string_view BIG_ENDIAN_MARK = "\xFE\xFF";
    for (const auto mark : {LITTLE_ENDIAN_MARK, BIG_ENDIAN_MARK})
        if (bytes.starts_with(mark))
            return from_utf16(bytes.substr(mark.size()), mark == BIG_ENDIAN_MARK);
    if (!is_utf8(bytes))
        return from_windows_1252(bytes);
    if (bytes.starts_with(BYTE_ORDER_MARK))
        bytes.remove_prefix(BYTE_ORDER_MARK.size());
    return std::string(bytes);
}

std::string to_windows_1252(std::string_view text)
{
    std::string bytes;
    bytes.reserve(text.size());
    for (const char32_t letter : to_code_points(text))
        bytes += to_byte(letter);
    return bytes;
}

std::string with_byte_order_mark(std::string_view text)
{
    return std::string(BYTE_ORDER_MARK).append(text);
}

}
