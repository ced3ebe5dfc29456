/*
 * Translates what a document says about payment into a code, sorts codes into ways to pay, and
 * picks the text for an invoice on which the customer owes nothing. `known_code` does the reading
 * for single texts and for whole documents alike. The last two functions judge the amounts
 * instead, through `settle` and the kind of the invoice.
 */
#include "sales/worth/payment_means.h"

#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/matching.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/invoice_kind.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// Entries with blanks around them match whole words only, as the text is padded with blanks before
// the search: " bar " is found in "bar", but not in "barcode".
struct Word {
    std::string_view text;
    const char* code;
};

// What people type and older documents hold, in lower case. The first one that a text contains counts, so
// "SEPA-Lastschrift" stands before "Lastschrift" and "SEPA".
constexpr Word WORDS[] = {{"sepa-lastschrift", "59"}, {"sepa lastschrift", "59"}, {"sepa direct debit", "59"},
    {"sepa debit", "59"}, {"lastschrift", "49"}, {"direct debit", "49"}, {"einzug", "49"},
    {"kreditkarte", "54"}, {"credit card", "54"}, {"debitkarte", "55"}, {"debit card", "55"},
    {"ec-karte", "55"}, {"karte", "48"}, {"card", "48"}, {"paypal", "68"}, {"online-bezahldienst", "68"},
    {"abbuchung", "31"}, {"dauervereinbarung", "57"}, {"clearing", "97"}, {"verrechnung", "97"},
    {"scheck", "20"}, {"cheque", "20"}, {" check ", "20"}, {"barzahlung", "10"}, {" bar ", "10"},
    {" cash ", "10"}, {"sepa", "58"}, {"überweisung", "30"}, {"transfer", "30"}, {"vorkasse", "30"},
    {"gegenseitig vereinbart", "ZZZ"}};

constexpr std::string_view DIRECT_DEBITS[] = {"49", "59"};
constexpr std::string_view CARDS[] = {"48", "54", "55"};
// No code is in two of these lists. One that is in none of them, such as 30, 58 or ZZZ, counts as
// a transfer in `payment_way`, so a new code of another kind has to be entered here.
constexpr std::string_view AGREED[] = {"10", "20", "31", "57", "68", "97"};

// Compared as a whole with the result of `in_words`, so entries must be in lower case and have
// blanks instead of underscores. "BANK_TRANSFER" matches, a transfer with further words does not.
constexpr std::string_view PLAIN_TRANSFERS[]
    = {"überweisung", "sepa-überweisung", "sepa überweisung", "banküberweisung", "transfer", "bank transfer",
        "credit transfer", "sepa transfer", "sepa credit transfer", "payment method bank transfer"};

std::string in_words(std::string_view text)
{
    return to_lower(replace_all(trimmed(text), "_", " "));
}

bool is_code(const std::string& text)
{
    // One or two digits, or ZZZ. The caller passes upper case.
    return text == "ZZZ" || (!text.empty() && text.size() <= 2 && std::ranges::all_of(text, is_digit));
}

// Empty when the text means none.
std::string known_code(std::string_view text)
{
    // From the surest sign to the vaguest: a code in front, two digits in parentheses as in
    // "Überweisung (30)", a label of the list, and last a word somewhere in the text.
    const auto before_dash = code_before_dash(text);
    if (const auto code = to_upper(before_dash); is_code(code))
        return code;
    static const std::regex IN_PARENTHESES(R"(\((\d\d)\))");
    std::smatch found;
    // The match points into this string, which has to live until the digits are copied out.
    if (const std::string whole(text); finds(whole, found, IN_PARENTHESES))
        return found[1].str();
    for (const auto& means : PAYMENT_MEANS_LABELS_DE)
        if (equals_ignoring_case(before_dash, means.text))
            return means.key;
    const auto words = fmt::format(" {} ", in_words(before_dash));
    const auto word = std::ranges::find_if(
        WORDS, [&](const Word& entry) { return words.find(entry.text) != std::string::npos; });
    return word == std::end(WORDS) ? std::string() : word->code;
}

}

std::string payment_means_code(std::string_view text)
{
    return text_or(known_code(text), code_before_dash(text));
}

std::string document_payment_means(const Json& document)
{
    const auto code = text_at(document, "payment.means_code");
    // A code that means something wins over the text beside it. If neither does, what was written
    // as code is handed on.
    if (auto known = known_code(code); !known.empty())
        return known;
    return text_or(known_code(text_at(document, "payment.means_text")), code_before_dash(code));
}

PaymentWay payment_way(std::string_view code)
{
    if (std::ranges::count(DIRECT_DEBITS, code) > 0)
        return PaymentWay::direct_debit;
    if (std::ranges::count(CARDS, code) > 0)
        return PaymentWay::card;
    return std::ranges::count(AGREED, code) > 0 ? PaymentWay::agreed : PaymentWay::transfer;
}

bool is_plain_transfer(std::string_view text)
{
    return std::ranges::count(PLAIN_TRANSFERS, in_words(text)) > 0;
}

std::string_view nothing_to_pay(const Json& invoice)
{
    const auto kind = resolve_invoice_kind(invoice);
    const bool cancels = kind.variant == "CANCELLATION_INVOICE";
    const auto settlement = settle(invoice);
    // A remainder of a cent counts as paid, so it does not ask for money.
    auto due = settlement.is_paid() ? Decimal() : settlement.amount_due().rounded();
    // From here on a positive sum is owed by the customer. A cancellation that restores a credit
    // and is written as -119.00 becomes 119.00, and the answer is empty: he has to pay.
    if (cancels && counts_turned(invoice, settlement.total))
        due = -due;
    // Nobody knows here what was paid of the invoice, or paid out when it was below the down payments.
    if (cancels && text_at(invoice, PrecedingEffect::PATH) != PrecedingEffect::RESTORES)
        return due > Decimal() ? "PAYMENT_REFUND_CANCELLED" : "PAYMENT_CANCELLED";
    // Whoever loses a credit owes the money again, however the credit was written.
    if (due.is_negative() || (kind.is_credit_note && !cancels))
        return trimmed_at(invoice, "buyer.bank_iban").empty() ? "PAYMENT_REFUND" : "PAYMENT_REFUND_TRANSFER";
    // Refunds have left above, so what remains here is money that the customer owes.
    if (!due.is_zero())
        return {};
    // Nothing to charge at all differs from a sum that payments have covered.
    return settlement.total.is_zero() ? "PAYMENT_NOTHING_DUE" : "PAYMENT_SETTLED";
}

bool pays_the_sale(const Json& invoice, const Prepayment& payment)
{
    const auto variant = resolve_invoice_kind(invoice).variant;
    const bool cancels = variant == "CANCELLATION_INVOICE";
    // A cancellation repeats what was paid on the day of its invoice.
    const auto sold = cancels ? trimmed_at(invoice, "invoice.preceding_date") : document_date(invoice);
    // A date that cannot be read does not speak against the sale, and neither does a payment on
    // the same day: only an earlier one came before.
    const auto paid = parse_date(payment.date), issued = parse_date(sold);
    const bool came_before = paid && issued && *paid < *issued;
    // Any digit is taken for part of an invoice number: "Bar bezahlt" passes, "RE-2026-0001" does
    // not.
    const bool names_invoice
        = std::ranges::any_of(payment.invoice_reference + payment.reference + payment.description, is_digit);
    return (variant == "STANDARD" || cancels) && !came_before && !names_invoice && settle(invoice).is_paid();
}

}
