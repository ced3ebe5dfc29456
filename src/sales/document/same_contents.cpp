#include "sales/document/same_contents.h"

#include "foundation/json_access.h"

#include <algorithm>
#include <string_view>

namespace orvedo::sales {

namespace {

constexpr std::string_view NOT_SHOWN[]
    = {"meta", "status", "thread_id", "created_at", "updated_at", "status_updated_at", "confirmed_at",
        // Each save of a draft looks these up anew, and finds others at another desk.
        "settings", "accent", "theme", "paths", "settled_before",
        // Chosen in lists: the parties stand in blocks of their own.
        "selected_customer", "seller_profile"};

bool is_shown(std::string_view key)
{
    return std::ranges::find(NOT_SHOWN, key) == std::end(NOT_SHOWN);
}

}

bool same_contents(const Json& a, const Json& b)
{
    if (a.is_array() && b.is_array())
        return std::ranges::equal(a, b, same_contents);
    if (!a.is_object() || !b.is_object())
        return a == b;
    const auto same_in_both = [&](const auto& member) {
        return !is_shown(member.key()) || same_contents(member.value(), get(b, member.key()));
    };
    // What only one of them has must be null there.
    const auto is_nothing_new = [&](const auto& member) {
        return !is_shown(member.key()) || a.contains(member.key()) || member.value().is_null();
    };
    return std::ranges::all_of(a.items(), same_in_both) && std::ranges::all_of(b.items(), is_nothing_new);
}

}
