#pragma once

#include "foundation/json.h"
#include "pdf/letter/letter_language.h"
#include "sales/worth/settlement.h"

#include <string>
#include <string_view>

// What a document says about payment.
namespace orvedo::pdf {

// The payment block with its payment means in words.
Json normalize_payment_for_template(const Json& payment);

// Puts the due date where the payment sentence leaves room for it: "{due}" or "Zahlung bis .".
std::string fill_payment_text(std::string text, const std::string& due_date);

// Says the program's own "Zahlbar innerhalb von 14 Tagen ohne Abzug." in other words, or in none: beside a
// direct debit it would ask for a transfer. What is due at once has its date.
std::string with_net_terms(const std::string& terms, const std::string& sentence);
// "netto 4.000,00, USt 760,00", as the law wants it of each down payment.
std::string named_vat(const sales::PaidAmounts& paid, const LetterLanguage& language);

// The settlement under the names by which templates know it.
Json settlement_context(const sales::Settlement& settlement);

// What the customer writes on his transfer: the typed text first, else the document's number. Paper and code
// name the same.
struct Remittance {
    std::string text;
    bool is_structured = false; // a creditor reference, "RF…"
};
Remittance remittance_of(const Json& document);

struct EpcQrContext {
    bool enabled = false;
    std::string data_uri; // a PNG image
};

// The payment code of an invoice or dunning letter for the amount that the letter asks for. Never throws:
// documents that ask for no transfer in euro have none.
EpcQrContext build_epc_qr_context(const Json& snapshot, std::string_view doc_type);

std::string mask_iban(std::string_view iban);

}
