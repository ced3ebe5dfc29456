#pragma once

#include "foundation/json.h"

#include <optional>
#include <string>
#include <string_view>

// What a document says about payment.
namespace orvedo::pdf {

// The payment block with its payment means in words.
Json normalize_payment_for_template(const Json& payment);

// The due date of the payment, invoice or document block, as stored; empty when there is none.
std::string resolve_due_date(const Json& snapshot);
// Puts the due date where the payment sentence leaves room for it: "{due}" or "Zahlung bis .".
std::string fill_payment_text(std::string text, const std::string& due_date);

// Prepayment rows, made complete, and what remains to be paid after them: the `settlement_` keys.
Json build_prepayment_settlement_context(
    const Json& prepayments, const Json& amounts, const std::string& currency);

// What the customer still has to pay; nothing when the document holds no total.
std::optional<double> resolve_payment_due_amount(
    const Json& snapshot, const Json& amounts, const Json& settlement);

// What is to be paid, or paid back when the document's balance is below zero.
struct PaymentBalance {
    std::optional<double> balance;
    std::optional<double> due_amount; // never negative for a refund
    bool is_refund = false;

    double refund_amount() const { return is_refund ? *due_amount : 0.0; }
    std::optional<double> amount_for_qr() const { return is_refund ? 0.0 : due_amount; }
};

PaymentBalance resolve_payment_balance(const Json& snapshot, const Json& amounts, const Json& settlement);

struct EpcQrContext {
    bool enabled = false;
    std::string data_uri; // a PNG image
};

// The payment code of an invoice or dunning letter for the amount that the letter asks for. Never throws:
// documents that ask for no transfer in euro have none.
EpcQrContext build_epc_qr_context(const Json& snapshot, std::string_view doc_type);

std::string mask_iban(std::string_view iban);

}
