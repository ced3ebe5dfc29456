#pragma once

#include "foundation/json.h"
#include "sales/worth/archive_row.h"

#include <functional>
#include <string>
#include <vector>

// Whether two documents ask for the same work. They alone are asked, no database.
namespace orvedo::sales {

using Documents = std::vector<std::reference_wrapper<const Json>>;

// What a checkout brings home of a draft that the firm has issued meanwhile lies beside it as "RE-7-2".
bool is_of_same_draft(const ArchiveRow& issued, const ArchiveRow& draft);

// The confirmation from which an invoice was made, or the offer where nobody has written one.
std::string order_of(const Json& invoice);

// When the work was done, or begun: "2026-03-31". Empty where no day is named.
std::string service_day(const Json& invoice);

// Most of its positions, for the same time. Extra work has others, and who bills an order by the month or
// week says for which.
bool repeats(const Json& invoice, const Json& other);

struct RepeatedPosition {
    std::string name;
    const Json* in; // the last one that contains it, too
};
// Positions that stand in a document in the whole quantity of its source, though others made of it contain
// them already. None where it asks for nothing new: whoever is billed by the month gets the same each time.
std::vector<RepeatedPosition> repeated_positions(
    const Json& source, const Json& document, const Documents& others);

// All that tells one job of a customer from another, to compare invoices that nothing else links.
std::string work_of(const Json& invoice);

}
