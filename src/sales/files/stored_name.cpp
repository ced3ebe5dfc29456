/*
 * Derives the stem and the extension under which a copy of a file is stored, counting in code
 * points so that no character is cut in half.
 */
#include "sales/files/stored_name.h"

#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <string_view>

namespace orvedo::sales {

std::string stored_extension(const std::filesystem::path& source)
{
    constexpr size_t LONGEST = 16;
    const auto extension = to_lower(from_path(source.extension()));
    // The point counts, too: 15 characters may follow it. A longer extension is dropped whole, not
    // shortened.
    return to_code_points(extension).size() > LONGEST ? "" : extension;
}

std::string stored_stem(const std::filesystem::path& source)
{
    std::u32string stem;
    for (const char32_t letter : to_code_points(from_path(source.stem()))) {
        const bool reserved = std::u32string_view(U"\\/:*?\"<>|").find(letter) != std::u32string_view::npos;
        // A run of reserved characters becomes one underscore: "a:?b" gives "a_b".
        if (!reserved || stem.empty() || stem.back() != U'_')
            stem += reserved ? U'_' : letter;
    }
    const auto collapsed = to_code_points(collapse_blanks(from_code_points(stem)));
    const auto begin = collapsed.find_first_not_of(U" .");
    if (begin == collapsed.npos)
        return "attachment";
    const auto end = collapsed.find_last_not_of(U" .");
    return first_characters(from_code_points(collapsed.substr(begin, end + 1 - begin)), 60);
}

}
