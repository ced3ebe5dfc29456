/*
 * Walks two JSON trees together and decides at each node which side survives. Objects are joined
 * key by key and lists index by index, while merge settles the remaining pairs from a Place that
 * tells the top-level block and the nearest key. The helpers call each other recursively, and
 * neither input is changed.
 */
#include "sales/document/lay_over.h"

#include "foundation/json_access.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

constexpr std::string_view COMPUTED_BLOCKS[]
    = {"amounts", "tax_breakdown", "tax_breakdowns", "document_charges", "document_allowances"};

constexpr std::string_view COMPUTED_KEYS[] = {"tax_rate", "vat_rate", "tax_percent", "amount_net",
    "net_amount", "line_total", "line_extension_amount", "line_extension_amount_per_unit", "gross_amount",
    "vat_amount", "discount_amount", "discount_percent", "line_allowances", "line_charges",
    "tax_category_code", "vat_category_code"};

constexpr std::string_view COMPUTED_LIST_ENDINGS[]
    = {"charges", "allowances", "tax_breakdown", "tax_breakdowns", "by_tax_rate"};

// Where a value stands: its top-level block and its own key. An item of a list has the key of the list.
struct Place {
    std::string_view block;
    std::string_view key;
};

bool is_computed(const Place& place)
{
    return std::ranges::count(COMPUTED_BLOCKS, place.block) || std::ranges::count(COMPUTED_KEYS, place.key);
}

bool is_computed_list(const Place& place)
{
    return std::ranges::any_of(
        COMPUTED_LIST_ENDINGS, [&](auto ending) { return place.key.ends_with(ending); });
}

Json merge(const Json& entered, const Json& computed, const Place& place);

Json merge_records(const Json& entered, const Json& computed, const Place& place)
{
    auto result = Json::object();
    const auto below = [&](const std::string& key) {
        // The block is set once, at the first level, and then handed down: for
        // positions[0].tax_rate it stays "positions" while the key becomes "tax_rate".
        return Place{place.block.empty() ? key : place.block, key};
    };
    for (const auto& [key, value] : entered.items()) {
        const auto other = computed.find(key);
        result[key] = other == computed.end() ? value : merge(value, *other, below(key));
    }
    for (const auto& [key, value] : computed.items())
        if (!entered.contains(key))
            result[key] = value;
    return result;
}

Json merge_items(const Json& entered, const Json& computed, const Place& place)
{
    auto result = Json::array();
    for (size_t i = 0; i < std::max(entered.size(), computed.size()); ++i) {
        // Items are paired by index alone, so both lists need the same order. A null on one side
        // yields to the other: with three entered items and two computed, the third is the entered
        // one.
        if (i >= computed.size() || computed[i].is_null())
            result.push_back(i < entered.size() ? entered[i] : Json());
        else if (i >= entered.size() || entered[i].is_null())
            result.push_back(computed[i]);
        else
            result.push_back(merge(entered[i], computed[i], place));
    }
    return result;
}

Json merge(const Json& entered, const Json& computed, const Place& place)
{
    if (entered.is_object() && computed.is_object())
        return merge_records(entered, computed, place);
    // This must come before the choice by key, or a missing computed rate would wipe out an
    // entered one.
    if (is_empty(computed))
        return is_empty(entered) && !computed.is_null() ? computed : entered;
    if (is_empty(entered))
        return computed;
    // A computed list of charges replaces the entered one whole, as pairing by index could mix
    // unrelated items.
    if (entered.is_array() && computed.is_array())
        return is_computed_list(place) ? computed : merge_items(entered, computed, place);
    return is_computed(place) ? computed : entered;
}

}

Json lay_over(const Json& entered, const Json& computed)
{
    return merge(entered.is_object() ? entered : Json::object(), computed, {});
}

}
