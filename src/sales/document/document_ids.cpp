/*
 * Brings document numbers into two forms, one for records and one for file names, and finds the
 * number of a snapshot. Snapshots are matched by the file form, so different numbers can match.
 * Lengths are counted in code points, so that cutting never splits a letter of several bytes.
 */
#include "sales/document/document_ids.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

constexpr size_t MAX_LENGTH = 200;

bool is_control(char32_t letter)
{
    return letter < 0x20;
}

}

std::string normalize_business_doc_number(std::string_view value)
{
    auto letters = to_code_points(trimmed(value));
    std::erase_if(letters, is_control);
    return from_code_points(std::u32string_view(letters).substr(0, MAX_LENGTH));
}

std::string sanitize_filesystem_component(std::string_view value)
{
    static constexpr std::u32string_view RESERVED = U"<>:\"/\\|?*";
    auto letters = to_code_points(value);
    for (char32_t& letter : letters)
        if (is_control(letter) || RESERVED.find(letter) != RESERVED.npos)
            letter = U'_';
    const auto begin = letters.find_first_not_of(U'.');
    if (begin == letters.npos)
        return {};
    // Leading dots go, but leading blanks stay; at the end both go. "..RE/7. " becomes "RE_7", and
    // ". ." leaves nothing.
    const auto end = letters.find_last_not_of(U" .");
    if (end == letters.npos || end < begin)
        return {};
    const auto kept = std::u32string_view(letters).substr(begin, end + 1 - begin);
    return from_code_points(kept.substr(0, MAX_LENGTH));
}

std::string sanitize_doc_id(std::string_view doc_id)
{
    return sanitize_filesystem_component(doc_id);
}

std::string snapshot_primary_id(const Json& snapshot)
{
    return text_or(first_text(snapshot, {"doc_id", "doc.document_id"}), document_number(snapshot));
}

bool snapshot_matches_doc_id(const Json& snapshot, std::string_view requested_id)
{
    // Without the test for empty, a request of mere dots would match each snapshot that has no
    // number.
    const auto requested = sanitize_doc_id(requested_id);
    return !requested.empty() && sanitize_doc_id(snapshot_primary_id(snapshot)) == requested;
}

}
