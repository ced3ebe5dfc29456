/*
 * Proposes a number for a new vendor and finds the stored one an invoice may belong to. Both look
 * vendors up through `Vendors`.
 */
#include "parties/vendor_proposal.h"

#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::parties {

std::string free_vendor_number(const Vendors& vendors, const std::string& document_id)
{
    // Id "3f2a9c1e-77" gives "IN-3F2A9C1E", then "IN-3F2A9C1E-2" if that is taken.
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
    const auto vat_id = compact(vendor.vat_id);
    // Same VAT id scores 2, or 3 with the same name; differing ids score 0 even for namesakes. If
    // either id is missing, the name alone scores 1.
    const auto closeness = [&](const Vendor& stored) {
        const bool has_name = !name.empty() && to_lower(trimmed(stored.name)) == name;
        const auto stored_vat_id = compact(stored.vat_id);
        if (vat_id.empty() || stored_vat_id.empty())
            return int(has_name);
        return vat_id == stored_vat_id ? 2 + int(has_name) : 0;
    };
    const auto active = vendors.list_active_vendors();
    // `max_element` keeps the first of equals, so the list's order decides ties.
    const auto closest = std::ranges::max_element(active, {}, closeness);
    return closest == active.end() || closeness(*closest) == 0 ? std::string() : closest->vendor_number;
}

bool vendor_exists(const Vendors& vendors, const Vendor& vendor)
{
    return !find_vendor(vendors, vendor).empty();
}

}
