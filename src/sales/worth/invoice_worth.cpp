/*
 * Puts a worth on every row in two passes. First each invoice gets what it claims and earns by
 * itself, then the chains are settled over these figures. The source with its chains, payments and
 * claims is read once and shared by all steps.
 */
#include "sales/worth/invoice_worth.h"

#include "sales/worth/deducted_revenue.h"
#include "sales/worth/preceding.h"
#include "sales/worth/used_credits.h"

namespace orvedo::sales {

namespace {

InvoiceWorths each_by_itself(const ChainSource& source)
{
    InvoiceWorths worths;
    worths.invoices.reserve(source.rows.size());
    for (size_t place = 0; place < source.rows.size(); ++place) {
        const auto& row = source.rows[place];
        const auto& invoice = source.chains.invoices[place];
        worths.invoices.push_back({.due = source.claims[place],
            .claim = source.claims[place],
            .revenue = signed_cents(row, row.gross),
            .replaced_by = invoice.replaced_by,
            .is_cancelled = invoice.is_cancelled});
    }
    // Only invoices that act on others have an effect; the rest keep false.
    for (const auto& effect : source.chains.effects)
        worths.invoices[effect.by].deducts_other_money = effect.deducts_other_money;
    return worths;
}

void settle_chains(std::vector<InvoiceWorth>& worths, const ChainSource& source, const LapsedClaims& lapsed)
{
    const auto& [rows, chains, received, claims, credits] = source;
    // Settles at the first invoice of a chain, once for all its members. An invoice without
    // followers, payments or credits keeps the figures it has: its claim is due and nothing is
    // paid.
    for (size_t place = 0; place < rows.size(); ++place)
        if (chains.chain_of(place) == place && !lapsed.contains(place)
            && (chains.followers.contains(place) || received.contains(rows[place].id)
                || credits.contains(place)))
            ChainAccount(source, place).settle(worths, 0);
    // Added after the loop, since the invoice that claims the money anew could belong to a chain
    // that is settled later in it.
    std::vector<std::pair<size_t, long long>> paid_elsewhere; // by the invoice that claims it anew
    for (const auto& [chain, claim] : lapsed)
        paid_elsewhere.emplace_back(ChainAccount(source, claim.claimed_by).asking(),
            ChainAccount(source, chain).settle(worths, claim.cents));
    for (const auto& [invoice, cents] : paid_elsewhere)
        worths[invoice].paid += cents;
}

}

InvoiceWorths read_invoice_worths(
    std::span<const ArchiveRow> invoices, const MoneyReceived& received, const BookedTakings& booked)
{
    auto source = read_chain_source(invoices, received);
    // Runs before the claims are copied into the worths.
    pay_with_credits(source);
    auto worths = each_by_itself(source);
    settle_chains(worths.invoices, source, take_back_revenue(worths, source, booked));
    return worths;
}

}
