#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"
#include "sales/document/archive_row.h"

#include <string>
#include <vector>

// What an invoice adds to the books: the one answer for the booking batch and for every sum in a list.
namespace orvedo::exports {

// What the tax adviser's software would not take, or what the user should know of.
struct DatevIssue {
    std::string code;
    std::string message; // German
    std::string field_path;

    bool operator==(const DatevIssue&) const = default;
};

struct RateAmount {
    std::string vat_rate; // "19.0"
    Decimal net;
    Decimal tax;
    Decimal gross;

    bool operator==(const RateAmount&) const = default;
};

// Names the invoice that asked for a down payment. Some people enter a count there, and the invoice's number
// as the payment's reference.
struct DeductedInvoice {
    std::string number;
    std::string reference;

    bool operator==(const DeductedInvoice&) const = default;
};

struct BookedAmounts {
    std::vector<RateAmount> rates; // below zero where revenue is taken back
    Decimal total; // gross
    std::string variant; // "STANDARD", "CORRECTION_INVOICE", …
    bool is_small_business = false;
    // Invoices whose revenue this one contains once more: those that asked for the down payments on it.
    std::vector<DeductedInvoice> deducted_invoices;
    int payments_without_invoice = 0;
    std::vector<DatevIssue> blockers; // with any of them the amounts are empty
};

// `name` stands for the invoice in messages.
BookedAmounts read_booked_amounts(const Json& invoice, const std::string& name);

// Money goes back to the customer: a credit note or a cancellation, however it is written.
bool takes_revenue_back(const std::string& type_code, const std::string& variant);

// An amount of a listed invoice with the sign that it has in the books.
double signed_amount(const sales::ArchiveRow& invoice, double amount);

// "19.0" for 19, 19.00 and "19 %".
std::string vat_rate_key(const Decimal& rate);

// Sent to the customer, whatever became of it since.
bool is_issued(const std::string& status);

}
