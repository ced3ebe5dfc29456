#include "foundation/letters.h"

#include "foundation/text.h"

#include <algorithm>
#include <utility>

namespace orvedo {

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

}
