/*
 * Works out in signed cents what documents ask for, so that payments can be set against them.
 * AmountsDue::read takes a snapshot of invoices and receipts, and of() looks up single documents
 * in it.
 */
#include "finance/matching/amount_due.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_terms.h"
#include "finance/open_items/open_items.h"
#include "foundation/json_access.h"

#include <cmath>

namespace orvedo::finance {

// Only a null payable amount leads to the gross one; a stored 0 stays 0.
double receipt_amount(const Json& document)
{
    return number_at(document, get(document, "amount_payable").is_null() ? "amount_gross" : "amount_payable");
}

AmountDue receipt_due(const Json& document)
{
    // The sign is turned because money leaves the account: 119.00 gives -11900, a refund of -20.00
    // gives 2000. Rounding matters, as 19.99 * 100 lies just below 1999.
    const auto cents = -std::llround(receipt_amount(document) * 100);
    return {cents, currency_or_euro(text_at(document, "currency")), cents != 0};
}

AmountsDue AmountsDue::read(const database::SQLiteStore& store, const sales::SalesRepository& repository)
{
    AmountsDue dues;
    const auto invoices = repository.list_invoices_for_archive_strict();
    const auto payments = read_invoice_payments(store, invoices);
    const auto linked = LinkedPayments::read(store, TARGET_TYPE_OUTGOING_INVOICE);
    for (const auto& invoice : invoices) {
        const auto& id = invoice.id;
        // at() throws for an unknown id, so the payments must be read from this same list of
        // invoices.
        const auto& payment = payments.at(id);
        const auto open = payment.open().to_cents();
        // Other documents may have settled a part of it: what is open counts, not what it asked for.
        dues.invoices_[id] = {linked.of(id, invoice.currency).cents + (payment.is_refund ? -open : open),
            currency_or_euro(invoice.currency)};
    }
    for (const Json& document : einvoice::IncomingDocuments(store).list_incoming_documents())
        dues.receipts_[text_at(document, "id")] = receipt_due(document);
    return dues;
}

std::optional<AmountDue> AmountsDue::of(const std::string& target_type, const std::string& target_id) const
{
    // Any type that is not an incoming one is looked up among the invoices.
    const auto& dues = is_incoming_bank_link_target_type(target_type) ? receipts_ : invoices_;
    const auto found = dues.find(target_id);
    return found == dues.end() ? std::nullopt : std::optional(found->second);
}

}
