/*
 * Works out what is still due on a document from its total, its prepayments and what was settled
 * before. Each prepayment is read on its own: missing amounts are completed from those given, then
 * brought to whole cents. `settle` adds them up and chooses the direction in which they count.
 */
#include "sales/worth/settlement.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/document/stored_number.h"
#include "sales/worth/preceding.h"

#include <cstdlib>

namespace orvedo::sales {

namespace {

constexpr int EXACT = 12; // decimals, before amounts become cents

Decimal absolute(const Decimal& number)
{
    return number.is_negative() ? -number : number;
}

bool is_nearly(const Decimal& a, const Decimal& b)
{
    // Less than a cent apart; a full cent is a difference.
    return absolute(a - b) < Decimal::from_cents(1);
}

Decimal positive_at(const Json& row, std::string_view key)
{
    // The written sign is dropped, and a missing or unreadable amount is zero.
    return absolute(stored_number(get(row, key)).value_or(Decimal()));
}

// Works out what a row leaves open. A rate settles the rest.
void complete(PaidAmounts& paid, const Decimal& rate)
{
    // Net and rate come first and overwrite tax and gross: 100.00 at 19 gives 19.00 and 119.00.
    // With gross and rate alone, 119.00 leads back to 100.00. A gross without net and rate stays
    // alone, with net and tax at zero.
    auto& [net, tax, gross] = paid;
    if (!net.is_zero() && !rate.is_zero()) {
        tax = net.percent(rate);
        gross = net + tax;
    } else if (!gross.is_zero() && !rate.is_zero()) {
        net = (gross * Decimal(100)).divided_by(Decimal(100) + rate, EXACT);
        tax = gross - net;
    } else if (!net.is_zero() && gross.is_zero()) {
        gross = net + tax;
    } else if (!gross.is_zero() && !net.is_zero() && tax.is_zero()) {
        tax = gross - net;
    }
}

std::optional<Decimal> first_amount(const Json& amounts, std::initializer_list<std::string_view> keys)
{
    // The order of the keys is the order of preference. A stored zero counts as found.
    for (const auto key : keys)
        if (const auto number = stored_number(get(amounts, key)))
            return number;
    return std::nullopt;
}

SettledBefore noted_before(const Json& document)
{
    const auto& noted = object_at(document, SettledBefore::PATH);
    const auto amount = [&](const char* key) { return stored_number(get(noted, key)).value_or(Decimal()); };
    return {amount("paid"), amount("credited")};
}

bool takes_prepayments(const Json& document)
{
    return document_type(document) != DocumentType::OFFER
        && object_at(document, "dunning").empty(); // its total is what is still open
}

bool is_credit(const Json& document)
{
    const auto kind = resolve_invoice_kind(document);
    return kind.is_credit_note || kind.variant == "CANCELLATION_INVOICE";
}

}

bool Settlement::is_paid() const
{
    // Due must differ from the total, so an invoice over nothing is not called paid. A cent left
    // over by rounding is accepted.
    return due && *due != total && std::abs(due->to_cents()) <= 1;
}

PaidAmounts in_cents(const PaidAmounts& computed, const Decimal& entered_gross)
{
    // Net 84.04 at 19 gives 100.0076, which would round to 100.01. If 100.00 was entered, it is
    // less than a cent away and stays.
    const bool stands = !entered_gross.is_zero() && is_nearly(entered_gross, computed.gross);
    const auto gross = (stands ? entered_gross : computed.gross).rounded();
    const auto net = computed.net.rounded();
    // Tax is the difference, so net and tax make up the gross: 100.00 - 84.04 = 15.96. Where only
    // a gross is known the parts do not add up, and the difference would turn all of it into tax.
    const bool adds_up = is_nearly(computed.net + computed.tax, computed.gross);
    return {net, adds_up ? gross - net : computed.tax.rounded(), gross};
}

Prepayment read_prepayment(const Json& row, const std::string& document_currency)
{
    Prepayment result;
    result.reference = trimmed_at(row, "reference");
    result.description = text_or(trimmed_at(row, "description"), result.reference);
    result.invoice_reference = trimmed_at(row, "invoice_reference");
    result.date = trimmed_at(row, "date");
    result.currency = text_or(trimmed_at(row, "currency"), document_currency);
    result.tax_rate = positive_at(row, "tax_rate");
    result.paid = {positive_at(row, "amount_net"), positive_at(row, "amount_tax"),
        positive_at(row, is_missing(row, "amount_gross") ? "amount" : "amount_gross")};
    // Kept before `complete`, which may overwrite the gross.
    const auto entered_gross = result.paid.gross;
    complete(result.paid, result.tax_rate);
    result.paid = in_cents(result.paid, entered_gross);
    return result;
}

Settlement settle(const Json& document)
{
    const auto& amounts = object_at(document, "amounts");
    Settlement result;
    result.currency = document_currency(document);
    result.total = first_amount(amounts, {"total_gross", "payable"}).value_or(Decimal());
    // For an offer or a reminder the list and the noted sums stay empty, so the stored due is
    // taken as it is.
    if (takes_prepayments(document)) {
        for (const auto& row : list_at(document, "prepayments"))
            if (row.is_object()) {
                const auto& paid
                    = result.prepayments.emplace_back(read_prepayment(row, result.currency)).paid;
                result.paid.net += paid.net;
                result.paid.tax += paid.tax;
                result.paid.gross += paid.gross;
            }
        result.before = noted_before(document);
    }
    // An invoice below zero refunds what was paid as well, and its cancellation claims that back.
    result.gives_back
        = result.total.is_negative() && is_credit(document) && !counts_turned(document, result.total);
    // Without prepayments the stored due counts, and stays unset if no amount can be read. With
    // them it is worked out: a total of 119.00 less 50.00 leaves 69.00, and a credit note written
    // as -119.00 comes to -69.00, since there the payment is added.
    result.due = result.prepayments.empty() ? first_amount(amounts, {"amount_due", "payable", "total_gross"})
        : result.gives_back                 ? result.total + result.paid.gross
                                            : result.total - result.paid.gross;
    // Taken off a stored due as well as a computed one.
    if (result.due)
        *result.due -= result.before.sum();
    return result;
}

}
