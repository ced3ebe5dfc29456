#include "sales/parties/known_customers.h"

#include "foundation/text.h"
#include "parties/meant_customer.h"
#include "sales/parties/party_records.h"

#include <algorithm>

namespace orvedo::sales {

using parties::Customer;

namespace {

// Whom nobody could tell from his namesakes: an export has given him an account, and it as his number.
bool is_stored_for_booking(const Customer& customer)
{
    const auto number = trimmed(customer.customer_number);
    return !number.empty() && number == trimmed(customer.datev_debtor_number);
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
    const auto enter = [&](Customers& index, const std::string& key) {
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

size_t KnownCustomers::count(const std::string& number) const
{
    const auto found = by_number_.find(number);
    return found == by_number_.end() ? 0 : std::ranges::count_if(found->second, [&](const Customer* each) {
        return trimmed(each->customer_number) == number;
    });
}

bool KnownCustomers::is_told_by(const std::string& number) const
{
    const auto found = by_number_.find(number);
    return !number.empty()
        && (found == by_number_.end() || (found->second.size() == 1 && count(number) == 1));
}

std::string KnownCustomers::id_of(const Customer& customer) const
{
    const auto number = trimmed(customer.customer_number);
    return count(number) == 1 ? number : number + "#" + customer.id;
}

Customer* KnownCustomers::find(const std::string& number, const std::string& name, const Json& buyer)
{
    auto key = key_of(customer_of(buyer));
    key.number = trimmed(number);
    key.name = name;
    key.city.clear();
    if (const auto numbered = by_number_.find(key.number); numbered != by_number_.end()) {
        if (auto* meant = find_meant(numbered->second, key))
            return meant;
        const auto owner = std::ranges::find_if(numbered->second,
            [&](const Customer* each) { return trimmed(each->customer_number) == key.number; });
        return owner == numbered->second.end() ? nullptr : *owner; // the number decides
    }
    const auto namesakes = by_name_.find(fold(trimmed(name)));
    if (namesakes == by_name_.end())
        return nullptr;
    if (auto* meant = find_meant(namesakes->second, key))
        return meant;
    const auto stored = std::ranges::find_if(namesakes->second, [&](const Customer* each) {
        const auto own = key_of(*each);
        return is_stored_for_booking(*each) && is_same_address(own, key) && own.department == key.department
            && is_reached_alike(own, key) != false;
    });
    return stored == namesakes->second.end() ? nullptr : *stored;
}

Customer customer_of(const Json& buyer)
{
    return customer_from_form(buyer_from_record(buyer));
}

}
