#pragma once

#include "finance/bank/transaction_list.h"
#include "ui/widgets/lists/list_columns.h"

#include <span>

namespace orvedo::ui {

// "-49.90 EUR"
std::string money_text(double amount, const std::string& currency);
// "Soll" for money paid, "Haben" for money received.
const char* direction_text(double amount);
FilterDef direction_filter(const char* label);
// Of a row that keeps its `finance::LinkState` as "state".
Tone link_state_tone(const Json& row);

// The transactions of one account as the Feed lists them.
std::vector<ColumnDef> feed_columns();
std::vector<FilterDef> feed_filters();
std::vector<Json> feed_rows(std::span<const finance::TransactionRow> transactions);

}
