#pragma once

#include "finance/dunning/dunning_cases.h"
#include "finance/open_items/open_items.h"

// What lists show of an invoice beside its own data: whether it is paid and dunned, in short codes.
namespace orvedo::finance {

struct InvoiceMark {
    PaymentStatus payment = PaymentStatus::open;
    bool is_cancelled = false; // or replaced by another invoice, whatever its own status says
    DunningState dunning;

    // In place of the invoice's own one, which stays as it is stored.
    std::string shown_status(const std::string& status) const;
    const char* payment_mark() const; // "PAID", "PART", "OVER", "OPEN" or "—"
    // "STOP", "D1" to "D3", "CLOSED" once it is paid; "—" when nobody was reminded.
    const char* dunning_code() const;
    // Stage by stage, blocked cases last.
    int dunning_order() const;
};
using InvoiceMarks = std::unordered_map<std::string, InvoiceMark>; // by document id

// Hand in all stored invoices, as for their payments. What cannot be read counts as open and not dunned: a
// list without marks is still a list.
InvoiceMarks read_invoice_marks(
    const database::SQLiteStore& store, std::span<const sales::ArchiveRow> invoices);

}
