#pragma once

#include "sales/worth/chain_account.h"

#include <map>

namespace orvedo::sales {

// What nobody had paid of a down payment when a part of it was deducted: the one who deducted it claims that
// anew.
struct LapsedClaim {
    long long cents = 0;
    size_t claimed_by = 0; // place of the first invoice of that chain
};
using LapsedClaims = std::map<size_t, LapsedClaim>; // by chain

// Lowers `revenue`, which holds the totals, by what invoices replace and deduct.
LapsedClaims take_back_revenue(InvoiceWorths& worths, const ChainSource& source, const BookedTakings& booked);

}
