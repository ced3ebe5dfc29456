#pragma once

#include "database/store.h"
#include "sales/worth/invoice_worth.h"

#include <span>
#include <string_view>

namespace orvedo::sales {

// What payments have brought for each, for `read_invoice_worths`. With a day such as 2026-01-31, only what
// the bank had booked by then, whenever it was linked.
MoneyReceived read_money_received(
    const database::SQLiteStore& store, std::span<const ArchiveRow> invoices, std::string_view last_day = {});

}
