#include "parties/vendor_proposal.h"

#include "foundation/text.h"

#include <algorithm>

namespace orvedo::parties {

std::string free_vendor_number(const Vendors& vendors, const std::string& document_id)
{
    const auto id = to_upper(trimmed(document_id)).substr(0, 8);
    const auto base = id.empty() ? std::string("IN") : "IN-" + id;
    auto number = base;
    for (int count = 2; vendors.get_vendor_by_number(number); ++count)
        number = base + "-" + std::to_string(count);
    return number;
}

std::string find_vendor(const Vendors& vendors, const Vendor& vendor)
{
    if (!vendor.vendor_number.empty() && vendors.get_vendor_by_number(vendor.vendor_number))
        return vendor.vendor_number;
    const auto name = to_lower(trimmed(vendor.name));
    if (name.empty())
        return {};
    const auto active = vendors.list_active_vendors();
    const auto known = std::ranges::find_if(
        active, [&](const Vendor& stored) { return to_lower(trimmed(stored.name)) == name; });
    return known == active.end() ? std::string() : known->vendor_number;
}

bool vendor_exists(const Vendors& vendors, const Vendor& vendor)
{
    return !find_vendor(vendors, vendor).empty();
}

}
