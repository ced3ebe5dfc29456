#include "foundation/letters.h"

#include "foundation/matching.h"
#include "foundation/text.h"

#include <algorithm>
#include <utility>

namespace orvedo {

namespace {

bool is_upper(char letter)
{
    return letter >= 'A' && letter <= 'Z';
}

}

std::string write_out_umlauts(std::string text)
{
    for (const auto& [umlaut, letters] : {std::pair("ä", "ae"), {"ö", "oe"}, {"ü", "ue"}, {"ß", "ss"}})
        text = replace_all(std::move(text), umlaut, letters);
    return text;
}

std::string letters_and_digits(std::string_view text)
{
    auto kept = write_out_umlauts(to_lower(text));
    std::erase_if(kept, [](char byte) { return !is_word_byte(byte); });
    if (std::ranges::none_of(kept, [](char byte) { return static_cast<signed char>(byte) < 0; }))
        return kept;
    auto letters = to_code_points(kept);
    std::erase_if(letters, [](char32_t letter) { return !is_letter_or_digit(letter); });
    return from_code_points(letters);
}

std::string compact(std::string_view text)
{
    return to_upper(replace_all(collapse_blanks(text), " ", ""));
}

bool looks_like_iban(std::string_view text)
{
    return text.size() >= 15 && text.size() <= 34 && is_upper(text[0]) && is_upper(text[1])
        && is_digit(text[2]) && is_digit(text[3])
        && std::ranges::all_of(text, [](char letter) { return is_upper(letter) || is_digit(letter); });
}

bool is_iban(std::string_view text)
{
    if (!looks_like_iban(text))
        return false;
    int rest = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const char letter = text[(i + 4) % text.size()];
        rest = is_digit(letter) ? (rest * 10 + letter - '0') % 97 : (rest * 100 + letter - 'A' + 10) % 97;
    }
    return rest == 1;
}

bool looks_like_leitweg_id(const std::string& text)
{
    static const std::regex FORM("[0-9]{2,12}(-[A-Z0-9]{1,30})?-[0-9]{2}");
    return matches(text, FORM);
}

}
