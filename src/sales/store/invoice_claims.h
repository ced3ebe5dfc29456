#pragma once

#include "database/store.h"
#include "sales/document/invoice_worth.h"

#include <span>

namespace orvedo::sales {

// All take every invoice that is stored.

// What payments have brought for each, for `read_invoice_worths`.
MoneyReceived read_money_received(const database::SQLiteStore& store, std::span<const ArchiveRow> invoices);

// What each is worth beside what has been paid on it, in their order. Who took the agreed discount in time
// owes nothing more.
std::vector<InvoiceWorth> read_invoice_claims(
    const database::SQLiteStore& store, std::span<const ArchiveRow> invoices);

}
