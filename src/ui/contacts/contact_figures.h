#pragma once

#include "finance/open_items/open_items.h"
#include "foundation/decimal.h"
#include "parties/vendors.h"

#include <map>
#include <span>
#include <string>

// What each contact owes or is owed, from stored data.
namespace orvedo::ui {

using SumsByCurrency = std::map<std::string, Decimal>;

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

struct VendorFinanceSummary {
    int incoming_docs_count_total = 0;
    int incoming_docs_unlinked_count = 0; // not covered by payments
    int unmatched_bank_tx_count = 0; // payments to the vendor that no document covers
    std::string last_bank_tx_date;
};

// By number; a contact without figures is missing.
struct ContactFigures {
    std::map<std::string, CustomerFinanceSummary> customers;
    std::map<std::string, VendorFinanceSummary> vendors;

    CustomerFinanceSummary customer(const std::string& number) const;
    VendorFinanceSummary vendor(const std::string& number) const;
};

// On a worker. Throws when the figures cannot be read: nobody is told that a customer owes nothing.
ContactFigures read_contact_figures(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, std::span<const parties::Vendor> vendors,
    Date today = orvedo::today());

// "OP:2 | ÜF:1 | M:1", or "—" when there is nothing to do.
std::string finance_marker(const CustomerFinanceSummary& summary);
std::string finance_marker(const VendorFinanceSummary& summary);

}
