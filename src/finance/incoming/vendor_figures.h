#pragma once

#include "database/store.h"
#include "parties/vendors.h"

#include <map>
#include <span>
#include <string>

namespace orvedo::finance {

// What is left to do about a vendor's documents and payments.
struct VendorFinanceSummary {
    int incoming_docs_count_total = 0;
    int incoming_docs_unlinked_count = 0; // not covered by payments
    int unmatched_bank_tx_count = 0; // payments to the vendor that no document covers
    std::string last_bank_tx_date;
};

// By vendor number; a vendor without documents and payments is missing.
std::map<std::string, VendorFinanceSummary> read_vendor_figures(
    const database::SQLiteStore& store, std::span<const parties::Vendor> vendors);

}
