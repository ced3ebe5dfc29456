#pragma once

#include "database/store.h"
#include "sales/worth/invoice_worth.h"
#include "sales/worth/settlement.h"

#include <span>
#include <string_view>

namespace orvedo::sales {

// What payments have brought for each, for `read_invoice_worths`. With a day such as 2026-01-31, only what
// the bank had booked by then, whenever it was linked.
MoneyReceived read_money_received(
    const database::SQLiteStore& store, std::span<const ArchiveRow> invoices, std::string_view last_day = {});
MoneyReceived read_money_received(
    SQLite::Database& db, std::span<const ArchiveRow> invoices, std::string_view last_day = {});

// What the customer no longer owes of the claim that a complete correction takes over, or that the
// cancellation of a credit brings back, as if it were issued now beside the other stored invoices.
SettledBefore read_settled_before(
    SQLite::Database& db, std::vector<ArchiveRow> others, ArchiveRow correction);

}
