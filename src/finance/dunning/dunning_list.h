#pragma once

#include "finance/dunning/dunning_cases.h"
#include "finance/dunning/dunning_rules.h"
#include "finance/open_items/open_items.h"

namespace orvedo::finance {

// An unpaid invoice with its reminders.
struct DunningItem {
    OpenItem item;
    DunningState state;
    StageSuggestion suggestion;
    int days_overdue = 0;
};

enum class DunningMode { candidates, in_dunning, all };

struct DunningFilter {
    DunningMode mode = DunningMode::candidates;
    std::string customer_number;
};

// Throws OpenItemsError when the invoices cannot be read.
std::vector<DunningItem> list_dunning_items(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const DunningDays& days, const DunningFilter& filter = {},
    Date today = orvedo::today());

// The candidates among all stored invoices, where these have been read already.
std::vector<DunningItem> list_dunning_items(const database::SQLiteStore& store,
    std::vector<sales::ArchiveRow> invoices, const DunningDays& days, Date today);

}
