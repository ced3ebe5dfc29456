#pragma once

#include "database/store.h"
#include "foundation/decimal.h"
#include "foundation/time.h"
#include "parties/customer.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/invoice_worth.h"

#include <span>
#include <string>
#include <unordered_map>
#include <vector>

// Who still owes money: outgoing invoices beside what linked bank transactions have brought.
namespace orvedo::finance {

enum class PaymentStatus { open, partial, paid, overdue };
// "OPEN", "PARTIAL", "PAID" or "OVERDUE".
const char* payment_code(PaymentStatus status);

struct InvoicePayment {
    // What the invoice is worth after all that name it, and what has moved for it (`read_invoice_worths`).
    Decimal due;
    Decimal paid;
    PaymentStatus status = PaymentStatus::open;
    bool is_refund = false; // the customer gets it
    Decimal bank_fees; // of returned payments, which `due` contains
    bool is_cancelled = false; // by another invoice, or by the correction in its place
    bool is_reopened = false; // it was archived as paid, and the money went back since
    Decimal claim; // what the invoice itself asks for

    // Nothing once it counts as paid, though a cent may be missing.
    Decimal open() const { return status == PaymentStatus::paid ? Decimal() : due - paid; }
    bool is_partly_paid() const; // overdue or not
};
using InvoicePayments = std::unordered_map<std::string, InvoicePayment>; // by document id

// For every invoice handed in, whatever its status. Hand in all that are stored, since they settle each
// other. What was open when it was archived is never overdue.
InvoicePayments read_invoice_payments(const database::SQLiteStore& store,
    std::span<const sales::ArchiveRow> invoices, Date today = orvedo::today());
// As it stood on another day: with the invoices dated up to then, and `sales::read_money_received` up to
// then.
InvoicePayments read_invoice_payments(
    const sales::MoneyReceived& received, std::span<const sales::ArchiveRow> invoices, Date today);

struct OpenItem {
    std::string id;
    std::string number;
    std::string customer;
    std::string customer_number;
    std::string date;
    std::string due_date; // 2026-01-31, or empty
    std::string currency;
    InvoicePayment payment;
    bool is_draft = false; // nobody owes it yet: it belongs in no sum and is never overdue
    Decimal gross; // of the invoice itself
    std::vector<sales::CashDiscount> cash_discounts = {};

    bool is_overdue() const { return payment.status == PaymentStatus::overdue; }
};

struct OpenItemFilter {
    std::vector<PaymentStatus> status; // one of these; empty: any
    std::string search; // in number and customer
    std::string customer_number;
    bool closed = false; // those that archiving has closed, too
};

// Of all customers, whichever the filter names, among all invoices that are stored; they are used up.
std::vector<OpenItem> list_open_items(const database::SQLiteStore& store,
    std::vector<sales::ArchiveRow> invoices, const OpenItemFilter& filter, Date today);
std::vector<OpenItem> list_open_items(const sales::MoneyReceived& received,
    std::vector<sales::ArchiveRow> invoices, const OpenItemFilter& filter, Date today);

// Under which a customer's items count: his number, or his row where he has none.
std::string figures_key(const parties::Customer& customer);
// By item, the `figures_key` of whom its invoice means, whatever he is called today; its own number, if any,
// when he is not stored or several may be meant. Only invoices whose number does not tell it are read, and of
// those, when only one customer is looked for, the ones that may be his.
std::unordered_map<std::string, std::string> find_customers(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, std::span<const OpenItem> items,
    const std::string& wanted_number = {});

// Money that a customer has not got back yet.
struct OpenCredit {
    std::string number; // of the credit note, or of the invoice on which he has paid too much
    std::string currency;
    Decimal sum;
};

struct OpenItemsError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Invoices in DRAFT and FINAL, paid ones too, last change first. Archiving an invoice closes it, until the
// money with which it was paid goes back; what has to be refunded is nobody's debt.
class OpenItems {
public:
    OpenItems(const database::SQLiteStore& store, const sales::SalesRepository& repository)
        : store_(store), repository_(repository)
    {
    }

    // Throws OpenItemsError when the invoices cannot be read.
    std::vector<OpenItem> list(const OpenItemFilter& filter = {}, Date today = orvedo::today()) const;
    // As it stands now.
    std::optional<OpenItem> find(const std::string& id, Date today = orvedo::today()) const;
    // What its customer may have deducted from it, since no other paper sets it off.
    std::vector<OpenCredit> credits_beside(const OpenItem& item) const;
    // With `mapped_amount` and `link_created_at`, newest transaction first.
    database::Records linked_transactions(const std::string& id) const;

private:
    const database::SQLiteStore& store_;
    const sales::SalesRepository& repository_;
};

}
