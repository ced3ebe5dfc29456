#pragma once

#include "foundation/json.h"

#include <functional>
#include <string>
#include <vector>

// Whether two documents belong to one job, or ask for the same work. They alone are asked, no database. Each
// caller takes the rule that is sure enough for him.
namespace orvedo::sales {

using Documents = std::vector<std::reference_wrapper<const Json>>;

using JobRule = bool (*)(const Json& invoice, const Json& other);
// Made from one confirmation, or from one offer.
bool is_same_order(const Json& invoice, const Json& other);
// Also when the order was changed, and has another confirmation since.
bool is_same_job(const Json& invoice, const Json& other);
// Also when nothing says that they belong together, or that they don't: many type their invoices.
bool may_be_same_job(const Json& invoice, const Json& other);

// The confirmation from which an invoice was made, or the offer where nobody has written one.
std::string order_of(const Json& invoice);

// Whether two documents are for one person. Some are stored twice, with two numbers; the offices of a city
// have one name, and often one address.
bool is_same_buyer(const Json& one, const Json& other);

// Most of its positions. Extra work has others.
bool has_positions_of(const Json& invoice, const Json& other);
// For the same time, too: who bills an order by the month or week says for which.
bool repeats(const Json& invoice, const Json& other);

struct RepeatedPosition {
    std::string name;
    const Json* in; // the last one that contains it, too
};
// Positions that stand in a document in the whole quantity of its source, though others made of it contain
// them already. None where it asks for nothing new: whoever is billed by the month gets the same each time.
std::vector<RepeatedPosition> repeated_positions(
    const Json& source, const Json& document, const Documents& others);

// Whether the work of both was done in one "week", "month", "quarter" or "year".
bool are_of_one_period(const Json& invoice, const Json& other, const std::string& unit);
// Whichever months of the calendar these are.
bool are_within_a_month(const Json& invoice, const Json& other);

// The same positions for more money. Two children who learn the same pay the same, or less for the second.
bool has_higher_price(const Json& document, const Json& former);

// All that tells one job of a customer from another, to compare invoices that nothing else links.
std::string work_of(const Json& invoice);

}
