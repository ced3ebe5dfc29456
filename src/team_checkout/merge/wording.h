#pragma once

#include "team_checkout/merge/differences.h"

namespace orvedo::team_checkout {

// What is otherwise here than in the firm, in German: a field of a customer, the sum of a document …
struct Difference {
    std::string what;
    std::string there;
    std::string here;

    bool operator==(const Difference&) const = default;
};
// Never empty: what has no words of its own is at least mentioned.
std::vector<Difference> describe_differences(const std::vector<RowChange>& changes);

}
