#pragma once

#include "finance/statements/statement.h"

#include <SQLiteCpp/Database.h>
#include <set>
#include <span>

namespace orvedo::finance {

// Places of the transactions that another file has probably brought already: banks write one payment in two
// ways into MT940 and CAMT.053. The same account, day and amount, one purpose holds the other, and nobody
// else has paid; where one has no purpose, the same other party. Each stored transaction stands for one, so
// that two equal payments stay two. `fingerprints` are those of the transactions: what is known by its own is
// not among the places.
std::set<size_t> find_likely_duplicates(SQLite::Database& db, long long profile_id,
    const Statement& statement, std::span<const std::string> fingerprints);

}
