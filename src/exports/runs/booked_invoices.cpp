/*
 * Works out what an invoice adds to the books once the revenue it takes back from others is
 * deducted. The constructor loads the worths and indexes which takings belong to which invoice and
 * chain. Then read hands out one snapshot after another with its amounts and its deductions per
 * VAT rate. Amounts of the invoices taken from are read on demand and kept, as are the splits of a
 * chain. The job and the rows must outlive the object, which holds only a reference and views.
 */
#include "exports/runs/booked_invoices.h"

#include "exports/runs/handed_over.h"
#include "sales/document/lifecycle.h"
#include "sales/store/document_reader.h"
#include "sales/store/invoice_claims.h"

#include <algorithm>

namespace orvedo::exports {

namespace {

void add(RateAmount& sum, const RateAmount& amount, int sign = 1)
{
    sum.net += Decimal(sign) * amount.net;
    sum.tax += Decimal(sign) * amount.tax;
    sum.gross += Decimal(sign) * amount.gross;
}

// Merges by rate and untaxed category together. A sign of 0 changes no sum but still enters the
// missing rates with zero amounts.
void add(std::vector<RateAmount>& sums, const std::vector<RateAmount>& amounts, int sign)
{
    for (const auto& amount : amounts) {
        auto sum = std::ranges::find_if(sums, [&](const RateAmount& each) {
            return each.vat_rate == amount.vat_rate && each.untaxed == amount.untaxed;
        });
        if (sum == sums.end())
            sum = sums.insert(sum, {amount.vat_rate, {}, {}, {}, amount.untaxed});
        add(*sum, amount, sign);
    }
}

// Gross 119.00 at 19.0 gives net 100.00 and tax 19.00. Tax is the remainder, so net and tax add up
// to the gross exactly. The rate has to be a key that parses.
RateAmount taxed_like(const RateAmount& other, Decimal gross)
{
    const auto hundred = Decimal(100);
    const auto net = (gross * hundred).divided_by(hundred + *Decimal::parse(other.vat_rate), 2);
    return {other.vat_rate, net, gross - net, gross, other.untaxed};
}

// As much of the amounts as the gross sum asks for, first at the rate that the deduction names. All of them
// go as they stand; a part takes nothing from the rates below zero. What is asked for beyond them has the
// first rate.
std::vector<RateAmount> part_of(std::vector<RateAmount> amounts, Decimal gross, const std::string& rate)
{
    std::ranges::stable_partition(amounts, [&](const RateAmount& each) { return each.vat_rate == rate; });
    // Chosen before the zero amounts are erased, so that a rate already used up can still take
    // what is asked for beyond the rest.
    const auto first = amounts.empty() ? RateAmount{.vat_rate = rate} : amounts.front();
    std::erase_if(amounts, [](const RateAmount& each) { return each.gross.is_zero(); });
    RateAmount all;
    for (const auto& each : amounts)
        add(all, each);
    const auto rounding = Decimal::from_cents(2); // by which an invoice's rates may miss its total
    const auto beyond = gross - all.gross;
    // With 119.00 left, asking for 118.99 takes all 119.00, and asking for 119.05 adds 0.05 at the
    // first rate. Without any amounts even a cent or two is entered, as there is nothing else to
    // carry it.
    if (beyond + rounding >= Decimal()) {
        if (beyond > rounding || amounts.empty())
            add(amounts, {taxed_like(first, beyond)}, 1);
        return amounts;
    }
    std::vector<RateAmount> part;
    // Asking for 150.00 from 119.00 at 19.0 and 107.00 at 7.0 takes the first whole and 31.00 of
    // the second, which is 28.97 net and 2.03 tax.
    for (const auto& each : amounts) {
        if (each.gross.is_negative())
            continue;
        part.push_back(gross < each.gross ? taxed_like(each, gross) : each);
        gross -= part.back().gross;
        if (gross.is_zero())
            break;
    }
    return part;
}

}

// Deductions already carry their sign, so they are added here too. The rate of the result stays
// empty because it spans several.
RateAmount BookedInvoice::sum() const
{
    RateAmount sum;
    for (const auto& each : amounts.rates)
        add(sum, each);
    for (const auto& deduction : deductions)
        for (const auto& each : deduction.rates)
            add(sum, each);
    return sum;
}

BookedInvoices::BookedInvoices(const ExportJob& job, std::span<const sales::ArchiveRow> all)
    : job_(job), all_(all)
{
    if (all.empty())
        return;
    const auto& store = *job.source.store;
    worths_ = read_invoice_worths(all, sales::read_money_received(store, all), read_booked_takings(store));
    for (size_t place = 0; place < all.size(); ++place)
        places_.emplace(all[place].id, place);
    // Entries keep their order within a chain, which split_by_rate relies on. Whole takings stay
    // out of the chains, since they need no split.
    for (size_t entry = 0; entry < worths_.taken.size(); ++entry) {
        const auto& taken = worths_.taken[entry];
        taken_by_[taken.by].push_back(entry);
        if (!taken.whole)
            deducted_from_[taken.chain].push_back(entry);
    }
}

void BookedInvoices::read(const std::vector<std::string>& ids, const Use& use)
{
    size_t done = 0;
    sales::read_documents(*job_.source.documents, sales::DocumentType::INVOICE, ids,
        [&](const std::string& id, const Json& snapshot) {
            job_.report("Rechnungen werden gelesen", done++, ids.size());
            BookedInvoice booked;
            booked.amounts = read_booked_amounts(snapshot, id);
            if (const auto place = places_.find(id); place != places_.end())
                add_deductions(booked, place->second);
            use(id, snapshot, booked);
        });
}

Decimal BookedInvoices::revenue(const std::string& id) const
{
    const auto place = places_.find(id);
    return place != places_.end() && sales::is_issued(all_[place->second].status)
        ? Decimal::from_cents(worths_.invoices[place->second].revenue)
        : Decimal();
}

void BookedInvoices::add_deductions(BookedInvoice& booked, size_t place)
{
    booked.has_payment_without_invoice = worths_.invoices[place].deducts_other_money;
    for (const auto entry : taken_by_[place]) {
        const auto& taken = worths_.taken[entry];
        booked.taken_back.push_back({all_[taken.from].id, taken.gross, taken.tax_rate, taken.whole});
        const auto& number = all_[taken.from].number;
        // Several takings from one invoice become one deduction, unless they differ in replacing
        // it. The blockers of that invoice are copied only when the deduction is new, so they
        // appear once.
        auto deduction = std::ranges::find_if(booked.deductions, [&](const Deduction& each) {
            return each.invoice_number == number && each.replaces == taken.whole;
        });
        if (deduction == booked.deductions.end()) {
            deduction = booked.deductions.insert(deduction, {number, {}, taken.whole});
            const auto& blockers = amounts_of(taken.from).blockers;
            booked.amounts.blockers.insert(booked.amounts.blockers.end(), blockers.begin(), blockers.end());
        }
        add(deduction->rates, taken_rates(entry), -1);
    }
}

// Below zero where revenue is given back.
const std::vector<RateAmount>& BookedInvoices::taken_rates(size_t entry)
{
    const auto& taken = worths_.taken[entry];
    if (taken.whole)
        return amounts_of(taken.from).rates;
    // The first request splits the whole chain, because a share depends on the entries before it.
    if (!taken_rates_.contains(entry))
        split_by_rate(deducted_from_.at(taken.chain));
    return taken_rates_.at(entry);
}

// All that was taken of one chain: each entry leaves less to the next.
void BookedInvoices::split_by_rate(const std::vector<size_t>& entries)
{
    // What the chain has taken so far. From 119.00 at 19.0 and 107.00 at 7.0, a first taking of
    // 119.00 leaves only the 7.0 part to the next. A negative entry gives back out of this sum,
    // not out of what is left, and lowers it for those that follow.
    std::vector<RateAmount> before;
    for (const auto entry : entries) {
        const auto& taken = worths_.taken[entry];
        const auto rate = vat_rate_key(Decimal::from_double(taken.tax_rate));
        auto left = amounts_of(taken.from).rates;
        add(before, left, 0); // so that all rates are known
        add(left, before, -1);
        auto& rates = taken_rates_[entry];
        if (taken.gross < 0)
            add(rates, part_of(before, Decimal::from_cents(-taken.gross), rate), -1);
        else
            rates = part_of(std::move(left), Decimal::from_cents(taken.gross), rate);
        add(before, rates, 1);
    }
}

const BookedAmounts& BookedInvoices::amounts_of(size_t place)
{
    // The entry is made before the read, so an invoice that yields no snapshot stays known with
    // empty amounts. References into the map remain valid when it grows.
    const auto [known, is_new] = amounts_.try_emplace(place);
    if (is_new)
        sales::read_documents(*job_.source.documents, sales::DocumentType::INVOICE, {all_[place].id},
            [&](const std::string& id, const Json& snapshot) {
                known->second = read_booked_amounts(snapshot, id);
            });
    return known->second;
}

}
