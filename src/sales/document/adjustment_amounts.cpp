/*
 * Tells adjustments that follow a percentage from typed amounts, and works out what each comes to
 * for a line total. Pricing and summing both rest on is_percentage.
 */
#include "sales/document/adjustment_amounts.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "sales/document/stored_number.h"

#include <cmath>

namespace orvedo::sales {

double percent_of(const Json& item)
{
    // A `percent` of 0 counts as missing and lets the older key speak.
    const double percent = number_or(get(item, "percent"));
    return percent == 0.0 ? number_or(get(item, "percentage")) : percent;
}

bool is_percentage(const Json& item)
{
    constexpr double HALF_A_CENT = 0.005 + 1e-9; // documents round a share, whichever way
    const double percent = percent_of(item);
    if (percent == 0.0)
        return false;
    const double amount = number_or(get(item, "amount"));
    const double base = number_or(get(item, "base_amount"));
    // Ten percent of 33.33 is 3.333: a stored 3.33 is off by 0.003 and follows its base, while
    // 3.50 was typed.
    return amount == 0.0 || (base != 0.0 && std::abs(amount - base * percent / 100.0) <= HALF_A_CENT);
}

double amount_of_item(const Json& item, double line_total)
{
    return is_percentage(item) ? round2_half_even(line_total * (percent_of(item) / 100.0))
                               : number_or(get(item, "amount"));
}

Json priced_items(Json items, double line_total)
{
    for (auto& item : items)
        if (is_percentage(item)) {
            // Amount and base are renewed together, so that is_percentage recognises the item next
            // time.
            item["amount"] = amount_of_item(item, line_total);
            item["base_amount"] = line_total;
        }
    return items;
}

double sum_of_amounts(const Json& items, double line_total)
{
    double sum = 0.0;
    for (const auto& item : items)
        sum += amount_of_item(item, line_total);
    return sum;
}

}
