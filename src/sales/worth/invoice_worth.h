#pragma once

#include "sales/worth/archive_row.h"

#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

// What every invoice is worth after those that name it: the one answer for open items, reminders, revenue,
// lists and bookings.
//
// An invoice and all that name it are one chain. Credit notes and cancellations lower it, the cancellation of
// a credit note raises it again, a difference changes it, and a complete correction stands in its place. What
// the chain asks for and what was paid on any of its invoices are set off, until only one sum is left, owed
// by the customer or to be given back. So it makes no difference in which order things were issued and paid.
//
// A final invoice deducts down payments that other invoices asked for. The books hold the whole sum of each
// document, so it takes back what its rows deduct, and what nobody had paid by then, since it claims that
// anew. Who cancels or replaces it gives that back. Money that a customer had to get, and that the next
// invoice deducts, has gone back to him.
namespace orvedo::sales {

struct InvoiceWorth {
    // In cents, after prepayments and all that was set off. `paid` is what has moved for it.
    // Below zero: money for the customer, of which `paid` (below zero too) has gone back to him.
    long long due = 0;
    long long paid = 0;
    long long bank_fees = 0; // of returned payments, which `due` contains
    long long claim = 0; // of this document alone, before credit notes and corrections
    long long revenue = 0; // gross; what the books gain by this document alone
    std::optional<size_t> replaced_by; // place of the correction that stands for it
    bool is_cancelled = false;
    bool deducts_other_money = false; // a payment for which no issued invoice asked

    long long open() const { return due - paid; }
};

// Revenue of one invoice that another one takes back, in the order in which it happens.
struct RevenueTaken {
    size_t by = 0;
    size_t from = 0;
    size_t chain = 0; // place of the first invoice of the chain to which `from` belongs
    long long gross = 0; // cents; below zero where it is given back
    double tax_rate = 0.0; // that the deduction names
    bool whole = false; // all of it, since `by` stands in its place
};

struct InvoiceWorths {
    std::vector<InvoiceWorth> invoices; // in the order of the rows
    std::vector<RevenueTaken> taken;
};

struct Payment {
    std::string day; // 2026-01-31
    long long cents = 0; // below zero when it went to the customer
    bool settles = false; // in another currency: worth what was open
    bool reopens = false; // it went back after the invoice was archived
};
using MoneyReceived = std::unordered_map<std::string, std::vector<Payment>>; // by document id

// Revenue that an invoice took back, or gave back, when it went into the books.
struct BookedTaking {
    std::string from; // document id
    long long gross = 0; // cents; below zero where it was given back
    double tax_rate = 0.0;
    bool whole = false;

    bool operator==(const BookedTaking&) const = default;
};
// By the document id of each invoice in the books; unset where nothing was noted.
using BookedTakings = std::unordered_map<std::string, std::optional<std::vector<BookedTaking>>>;

// Hand in all stored invoices, not those of a period. What is in the books stays there, whatever has become
// known since: the next invoice of the chain makes up for it.
InvoiceWorths read_invoice_worths(
    std::span<const ArchiveRow> invoices, const MoneyReceived& received, const BookedTakings& booked = {});

}
