/*
 * Looks up the place of an invoice by a number as somebody typed it. An exact match answers at
 * once; otherwise both sides are reduced to letters and digits, and the places of signs between
 * digits decide whether two equal texts can mean the same number. The reduced index grows inside
 * `find`, which is const but writes to it, so calls on one finder must not run in parallel.
 */
#include "sales/worth/invoice_finder.h"

#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

struct PlainNumber {
    std::string text; // letters and digits, folded
    std::vector<size_t> gaps; // places in it where a sign stood between two digits
};

PlainNumber plain(std::string_view number)
{
    PlainNumber result;
    std::u32string kept;
    bool after_sign = false;
    for (const char32_t letter : to_code_points(fold(number))) {
        if (!is_letter_or_digit(letter)) {
            after_sign = true;
            continue;
        }
        // Only between digits does a lost sign change the meaning: RE-1-11 and RE-11-1 both become
        // five characters ending in 111, but with gaps at 3 and at 4.
        if (after_sign && !kept.empty() && is_digit(kept.back()) && is_digit(letter))
            result.gaps.push_back(kept.size());
        after_sign = false;
        kept += letter;
    }
    result.text = from_code_points(kept);
    return result;
}

// Signs may be left out, but not stand elsewhere.
bool may_be_same(const PlainNumber& a, const PlainNumber& b)
{
    // Both lists ascend, as `includes` requires. A number typed without signs has no gaps and fits
    // all with the same text.
    return std::ranges::includes(a.gaps, b.gaps) || std::ranges::includes(b.gaps, a.gaps);
}

}

void InvoiceFinder::add(std::string_view number, size_t place)
{
    // Of equal numbers the first one added answers an exact search, while `numbers_` keeps them
    // all.
    exact_.try_emplace(number, place);
    numbers_.emplace_back(number, place);
}

std::optional<size_t> InvoiceFinder::find(std::string_view typed) const
{
    if (const auto found = exact_.find(typed); found != exact_.end())
        return found->second;
    const auto wanted = plain(typed);
    if (wanted.text.empty())
        return std::nullopt;
    // Goes on where the last search stopped, so numbers added in between are taken in.
    for (; known_plain_ < numbers_.size(); ++known_plain_)
        plain_[plain(numbers_[known_plain_].first).text].push_back(known_plain_);
    const auto similar = plain_.find(wanted.text);
    if (similar == plain_.end())
        return std::nullopt;
    std::optional<size_t> only;
    for (const auto index : similar->second)
        if (const auto& [number, place] = numbers_[index]; may_be_same(wanted, plain(number))) {
            // A second match makes the number ambiguous, and no answer is better than a wrong
            // invoice.
            if (only)
                return std::nullopt;
            only = place;
        }
    return only;
}

}
