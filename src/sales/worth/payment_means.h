#pragma once

#include "sales/worth/settlement.h"

#include <string>
#include <string_view>

// What a document says about how it is paid, as its letter and its e-invoice read it.
namespace orvedo::sales {

// The code of UNTDID 4461 for a code, an entry of the list ("58 - SEPA-Überweisung") or words that mean one,
// such as "bar" or "PayPal". Any other text stays as it is.
std::string payment_means_code(std::string_view text);
// That of a document. What stands beside its code counts only where the code itself means nothing.
std::string document_payment_means(const Json& document);

enum class PaymentWay {
    transfer, // the customer needs an account
    direct_debit,
    card,
    agreed, // cash, cheque, an online service …
};

PaymentWay payment_way(std::string_view code);

// "SEPA-Überweisung", "BANK_TRANSFER": says nothing where a transfer is asked for, and is wrong elsewhere.
bool is_plain_transfer(std::string_view text);

// Which text of the catalogue says that the customer of an invoice pays nothing, and why; empty where he has
// to.
std::string_view nothing_to_pay(const Json& invoice);

// Whether the whole sale was paid at once, as at a counter: no invoice had asked for the money, whose VAT
// this one would have to name.
bool pays_the_sale(const Json& invoice, const Prepayment& payment);

}
