/*
 * Compares the text before the first star as a prefix, then tries the rest of the pattern on the
 * remaining tails by recursion.
 */
#include "foundation/wildcard.h"

namespace orvedo {

bool matches_wildcard(std::string_view name, std::string_view pattern)
{
    const auto star = pattern.find('*');
    if (star == std::string_view::npos)
        return name == pattern;
    if (!name.starts_with(pattern.substr(0, star)))
        return false;
    const auto rest = pattern.substr(star + 1);
    // The empty tail counts too, so "ab*" takes "ab".
    for (size_t begin = star; begin <= name.size(); ++begin)
        if (matches_wildcard(name.substr(begin), rest))
            return true;
    return false;
}

}
