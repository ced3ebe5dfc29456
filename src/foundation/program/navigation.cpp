/*
 * Turns the JSON of a deep link into a typed target and translates older names of payment views,
 * so that later code has to know only the present sub-tab.
 */
#include "foundation/program/navigation.h"

#include "foundation/json_access.h"

namespace orvedo {

NavigationContext parse_deep_link_context(const Json& context)
{
    struct OlderName {
        const char* name;
        const char* inner_mode;
    };
    // Maps an old sub-tab name to the view inside "Zahlungen". The comparison is exact, including
    // upper and lower case.
    constexpr OlderName PAYMENT_VIEWS[] = {{"Banking", "Feed"}, {"Abgleich", "Abgleich"},
        {"OpenItems", "Offene Posten"}, {"Offene Posten", "Offene Posten"}};

    // Context that is not an object leaves raw as an empty object, so readers can look up keys in
    // it.
    NavigationContext target{
        .origin_tab = text_at(context, "origin_tab"),
        .origin_payload
        = is_missing(context, "origin_payload") ? Json::object() : get(context, "origin_payload"),
        .target_tab = text_at(context, "target_tab"),
        .target_subtab = text_at(context, "target_subtab"),
        .action = text_at(context, "action"),
        .target_invoice_id = text_at(context, "target_invoice_id"),
        .target_invoice_number = text_at(context, "target_invoice_number"),
        .vendor_number = text_at(context, "vendor_number"),
        .vendor_name = text_at(context, "vendor_name"),
        .doc_id = text_at(context, "doc_id"),
        .raw = context.is_object() ? context : Json::object(),
    };
    // "Banking" becomes sub-tab "Zahlungen" with view "Feed". Other names stay as they are with an
    // empty inner_mode; raw keeps the old name either way.
    for (const auto& [name, inner_mode] : PAYMENT_VIEWS)
        if (target.target_subtab == name) {
            target.inner_mode = inner_mode;
            target.target_subtab = "Zahlungen";
            break;
        }
    return target;
}

}
