/*
 * Finds the stored customer that a document means, by looking up candidates in two indexes and
 * then comparing number, name and address. The constructor passes the active customers and then
 * the deleted ones to `add`, which appends each to a deque and enters pointers to him under his
 * present and former numbers and names. These pointers stay valid because a deque that only grows
 * at its end does not move its elements. Keys are made once, in `add`: a number or name changed
 * later through a returned pointer is still found under the old key.
 */
#include "sales/parties/known_customers.h"

#include "foundation/text.h"
#include "parties/meant_customer.h"
#include "sales/parties/party_records.h"

#include <algorithm>

namespace orvedo::sales {

using parties::Customer;
using parties::PartyKey;

namespace {

// Whom an export could not tell from his namesakes: it has stored him as his invoice says, with his account
// as his number.
bool is_stored_for(const PartyKey& buyer, const Customer& customer)
{
    // With the number 4711 he fits only if 4711 is also his debtor number, and if address and
    // department agree. Of `is_reached_alike`, only a definite no rules him out.
    const auto own = key_of(customer);
    return !own.number.empty() && own.number == trimmed(customer.datev_debtor_number)
        && is_same_address(own, buyer) && own.department == buyer.department
        && is_reached_alike(own, buyer) != false;
}

}

KnownCustomers::KnownCustomers(const database::SQLiteStore& store)
{
    const parties::Customers stored(store);
    for (const auto& customers : {stored.list_customers(), stored.list_deleted_customers()})
        for (const auto& customer : customers)
            add(customer);
}

Customer& KnownCustomers::add(const Customer& customer)
{
    auto& kept = customers_.emplace_back(customer);
    const auto enter = [&](Index& index, const std::string& key) {
        // Enters him once per key, even if a former number equals the present one. He is the
        // newest customer, so an earlier entry of his can only be the last. `find_without_buyer`
        // needs this when it counts entries.
        if (!key.empty() && (index[key].empty() || index[key].back() != &kept))
            index[key].push_back(&kept);
    };
    enter(by_number_, trimmed(customer.customer_number));
    enter(by_name_, fold(trimmed(customer.name)));
    for (const auto& number : split(customer.former.numbers, "\n"))
        enter(by_number_, number);
    for (const auto& name : split(customer.former.names, "\n"))
        enter(by_name_, fold(name));
    return kept;
}

const std::vector<Customer*>& KnownCustomers::known(const Index& index, const std::string& key)
{
    static const std::vector<Customer*> NOBODY;
    const auto found = index.find(key);
    return found == index.end() ? NOBODY : found->second;
}

size_t KnownCustomers::count(const std::string& number) const
{
    return size_t(std::ranges::count_if(known(by_number_, number),
        [&](const Customer* each) { return trimmed(each->customer_number) == number; }));
}

std::optional<const Customer*> KnownCustomers::find_without_buyer(
    const std::string& number, const std::string& name) const
{
    const auto& numbered = known(by_number_, number);
    // This optional holds a null: that nobody is known by either is an answer. `nullopt` below
    // means that several have or had the number, or that only the name is known.
    if (numbered.empty() && known(by_name_, fold(trimmed(name))).empty())
        return nullptr;
    if (numbered.size() != 1)
        return std::nullopt;
    const auto* customer = numbered.front();
    const auto is_name
        = [&](const std::string& own) { return equals_ignoring_case(trimmed(own), trimmed(name)); };
    // If the only customer under this number has it now, the name does not matter. If he merely
    // had it once, the document must use his present name or a former one.
    const bool is_he = count(number) == 1 || is_name(customer->name)
        || std::ranges::any_of(split(customer->former.names, "\n"), is_name);
    return is_he ? std::optional(customer) : std::nullopt;
}

bool KnownCustomers::may_mean(
    const std::string& own, const std::string& number, const std::string& name) const
{
    const auto is_he = [&](const Customer* each) { return trimmed(each->customer_number) == own; };
    return std::ranges::any_of(known(by_number_, number), is_he)
        || std::ranges::any_of(known(by_name_, fold(trimmed(name))), is_he);
}

std::string KnownCustomers::id_of(const Customer& customer) const
{
    const auto number = trimmed(customer.customer_number);
    // An empty number is never indexed, so its count is 0 and the row is added here too.
    return count(number) == 1 ? number : number + "#" + customer.id;
}

Customer* KnownCustomers::find(const std::string& number, const std::string& name, const Json& buyer)
{
    auto key = key_of(customer_of(buyer));
    key.number = trimmed(number);
    key.name = name;
    key.city.clear();
    const auto& numbered = known(by_number_, key.number);
    const auto& namesakes = known(by_name_, fold(trimmed(name)));
    for (const auto* candidates : {&numbered, &namesakes})
        if (auto* meant = find_meant(*candidates, key))
            return meant;
    // The index also lists those who had the number once, so they are skipped here. Of several
    // present holders the one entered first is taken.
    for (auto* each : numbered) // somebody has to be booked
        if (trimmed(each->customer_number) == key.number)
            return each;
    const auto stored
        = std::ranges::find_if(namesakes, [&](const Customer* each) { return is_stored_for(key, *each); });
    return stored == namesakes.end() ? nullptr : *stored;
}

Customer customer_of(const Json& buyer)
{
    // The oldest invoices call his postcode and country as presets do.
    return customer_from_form(customer_from_preset(buyer));
}

}
