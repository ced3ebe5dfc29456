/*
 * Compares two texts word by word, after words_of has brought both into one spelling; each word of
 * the text with fewer words needs a partner in the other.
 */
#include "parties/likeness.h"

#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>
#include <vector>

namespace orvedo::parties {

namespace {

std::vector<std::string> words_of(const std::string& text)
{
    auto letters = write_out_umlauts(to_lower(text));
    std::ranges::replace_if(
        letters, [](char byte) { return !is_word_byte(byte); }, ' ');
    std::vector<std::string> words;
    for (const auto& word : split(replace_all(letters, "strasse", "str"), " "))
        if (!word.empty())
            words.push_back(word);
    return words;
}

// One letter of a long word may be wrong, missing or too many. Numbers are never alike.
bool is_same_word(std::string_view a, std::string_view b)
{
    constexpr size_t LONG = 4;
    if (a.size() > b.size())
        std::swap(a, b);
    if (a == b)
        return true;
    // Behind the first difference the rest of the longer word must end the shorter: "meier" and
    // "maier" part after "m", and "ier" fits. Equal words have to be gone by now, or substr would
    // start past the end.
    const auto same = size_t(std::ranges::mismatch(a, b).in1 - a.begin());
    return a.size() >= LONG && b.size() <= a.size() + 1 && a.ends_with(b.substr(same + 1))
        && std::ranges::none_of(b, is_digit) && std::ranges::none_of(a, is_digit);
}

}

bool are_alike(const std::string& a, const std::string& b)
{
    auto fewer = words_of(a);
    auto more = words_of(b);
    if (fewer.size() > more.size())
        std::swap(fewer, more);
    // Joined words are compared first, so that "Haupt Str. 5" equals "Hauptstr. 5".
    return join(fewer, "") == join(more, "") || std::ranges::all_of(fewer, [&](const auto& word) {
        return std::ranges::any_of(more, [&](const auto& other) { return is_same_word(word, other); });
    });
}

}
