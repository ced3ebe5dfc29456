#pragma once

// Called by nothing yet: tabs show each other by `ui/contracts/navigation.h`.

#include "foundation/json.h"

#include <string>

namespace orvedo {

// Where one tab sends the user in another: a finance sub-tab, the view in it and what to select there.
struct NavigationContext {
    std::string origin_tab;
    Json origin_payload = Json::object();
    std::string target_tab;
    std::string target_subtab;
    std::string action;
    std::string target_invoice_id;
    std::string target_invoice_number;
    std::string vendor_number;
    std::string vendor_name;
    std::string doc_id;
    Json raw = Json::object(); // everything the caller passed
    std::string inner_mode;
};

// Older names of the payment views are turned into today's sub-tab and view.
NavigationContext parse_deep_link_context(const Json& context);

}
