#pragma once

#include <string>
#include <string_view>

namespace orvedo::database {

// The due date (2024-01-31) one interval on. Units are "week", "quarter" and "year", all others are months; a
// day that the target month lacks becomes its last. Throws StoreError when the text is no such date.
std::string advance_series_due_date(std::string_view due_date, std::string_view unit, int interval);

// The period in which a series drafts one document: "2024-11", "2024-W48", "2024-Q4" or "2024".
std::string series_period_key(std::string_view due_date, std::string_view unit);

}
