/*
 * Works out what payments have brought for invoices and how much of a claim is already settled
 * when a correction takes it over. Linked payments are read from the bank side, sorted out by
 * currency and day, and turned into worths. For a correction, the invoices are valued with it as
 * the last element and, unless it restores a claim, once more without it, so positions in the list
 * must stay the same between the two.
 */
#include "sales/store/invoice_claims.h"

#include "finance/bank/allocations.h"
#include "finance/bank/bank_terms.h"
#include "finance/bank/negligible.h"
#include "sales/document/lifecycle.h"
#include "sales/worth/invoice_chains.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <cstdlib>

namespace orvedo::sales {

namespace {

// A part of a payment in another currency lowers nothing.
std::vector<Payment> payments_in(
    const std::string& currency, std::span<const finance::LinkedPayment> linked, std::string_view last_day)
{
    std::vector<Payment> payments;
    for (const auto& [paid_in, day, cents, is_whole, reopens] : linked) {
        const bool is_foreign = paid_in != finance::currency_or_euro(currency);
        // A whole payment in another currency passes, marked as foreign. Days are compared as
        // text, which works for 2026-01-31 but not for 31.01.2026; an empty last day sets no
        // limit.
        if ((last_day.empty() || day <= last_day) && (is_whole || !is_foreign))
            payments.push_back({day, cents, is_foreign, reopens});
    }
    return payments;
}

}

MoneyReceived read_money_received(
    const database::SQLiteStore& store, std::span<const ArchiveRow> invoices, std::string_view last_day)
{
    auto db = store.conn();
    return read_money_received(db, invoices, last_day);
}

MoneyReceived read_money_received(
    SQLite::Database& db, std::span<const ArchiveRow> invoices, std::string_view last_day)
{
    const auto linked = finance::LinkedPayments::read(db, finance::TARGET_TYPE_OUTGOING_INVOICE);
    MoneyReceived received;
    // An invoice with linked payments gets its entry even if the last day leaves none of them
    // over.
    for (const auto& row : invoices)
        if (const auto payments = linked.list(row.id); !payments.empty())
            received.emplace(row.id, payments_in(row.currency, payments, last_day));
    return received;
}

SettledBefore read_settled_before(SQLite::Database& db, std::vector<ArchiveRow> others, ArchiveRow correction)
{
    // A stored draft of the correction would be counted beside it, so it is taken out and only its
    // creation time is kept.
    if (const auto draft = std::ranges::find(others, correction.id, &ArchiveRow::id); draft != others.end()) {
        correction.created_at = draft->created_at;
        others.erase(draft);
    }
    correction.status = DocumentStatus::FINAL;
    const auto claim = signed_cents(correction, correction.claim);
    const bool restores = correction.preceding_effect == PrecedingEffect::RESTORES;
    if (restores && claim <= 0)
        return {};
    // It must be last: it is found by that place below, and removing it again leaves the other
    // places as they were.
    others.push_back(std::move(correction));
    const auto received = read_money_received(db, others);
    const auto worths = read_invoice_worths(others, received).invoices;
    // What a cancellation brings back is asked for by the invoice that stands again; a correction asks for
    // its own sum alone.
    const auto chains = read_invoice_chains(others);
    const auto members = chains.members(chains.chain_of(others.size() - 1));
    long long open = 0;
    long long paid = 0;
    for (const auto place : restores ? members : std::vector{others.size() - 1}) {
        open += worths[place].open() - worths[place].bank_fees; // which are no part of the invoice
        paid += worths[place].paid;
    }
    if (!restores) { // What goes back by a credit note only since then, no letter has promised yet.
        others.pop_back();
        const auto before = read_invoice_worths(others, received).invoices;
        const auto promised = [](const InvoiceWorth& worth) { return std::min(0LL, worth.open()); };
        // Counts only credit that has grown through the correction. From -20.00 to -50.00 open
        // goes down by 30.00; from -50.00 to -20.00 it stays. The correction itself has no worth
        // in `before` and is skipped.
        for (const auto place : members)
            if (place < before.size())
                open += std::min(0LL, promised(worths[place]) - promised(before[place]));
    }
    // The early return has ruled out a claim of zero or less, so the bounds are in order.
    if (restores)
        open = std::clamp(open, 0LL, claim);
    // Of a claim of 119.00 with 40.00 open, 79.00 is gone. If 50.00 was paid, the other 29.00 was
    // settled otherwise; if 100.00 was paid, only 79.00 counts. The bounds also hold for a
    // negative claim, where both parts are negative.
    const auto gone = claim - (finance::is_negligible(std::abs(open)) ? 0 : open);
    paid = std::clamp(paid, std::min(0LL, gone), std::max(0LL, gone));
    return {Decimal::from_cents(paid), Decimal::from_cents(gone - paid)};
}

}
