/*
 * Gives text taken from a PDF its usual characters: special hyphens become "-", unusual line
 * breaks become newlines, and control or hidden signs go.
 */
#include "pdf/render/copied_text.h"

#include "foundation/letters.h"
#include "foundation/text.h"

#include <unicode/uchar.h>

namespace orvedo::pdf {

namespace {

char32_t usual(char32_t letter)
{
    constexpr std::u32string_view HYPHENS = U"\u2010\u2011";
    // WeasyPrint fails at the last one.
    constexpr std::u32string_view LINE_BREAKS = U"\x0B\x0C\x85\u2028\u2029";
    return HYPHENS.find(letter) != HYPHENS.npos        ? U'-'
        : LINE_BREAKS.find(letter) != LINE_BREAKS.npos ? U'\n'
                                                       : letter;
}

bool is_control(char32_t letter)
{
    return u_charType(static_cast<UChar32>(letter)) == U_CONTROL_CHAR && letter != U'\n' && letter != U'\t'
        && letter != U'\r';
}

}

std::string as_copied(const std::string& text)
{
    std::u32string letters;
    // Replacing comes before the check: a vertical tab is a control character itself, and would
    // vanish instead of becoming a newline if it were tested first.
    for (const char32_t letter : to_code_points(text))
        if (const auto kept = usual(letter); !is_control(kept))
            letters += kept;
    return without_hidden_signs(from_code_points(letters));
}

}
