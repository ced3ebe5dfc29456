#include "foundation/json.h"

template class nlohmann::basic_json<nlohmann::ordered_map>;
template class std::vector<nlohmann::ordered_json>;

namespace orvedo {

std::optional<Json> parse_json(std::string_view text)
{
    constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
    if (text.starts_with(BYTE_ORDER_MARK))
        text.remove_prefix(BYTE_ORDER_MARK.size());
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
