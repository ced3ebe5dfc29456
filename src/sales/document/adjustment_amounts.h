#pragma once

#include "foundation/json.h"

// Allowances and charges, of a position or of the whole document. Each is typed as an amount or as a
// percentage. Documents hold a percentage as `percent` together with the `amount` it came to and the
// `base_amount` it was taken from, and it goes on following its base until the document is final.
namespace orvedo::sales {

// The percentage of an item, also under the key of older records; 0 for a typed amount.
double percent_of(const Json& item);
// Whether its amount follows: it has none, or the one that is this share of its base. Any other amount was
// typed.
bool is_percentage(const Json& item);

// What an item of a position comes to, in cents.
double amount_of_item(const Json& item, double line_total);
// The items of a position with that amount, ready to be stored.
Json priced_items(Json items, double line_total);
double sum_of_amounts(const Json& items, double line_total);

}
