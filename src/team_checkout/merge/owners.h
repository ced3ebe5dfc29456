#pragma once

#include "team_checkout/merge/differences.h"
#include "team_checkout/merge/records.h"

#include <set>

namespace orvedo::team_checkout {

// To what each change of a working copy belongs.
class Owners {
public:
    // `basis` is the same as the copy was when it came from the team.
    Owners(TableRows& copy, TableRows& basis, const std::vector<RowChange>& changes);

    // Nothing for a row that is a thing of its own.
    std::optional<Record> record_of(const RowChange& change);
    // Such a row is called by its table and its key there.
    Record thing_of(const RowChange& change);

private:
    TableRows& copy_;
    TableRows& basis_;
    std::set<Record> deleted_; // in the copy
};

}
