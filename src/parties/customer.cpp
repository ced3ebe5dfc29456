/*
 * Converts customers to and from JSON and merges edits, all driven by the one list from
 * customer_columns, so a text field missing there is neither read, written nor merged.
 */
#include "parties/customer.h"

#include "foundation/text.h"

#include <vector>

namespace orvedo::parties {

std::span<const TextField<Customer>> customer_columns()
{
    static const auto columns = [] {
        std::vector<TextField<Customer>> all;
        for (const auto& field : CUSTOMER_FIELDS)
            all.push_back({field.key, field.member});
        // CUSTOMER_FIELDS leaves these two out because no form shows them.
        all.push_back({"zip", &Customer::zip});
        all.push_back({"country", &Customer::country});
        return all;
    }();
    return columns;
}

Customer customer_from_json(const Json& record)
{
    return record_from_json(record, customer_columns());
}

Json to_json(const Customer& customer)
{
    return record_to_json(customer, customer_columns());
}

Customer changes_on(const Customer& kept, const Customer& known, const Customer& typed)
{
    auto customer = kept;
    // With "Ulm" known and "Ulm " typed, a kept "Bonn" stays; an emptied field is a change and
    // clears the kept one.
    for (const auto& field : customer_columns())
        if (trimmed(typed.*field.member) != trimmed(known.*field.member))
            customer.*field.member = typed.*field.member;
    return customer;
}

}
