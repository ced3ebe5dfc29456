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
// The payment sentence with the due date in its place; `otherwise` decides what an empty text becomes.
enum class EmptySentence { stays_empty, names_due_date };
std::string fill_payment_text(std::string text, const std::string& due_date, EmptySentence otherwise);

// Prepayment rows, made complete, and what remains to be paid after them: the `settlement_` keys.
Json build_prepayment_settlement_context(
    const Json& prepayments, const Json& amounts, const std::string& currency);

// What the customer still has to pay; nothing when the document holds no total.
std::optional<double> resolve_payment_due_amount(
    const Json& snapshot, const Json& amounts, const Json& settlement);

struct EpcQrContext {
    bool enabled = false;
    std::string data_uri; // a PNG image
};

// The payment code of an invoice or dunning letter for the amount that the letter asks for. Never throws:
// documents that ask for no transfer in euro have none.
EpcQrContext build_epc_qr_context(const Json& snapshot, std::string_view doc_type);

std::string mask_iban(std::string_view iban);

}
