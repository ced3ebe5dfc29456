/*
 * Keeps the input of std::regex short, so that its recursion stays bounded. Whole matches refuse a
 * text that is too long, while searches look only at its beginning.
 */
#include "foundation/matching.h"

#include <algorithm>

namespace orvedo {

namespace {

size_t matched_length(const std::string& text)
{
    const auto is_within_character = [&](size_t at) { return (text[at] & 0xC0) == 0x80; };
    auto length = std::min(text.size(), MATCHED_LENGTH);
    // Steps back over UTF-8 continuation bytes: if a character fills bytes 999 and 1000, the cut
    // moves from 1000 to 999.
    while (length > 0 && length < text.size() && is_within_character(length))
        --length;
    return length;
}

}

std::string matched_part(const std::string& text)
{
    return text.substr(0, matched_length(text));
}

bool matches(const std::string& text, const std::regex& form)
{
    std::smatch unused;
    return matches(text, unused, form);
}

bool matches(const std::string& text, std::smatch& parts, const std::regex& form)
{
    return text.size() <= MATCHED_LENGTH && std::regex_match(text, parts, form);
}

bool finds(const std::string& text, std::smatch& found, const std::regex& form)
{
    // `found` points into `text`, which must outlive it. For the form, "$" also fits at this cut.
    const auto end = text.begin() + static_cast<std::ptrdiff_t>(matched_length(text));
    return std::regex_search(text.begin(), end, found, form);
}

std::string without_enclosed(std::string_view text, std::string_view open, std::string_view close)
{
    std::string result;
    for (;;) {
        const auto begin = text.find(open);
        const auto end = begin == text.npos ? begin : text.find(close, begin + open.size());
        // An opening sign that is never closed stays with all that follows. Pairs do not nest:
        // "a[b[c]d]e" gives "ad]e".
        if (end == text.npos)
            return result += text;
        result += text.substr(0, begin);
        text.remove_prefix(end + close.size());
    }
}

}
