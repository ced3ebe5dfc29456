/*
 * Brings UTF-8 text into forms that can be compared or checked, and tests IBANs and Leitweg ids.
 * Pure ASCII leaves early where nothing more can change; other text is taken apart into code
 * points and, for accents, put through ICU's normal forms. The id tests expect compact text: they
 * look at the form first, then at the check digits, whose arithmetic counts on the form having let
 * only digits and capitals through.
 */
#include "foundation/letters.h"

#include "foundation/matching.h"
#include "foundation/text.h"

#include <algorithm>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <utility>

namespace orvedo {

namespace {

bool is_upper(char letter)
{
    return letter >= 'A' && letter <= 'Z';
}

// ISO 7064: digits and capitals as one number, the check digits at its end.
bool have_right_check_digits(std::string_view letters)
{
    // A capital counts as two digits, A as 10 up to Z as 35, hence the factor 100. Taking the rest
    // at each step keeps the number small however long the text is: "202704" goes 2, 20, 8, 87,
    // 94, 71 and is refused.
    int rest = 0;
    for (const char letter : letters)
        rest = is_digit(letter) ? (rest * 10 + letter - '0') % 97 : (rest * 100 + letter - 'A' + 10) % 97;
    return rest == 1;
}

bool is_ascii(std::string_view text)
{
    // Bytes from 0x80 on are negative as signed char; plain char has no sign on some platforms.
    return std::ranges::all_of(text, [](char byte) { return static_cast<signed char>(byte) >= 0; });
}

bool is_accent(char32_t letter)
{
    return letter >= 0x300 && letter <= 0x36F;
}

// They part and join what stands before them, in Persian words as in emoji.
bool is_joiner(char32_t letter)
{
    constexpr std::u32string_view JOINERS = U"\u200C\u200D\uFE0F";
    return JOINERS.find(letter) != JOINERS.npos;
}

bool is_hidden(char32_t letter)
{
    const auto point = static_cast<UChar32>(letter);
    // U+FFFE is a noncharacter but not an ignorable one, so both tests are needed.
    return U_IS_UNICODE_NONCHAR(point) || u_hasBinaryProperty(point, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

}

std::string write_out_umlauts(std::string text)
{
    for (const auto& [umlaut, letters] : {std::pair("ä", "ae"), {"ö", "oe"}, {"ü", "ue"}, {"ß", "ss"}})
        text = replace_all(std::move(text), umlaut, letters);
    return text;
}

std::string in_plain_letters(std::string text)
{
    // Must come before the accents are dropped, or "ä" would end as "a" instead of "ae".
    text = write_out_umlauts(std::move(text));
    if (is_ascii(text))
        return text;
    // Unicode does not decompose these into letter and accent, so the steps below would leave them
    // as they are.
    for (const auto& [letter, plain] :
        {std::pair("æ", "ae"), {"œ", "oe"}, {"ø", "o"}, {"ł", "l"}, {"đ", "d"}, {"ı", "i"}})
        text = replace_all(std::move(text), letter, plain);
    UErrorCode error = U_ZERO_ERROR;
    const auto* form = icu::Normalizer2::getNFDInstance(error);
    if (U_FAILURE(error))
        return text;
    std::string apart; // each accent behind its letter
    form->normalize(icu::UnicodeString::fromUTF8(text), error).toUTF8String(apart);
    auto letters = to_code_points(apart);
    std::erase_if(letters, is_accent);
    return from_code_points(letters);
}

std::string letters_and_digits(std::string_view text)
{
    auto kept = write_out_umlauts(to_lower(text));
    // Bytes beyond ASCII stay for now, so that no character is cut apart. Signs among them, such
    // as "€", go below as whole code points.
    std::erase_if(kept, [](char byte) { return !is_word_byte(byte); });
    if (is_ascii(kept))
        return kept;
    auto letters = to_code_points(kept);
    std::erase_if(letters, [](char32_t letter) { return !is_letter_or_digit(letter); });
    return from_code_points(letters);
}

std::string without_hidden_signs(std::string_view text)
{
    if (is_ascii(text))
        return std::string(text);
    constexpr char32_t BEYOND_EUROPE = 0x600;
    std::u32string letters;
    // A joiner stays only if the last letter kept is U+0600 or higher; behind a Latin letter or at
    // the start it goes.
    for (const char32_t letter : to_code_points(text))
        if (!is_hidden(letter) || (is_joiner(letter) && !letters.empty() && letters.back() >= BEYOND_EUROPE))
            letters += letter;
    const auto kept = from_code_points(letters);
    UErrorCode error = U_ZERO_ERROR;
    const auto* composer = icu::Normalizer2::getNFCInstance(error);
    if (U_FAILURE(error))
        return kept;
    std::string result;
    // Composing comes last: a hidden sign between a letter and its accent would keep the two
    // apart.
    composer->normalize(icu::UnicodeString::fromUTF8(kept), error).toUTF8String(result);
    return result;
}

std::string compact(std::string_view text)
{
    return to_upper(replace_all(collapse_blanks(without_hidden_signs(text)), " ", ""));
}

bool looks_like_iban(std::string_view text)
{
    // The length is tested first, so the four fixed places exist when they are read.
    return text.size() >= 15 && text.size() <= 34 && is_upper(text[0]) && is_upper(text[1])
        && is_digit(text[2]) && is_digit(text[3])
        && std::ranges::all_of(text, [](char letter) { return is_upper(letter) || is_digit(letter); });
}

bool is_iban(std::string_view text)
{
    // The first four characters are counted last: "DE89..." is reckoned as "...DE89".
    return looks_like_iban(text)
        && have_right_check_digits(std::string(text.substr(4)).append(text.substr(0, 4)));
}

bool looks_like_leitweg_id(const std::string& text)
{
    static const std::regex FORM("[0-9]{2,12}(-[A-Z0-9]{1,30})?-[0-9]{2}");
    return matches(text, FORM);
}

bool is_checked_leitweg_id(const std::string& text)
{
    return looks_like_leitweg_id(text) && have_right_check_digits(replace_all(text, "-", ""));
}

}
