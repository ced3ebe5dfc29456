/*
 * Collects the stored customers, deleted ones too, and finds the one a document means. Each is
 * indexed by folded name, and by number if it has one. find goes by a known number before the
 * name, and takes the buyer's address and department to choose among several.
 */
#include "exports/runs/known_customers.h"

#include "foundation/text.h"
#include "sales/parties/party_records.h"

namespace orvedo::exports {

using parties::Customer;

KnownCustomers::KnownCustomers(const database::SQLiteStore& store)
{
    const parties::Customers stored(store);
    for (const auto& customers : {stored.list_customers(), stored.list_deleted_customers()})
        for (const auto& customer : customers)
            add(customer);
}

Customer& KnownCustomers::add(const Customer& customer)
{
    // Both indexes point to this element, so customers_ must not move its elements when it grows.
    auto& kept = customers_.emplace_back(customer);
    if (const auto number = trimmed(customer.customer_number); !number.empty())
        by_number_[number].push_back(&kept);
    by_name_[fold(trimmed(customer.name))].push_back(&kept);
    return kept;
}

size_t KnownCustomers::count(const std::string& number) const
{
    const auto found = by_number_.find(number);
    return found == by_number_.end() ? 0 : found->second.size();
}

std::string KnownCustomers::id_of(const Customer& customer) const
{
    // "1001" held by one customer stays "1001"; held by two, each gets "1001#" and its own id.
    // Empty numbers are not indexed, which leaves "#" and the id. A later add can change the
    // answer.
    const auto number = trimmed(customer.customer_number);
    return count(number) == 1 ? number : number + "#" + customer.id;
}

Customer* KnownCustomers::find(const std::string& number, const std::string& name, const Json& buyer)
{
    const auto meant_among = [&](const std::vector<Customer*>& known) {
        const auto key = key_of(customer_of(buyer));
        return find_meant(
            known, {.number = number, .name = name, .address = key.address, .department = key.department});
    };
    if (const auto numbered = by_number_.find(trimmed(number)); numbered != by_number_.end()) {
        const auto& known = numbered->second;
        auto* meant = known.size() > 1 ? meant_among(known) : nullptr;
        // Not null in this branch: when the details settle nothing, the first one added is taken,
        // and deleted customers were added last.
        return meant ? meant : known.front(); // the number decides
    }
    const auto namesakes = by_name_.find(fold(trimmed(name)));
    return namesakes == by_name_.end() ? nullptr : meant_among(namesakes->second);
}

Customer customer_of(const Json& buyer)
{
    return sales::customer_from_form(sales::buyer_from_record(buyer));
}

}
