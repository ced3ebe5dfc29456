#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"

#include <optional>
#include <string>
#include <vector>

namespace orvedo::sales {

struct PaidAmounts {
    Decimal net;
    Decimal tax;
    Decimal gross;
};

// What was paid, in whole cents, so that an invoice adds up. An entered gross amount stands when it differs
// from net and tax only by their rounding.
PaidAmounts in_cents(const PaidAmounts& computed, const Decimal& entered_gross);

// Money received before the invoice, with what its row leaves open worked out.
struct Prepayment {
    std::string description;
    std::string reference;
    std::string invoice_reference; // the invoice that asked for it
    std::string date;
    std::string currency;
    Decimal tax_rate;
    PaidAmounts paid;
};

// What was settled of an invoice when this one took its place or brought it back, in the sign of the
// document. Letter and e-invoice say it as it was on that day; the books hold the payments themselves.
struct SettledBefore {
    static constexpr const char* PATH = "invoice.settled_before";

    Decimal paid; // below zero when the customer got more back
    Decimal credited; // by credit notes and discounts

    Decimal sum() const { return paid + credited; }
};

// What a document asks for: the one answer for letter, payment code, e-invoice, lists and open items.
struct Settlement {
    std::string currency = "EUR";
    Decimal total; // gross, before prepayments
    std::vector<Prepayment> prepayments; // never those of an offer: they are a plan
    PaidAmounts paid;
    bool gives_back = false; // a refund below zero: what was paid brings it closer to nothing, too
    SettledBefore before;
    std::optional<Decimal> due; // below zero when money is to be paid back; unset without any total

    bool is_refund() const { return due && due->is_negative(); }
    Decimal amount_due() const { return due.value_or(Decimal()); }
    // Prices without VAT may miss the round sum that was paid by a cent. Nobody pays that, or gets it back.
    bool is_paid() const;
    // For the books: with what was settled before.
    Decimal claim() const { return (is_paid() ? Decimal() : amount_due()) + before.sum(); }
};

Settlement settle(const Json& document);

Prepayment read_prepayment(const Json& row, const std::string& document_currency);

}
