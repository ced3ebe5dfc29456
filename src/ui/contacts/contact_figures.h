#pragma once

#include "finance/dunning/customer_figures.h"
#include "finance/incoming/vendor_figures.h"

// What each contact owes or is owed, from stored data.
namespace orvedo::ui {

using finance::CustomerFinanceSummary;
using finance::SumsByCurrency;
using finance::VendorFinanceSummary;

// A contact without figures is missing.
struct ContactFigures {
    std::map<std::string, CustomerFinanceSummary> customers; // by `finance::figures_key`
    std::map<std::string, VendorFinanceSummary> vendors; // by number

    CustomerFinanceSummary customer(const parties::Customer& customer) const;
    VendorFinanceSummary vendor(const std::string& number) const;
};

// On a worker. Throws when the figures cannot be read.
ContactFigures read_contact_figures(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, std::span<const parties::Vendor> vendors,
    Date today = orvedo::today());

// "OP:2 | ÜF:1 | M:1", or "—" when there is nothing to do.
std::string finance_marker(const CustomerFinanceSummary& summary);
std::string finance_marker(const VendorFinanceSummary& summary);

}
