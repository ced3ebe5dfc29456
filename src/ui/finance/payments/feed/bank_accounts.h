#pragma once

#include "database/store.h"

#include <string>
#include <vector>

namespace orvedo::ui {

struct BankAccount {
    long long id = 0;
    std::string name;
};
// Only a jump that counts across accounts asks for it.
inline constexpr long long ALL_ACCOUNTS = -1;

struct AccountChoice {
    std::vector<BankAccount> accounts;
    long long chosen = 0; // 0 while there is none

    // The stores call all accounts 0.
    long long in_queries() const { return chosen == ALL_ACCOUNTS ? 0 : chosen; }
};

// The account that is wanted, else the default one. Looking writes nothing: the first account is made from
// the company's bank details only where writing is allowed.
AccountChoice choose_account(const database::SQLiteStore& store, long long wanted, bool may_write);

}
