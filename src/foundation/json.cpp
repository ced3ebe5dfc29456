/*
 * Parses and writes JSON with nlohmann's library, under a limit for nesting. `parse_json` drops a
 * byte-order mark, lets `is_too_deep` scan the raw text and only then builds values, so malformed
 * and too deeply nested text both give nothing. The writers replace invalid UTF-8, and
 * `to_json_line` joins the members itself to get its blanks, leaving single values to
 * `to_compact_json`.
 */
#include "foundation/json.h"

template class nlohmann::basic_json<nlohmann::ordered_map>;
template class std::vector<nlohmann::ordered_json>;

namespace orvedo {

namespace {

constexpr int DEEPEST = 500;

// Jumps from one to the next, which is faster than looking at each letter of a long record.
bool has_many(std::string_view text, char sign)
{
    int count = 0;
    // Stops at the 251st sign, as more would not change the answer.
    for (auto at = text.find(sign); at != text.npos && count <= DEEPEST / 2; at = text.find(sign, at + 1))
        ++count;
    return count > DEEPEST / 2;
}

// Values are copied, written and destroyed level by level: 100,000 of them would end the program.
bool is_too_deep(std::string_view text)
{
    // More than 500 open levels need more than 250 of at least one kind of bracket. Text with
    // fewer of both cannot be too deep and is spared the slow scan.
    if (!has_many(text, '[') && !has_many(text, '{'))
        return false;
    int depth = 0;
    bool in_text = false;
    for (size_t at = 0; at < text.size() && depth <= DEEPEST; ++at) {
        const char sign = text[at];
        // Brackets within a text do not count. A backslash there skips the sign after it, so that
        // an escaped quote does not end the text.
        if (sign == '"')
            in_text = !in_text;
        else if (in_text)
            at += sign == '\\';
        else if (sign == '[' || sign == '{')
            ++depth;
        else if (sign == ']' || sign == '}')
            --depth;
    }
    return depth > DEEPEST;
}

}

std::optional<Json> parse_json(std::string_view text)
{
    constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
    if (text.starts_with(BYTE_ORDER_MARK))
        text.remove_prefix(BYTE_ORDER_MARK.size());
    if (is_too_deep(text))
        return std::nullopt;
    // The false turns exceptions off: malformed text gives a discarded value instead.
    auto value = Json::parse(text, nullptr, false);
    if (value.is_discarded())
        return std::nullopt;
    return value;
}

std::string to_pretty_json(const Json& value)
{
    return value.dump(2, ' ', false, Json::error_handler_t::replace);
}

std::string to_compact_json(const Json& value)
{
    return value.dump(-1, ' ', false, Json::error_handler_t::replace);
}

std::string to_json_line(const Json& value)
{
    // Ends the recursion: single values and empty lists or objects have no members to space out.
    if (!value.is_structured() || value.empty())
        return to_compact_json(value);
    std::string members;
    for (const auto& [key, member] : value.items()) {
        members += members.empty() ? "" : ", ";
        if (value.is_object())
            members += to_compact_json(key) + ": ";
        members += to_json_line(member);
    }
    return value.is_object() ? "{" + members + "}" : "[" + members + "]";
}

}
