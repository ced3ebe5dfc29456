#pragma once

#include "sales/worth/invoice_chains.h"
#include "sales/worth/invoice_worth.h"

#include <string_view>

namespace orvedo::sales {

// What all chains are reckoned from.
struct ChainSource {
    std::span<const ArchiveRow> rows;
    InvoiceChains chains;
    const MoneyReceived& received;
    std::vector<long long> claims; // of each invoice by itself, in cents
    std::unordered_map<size_t, long long> credits = {}; // with which others were paid, by whose they were

    // Of an invoice that may be dated back.
    std::string_view written_on(size_t place) const;
};
ChainSource read_chain_source(std::span<const ArchiveRow> invoices, const MoneyReceived& received);

// On any invoice of a chain, at the end of that day.
long long received_until(const ChainSource& source, size_t chain, std::string_view day);

// What the invoices of one chain ask for, and what was paid on them, in cents.
class ChainAccount {
public:
    ChainAccount(const ChainSource& source, size_t chain);

    // At the end of that day.
    long long asked_on(std::string_view day) const;
    long long unpaid_on(std::string_view day) const;
    // The invoice that asks for what is left: the first that stands.
    size_t asking() const;
    // Sets claims and payments off. `lapsed` is claimed elsewhere; returns what was paid of it all the same.
    long long settle(std::vector<InvoiceWorth>& worths, long long lapsed) const;

private:
    struct ChainPayment {
        size_t invoice;
        std::string_view day;
        long long cents;
        bool settles;
    };

    std::string_view day_of(size_t place) const { return source_.chains.invoices[place].day; }
    void receive(ChainPayment payment);
    void take_last_along(ChainPayment& payment);
    void give_back_credit(size_t invoice, long long cents);
    void take_equal(const ChainPayment& part);
    bool may_be_of(const ChainPayment& payment, size_t invoice) const;
    bool is_credit(long long cents) const;
    long long worth_of(const ChainPayment& payment) const;
    long long paid_until(std::string_view day) const;
    // `due` is without what has lapsed.
    long long cash_discount(long long due, long long lapsed = 0) const;
    long long missing_of(
        const CashDiscount& discount, std::string_view last_day, long long due, long long lapsed) const;
    void give_back(std::vector<InvoiceWorth>& worths, InvoiceWorth& sum) const;

    const ChainSource& source_;
    std::vector<size_t> members_; // oldest first
    std::vector<ChainPayment> payments_; // by day, less what went back
    std::vector<ChainPayment> unknown_parts_; // that went back, but never came
    long long bank_fees_ = 0;
};

}
