#pragma once

#include "database/store.h"

namespace orvedo::finance {

// What the bank has booked. The lists say in `allocated_amount` how much of it is linked to documents.
class BankTransactions {
public:
    explicit BankTransactions(const database::SQLiteStore& store) : store_(store) { }

    std::optional<Json> get_bank_transaction(long long id) const;
    // Of all accounts when the profile is 0.
    database::Records list_bank_transactions(long long profile_id = 0) const;

    // Called by nothing yet: `finance/bank/statement_import.h` stores what the bank has booked.
    database::Records list_unmatched_bank_transactions(long long profile_id) const;
    // False for a transaction that is stored already.
    bool upsert_bank_transaction(const Json& transaction);

private:
    const database::SQLiteStore& store_;
};

}
