/*
 * Decides whether a typed contact is still the one that was opened, answering true, false or,
 * where the user must decide, nothing. Both public functions hand their record and its field table
 * to `is_same`, which compares numbers first, then name and house, and the remaining fields last.
 */
#include "parties/same_contact.h"

#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::parties {

namespace {

PartyKey key_of(const Vendor& vendor)
{
    return {.number = trimmed(vendor.vendor_number),
        .name = trimmed(vendor.name),
        .email = trimmed(vendor.contact_email),
        .phone = trimmed(vendor.contact_phone),
        .vat_id = trimmed(vendor.vat_id)};
}

// Without the postcode, which may be completed.
template <class Record>
PartyKey house_of(const Record& record)
{
    return {.address = join({record.street, record.house_no, record.city}, " ")};
}

// Namesakes of one house may differ by these alone. What is only added completes the one who was there,
// unless it names another office or flat.
template <class Record>
bool has_other_data(const Record& before, const Record& typed, std::span<const TextField<Record>> fields)
{
    constexpr std::string_view PLACE[] = {"department", "address_addition"};
    constexpr std::string_view HIS_OWN[] = {"email", "phone", "contact_name", "contact_email",
        "contact_phone", "vat_id", "tax_no", "global_id", "endpoint_id", "iban", "bank_iban"};
    return std::ranges::any_of(fields, [&](const auto& field) {
        const auto was = letters_and_digits(before.*field.member);
        // An e-mail added where there was none does not count, while a department added does. The
        // vendor table has neither name of `PLACE`, so for vendors only `HIS_OWN` matters.
        return was != letters_and_digits(typed.*field.member)
            && (std::ranges::count(PLACE, field.name) > 0
                || (!was.empty() && std::ranges::count(HIS_OWN, field.name) > 0));
    });
}

template <class Record>
std::optional<bool> is_same(
    const Record* before, const Record& typed, std::span<const TextField<Record>> fields)
{
    if (!before)
        return false;
    const auto was = key_of(*before), is = key_of(typed);
    // Equal numbers settle it whatever else changed, and two empty ones are equal too.
    if (was.number == is.number)
        return true;
    const auto house = house_of(*before);
    const bool has_name = equals_ignoring_case(was.name, is.name);
    const bool lives_there = is_same_address(house, house_of(typed));
    if (was.number.empty()) { // he gets his first, and may have moved
        // Counts up to three differences; a former house without an address is no move. Only a new
        // address gives 1 and stays the same contact; a new name as well gives 2 and leaves it
        // open.
        const int others
            = !has_name + (!lives_there && !is_same_address(house, {})) + is_reached_otherwise(was, is);
        return others < 2 ? std::optional(true) : std::nullopt;
    }
    // From here a former number was replaced by another or removed.
    if (!has_name || !lives_there)
        return false;
    return has_other_data(*before, typed, fields) ? std::nullopt : std::optional(true);
}

}

std::optional<bool> is_same_contact(const Customer* before, const Customer& customer)
{
    return is_same(before, customer, customer_columns());
}

std::optional<bool> is_same_contact(const Vendor* before, const Vendor& vendor)
{
    return is_same(before, vendor, vendor_fields());
}

}
