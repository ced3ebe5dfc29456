/*
 * Reads the bank profiles into a list of accounts and settles which one is chosen: the wanted one
 * if it is listed, else the first, else 0.
 */
#include "ui/finance/payments/feed/bank_accounts.h"

#include "finance/bank/bank_imports.h"
#include "foundation/json_access.h"

#include <algorithm>

namespace orvedo::ui {

AccountChoice choose_account(const database::SQLiteStore& store, long long wanted, bool may_write)
{
    finance::BankImports imports(store);
    auto profiles = imports.get_bank_profiles();
    if (profiles.empty() && may_write) {
        imports.init_default_profile();
        // Read again, since the earlier result does not hold a profile made just now.
        profiles = imports.get_bank_profiles();
    }
    AccountChoice choice;
    for (const Json& profile : profiles) // the default one comes first
        choice.accounts.push_back({as_int(get(profile, "id")), text_at(profile, "profile_name")});
    // Without a real account there is no entry for all of them either, and chosen stays 0.
    if (wanted == ALL_ACCOUNTS && !choice.accounts.empty())
        choice.accounts.push_back({ALL_ACCOUNTS, "Alle Konten"});
    if (std::ranges::find(choice.accounts, wanted, &BankAccount::id) != choice.accounts.end())
        choice.chosen = wanted;
    else if (!choice.accounts.empty())
        choice.chosen = choice.accounts.front().id;
    return choice;
}

}
