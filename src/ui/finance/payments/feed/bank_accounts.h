#pragma once

#include "database/store.h"

#include <string>
#include <vector>

namespace orvedo::ui {

struct BankAccount {
    long long id = 0;
    std::string name;
};
struct AccountChoice {
    std::vector<BankAccount> accounts;
    long long chosen = 0; // 0 while there is none
};

// The account that is wanted, else the default one. Looking writes nothing: the first account is made from
// the company's bank details only where writing is allowed.
AccountChoice choose_account(const database::SQLiteStore& store, long long wanted, bool may_write);

}
