#pragma once

#include "finance/open_items/open_items.h"
#include "foundation/decimal.h"

#include <map>
#include <string>

namespace orvedo::finance {

using SumsByCurrency = std::map<std::string, Decimal>;

// What a customer owes, and how often he was reminded.
struct CustomerFinanceSummary {
    int open_items_count = 0;
    Decimal open_amount_total; // in euros
    SumsByCurrency open_in_other_currencies;
    int overdue_count = 0;
    Decimal overdue_amount_total;
    SumsByCurrency overdue_in_other_currencies;
    std::string oldest_due_date; // of an open item; 2026-01-31
    std::string next_due_date; // today or later
    int max_dunning_level = 0;
    std::string last_dunning_date;
    bool dunning_blocked = false;

    bool dunning_active() const { return max_dunning_level > 0; }
};

// By `figures_key`. A customer without open items is missing. Throws when the figures cannot be read: nobody
// is told that a customer owes nothing.
std::map<std::string, CustomerFinanceSummary> read_customer_figures(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, Date today);

}
