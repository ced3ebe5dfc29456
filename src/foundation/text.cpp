/*
 * Trims, splits, joins and changes the case of UTF-8 text, and converts it to and from code
 * points. Work on single letters decodes the text and encodes it again, whereby broken input
 * becomes the replacement character; changing case goes to ICU. Short cuts on the bytes answer
 * common texts without either, and for valid text they must give the same result as the long way.
 */
#include "foundation/text.h"

#include <algorithm>
#include <optional>
#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

namespace orvedo {

namespace {

constexpr std::string_view REPLACEMENT = "\uFFFD"; // for what is no letter

icu::UnicodeString to_icu(std::string_view text)
{
    return icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size())));
}

std::string from_icu(const icu::UnicodeString& text)
{
    std::string result;
    text.toUTF8String(result);
    return result;
}

bool is_blank(char32_t letter)
{
    // The White_Space property of Unicode leaves out the separators 0x1C to 0x1F, so they are
    // added by hand.
    return u_isUWhiteSpace(static_cast<UChar32>(letter)) || (letter >= 0x1C && letter <= 0x1F);
}

// Lists lower every cell of every row: texts of ASCII, western European letters and common signs need no ICU.
std::optional<std::string> lower_western(std::string_view text)
{
    // Letters are changed in place, since each one handled here has a lower case form of as many
    // bytes. Anything else, a cut-off sequence included, gives nothing and leaves the text to ICU.
    std::string lowered(text);
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        if (byte < 0x80) {
            if (byte >= 'A' && byte <= 'Z')
                lowered[i] = static_cast<char>(byte + 0x20);
            continue;
        }
        const auto next = i + 1 < text.size() ? static_cast<unsigned char>(text[i + 1]) : 0;
        if (byte == 0xC3 && next >= 0x80) { // À to ÿ
            // The small letter lies 0x20 above the capital: Ä is C3 84, ä is C3 A4. The sign ×
            // (0x97) is no letter and ß (0x9F) is already small, so both stay.
            if (next <= 0x9E && next != 0x97)
                lowered[i + 1] = static_cast<char>(next + 0x20);
            ++i;
        } else if (byte == 0xC2 && next >= 0x80 && next != 0xB5) { // signs, but not µ
            ++i;
        } else if (text.substr(i, 3) == "€" || text.substr(i, 3) == "–") {
            i += 2;
        } else {
            return {};
        }
    }
    return lowered;
}

}

std::string trimmed(std::string_view text)
{
    const auto blank = [](char letter) {
        return letter == ' ' || (letter >= '\t' && letter <= '\r') || (letter >= 0x1C && letter <= 0x1F);
    };
    while (!text.empty() && blank(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && blank(text.back()))
        text.remove_suffix(1);
    // White space outside ASCII consists of bytes with the high bit set. With ASCII at both ends
    // none is left to remove, and decoding can be skipped.
    if (text.empty()
        || (static_cast<signed char>(text.front()) > 0 && static_cast<signed char>(text.back()) > 0))
        return std::string(text);

    const auto letters = to_code_points(text);
    size_t begin = 0;
    size_t end = letters.size();
    while (begin < end && is_blank(letters[begin]))
        ++begin;
    while (end > begin && is_blank(letters[end - 1]))
        --end;
    return from_code_points(std::u32string_view(letters).substr(begin, end - begin));
}

std::string collapse_blanks(std::string_view text)
{
    std::u32string result;
    for (const char32_t letter : to_code_points(text)) {
        // Blanks at the start meet an empty result and are dropped; at the end one at most
        // remains, removed after the loop.
        if (!is_blank(letter))
            result += letter;
        else if (!result.empty() && result.back() != U' ')
            result += U' ';
    }
    if (!result.empty() && result.back() == U' ')
        result.pop_back();
    return from_code_points(result);
}

std::string to_lower(std::string_view text)
{
    if (auto lowered = lower_western(text))
        return std::move(*lowered);
    return from_icu(to_icu(text).toLower(icu::Locale::getRoot()));
}

std::string to_upper(std::string_view text)
{
    const auto is_ascii = [](char letter) { return static_cast<signed char>(letter) >= 0; };
    if (std::ranges::all_of(text, is_ascii)) {
        std::string result(text);
        for (char& letter : result)
            if (letter >= 'a' && letter <= 'z')
                letter = static_cast<char>(letter - 0x20);
        return result;
    }
    return from_icu(to_icu(text).toUpper(icu::Locale::getRoot()));
}

std::string fold(std::string_view text)
{
    // `lower_western` keeps ß, but folding makes it "ss". For everything else that it accepts,
    // lowering and folding must agree, or equal texts that take different ways would compare as
    // different.
    if (text.find("ß") == text.npos) {
        if (auto lowered = lower_western(text))
            return std::move(*lowered);
    }
    return from_icu(to_icu(text).foldCase());
}

bool equals_ignoring_case(std::string_view a, std::string_view b)
{
    return fold(a) == fold(b);
}

std::vector<std::string> split(std::string_view text, std::string_view separator)
{
    std::vector<std::string> parts;
    for (;;) {
        // The separator must not be empty, as each round moves on past the match. "a,,b" gives
        // "a", "" and "b"; an empty text gives one empty part.
        const auto end = text.find(separator);
        parts.emplace_back(text.substr(0, end));
        if (end == std::string_view::npos)
            return parts;
        text.remove_prefix(end + separator.size());
    }
}

std::string join(const std::vector<std::string>& parts, std::string_view separator)
{
    std::string result;
    for (const auto& part : parts) {
        // Compares addresses, not contents, so that a later part equal to the first still gets its
        // separator.
        if (&part != &parts.front())
            result += separator;
        result += part;
    }
    return result;
}

std::string text_or(std::string text, std::string_view fallback)
{
    return text.empty() ? std::string(fallback) : std::move(text);
}

std::string replace_all(std::string text, std::string_view from, std::string_view to)
{
    size_t at = text.find(from);
    if (at == std::string::npos)
        return text;
    std::string result;
    size_t begin = 0;
    // Searches only the original text behind the last match, so inserted text is not replaced
    // again: "aaa" with "aa" to "b" gives "ba".
    for (; at != std::string::npos; at = text.find(from, begin)) {
        result.append(text, begin, at - begin).append(to);
        begin = at + from.size();
    }
    return result.append(text, begin);
}

std::u32string to_code_points(std::string_view text)
{
    std::u32string result;
    result.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        UChar32 letter = 0;
        U8_NEXT_OR_FFFD(text.data(), at, text.size(), letter);
        result += static_cast<char32_t>(letter);
    }
    return result;
}

std::string from_code_points(std::u32string_view text)
{
    std::string result;
    result.reserve(text.size());
    for (const char32_t letter : text) {
        char bytes[U8_MAX_LENGTH];
        int length = 0;
        bool is_invalid = false;
        // Surrogates and numbers above 0x10FFFF have no UTF-8 form and set the flag, which must
        // start as false for each letter.
        U8_APPEND(bytes, length, U8_MAX_LENGTH, letter, is_invalid);
        result.append(is_invalid ? REPLACEMENT : std::string_view(bytes, static_cast<size_t>(length)));
    }
    return result;
}

bool is_letter_or_digit(char32_t code_point)
{
    return u_isalnum(static_cast<UChar32>(code_point));
}

std::string first_characters(std::string_view text, size_t count)
{
    // A character takes at least one byte, so this few bytes cannot hold too many characters.
    // "Größe" has 7 bytes but 5 characters.
    if (text.size() <= count)
        return std::string(text);
    return from_code_points(std::u32string_view(to_code_points(text)).substr(0, count));
}

}
