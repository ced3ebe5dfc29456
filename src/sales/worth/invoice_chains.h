#pragma once

#include "sales/worth/archive_row.h"

#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

// Which issued invoices name each other, and which of them stand. No sums: those are in `invoice_worth.h`.
namespace orvedo::sales {

// An invoice and all that name it.
struct ChainedInvoice {
    size_t chain = 0; // place of the first invoice of its chain: its own when it names none
    std::string_view day; // of the row, but never before what it names
    std::optional<size_t> replaced_by;
    bool is_cancelled = false;
};

// A down payment that was taken off, or given back: below zero.
struct InvoiceDeduction {
    size_t from = 0; // place of the invoice that asked for it
    long long gross = 0; // cents
    double tax_rate = 0.0; // that the row names
};

// What an invoice does to others.
struct InvoiceEffect {
    size_t by = 0;
    std::vector<size_t> replaces = {};
    std::vector<InvoiceDeduction> deducts = {};
    std::vector<InvoiceDeduction> credits = {}; // money that the customer had to get, and has paid it with
    bool deducts_other_money = false; // a payment for which no issued invoice asked
};

struct InvoiceChains {
    std::vector<ChainedInvoice> invoices; // in the order of the rows
    std::vector<InvoiceEffect> effects; // what is named before what names it, otherwise the oldest first
    std::unordered_map<size_t, std::vector<size_t>> followers; // of the first invoice, in the same order

    // The first invoice of its chain.
    size_t chain_of(size_t place) const { return invoices[place].chain; }
    // Neither cancelled nor replaced.
    bool stands(size_t place) const;
    // The version of an invoice that stands, if any.
    size_t standing(size_t place) const;
    // The first invoice and its followers.
    std::vector<size_t> members(size_t chain) const;
};

// Only issued invoices act on others, and never across currencies.
InvoiceChains read_invoice_chains(std::span<const ArchiveRow> invoices);

}
