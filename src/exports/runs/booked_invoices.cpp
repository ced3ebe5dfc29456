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

void add(std::vector<RateAmount>& sums, const std::vector<RateAmount>& amounts, int sign)
{
    for (const auto& amount : amounts) {
        auto sum = std::ranges::find(sums, amount.vat_rate, &RateAmount::vat_rate);
        if (sum == sums.end())
            sum = sums.insert(sum, {amount.vat_rate, {}, {}, {}});
        add(*sum, amount, sign);
    }
}

// As much of the amounts as the gross sum asks for, first at the rate that the deduction names.
std::vector<RateAmount> part_of(std::vector<RateAmount> amounts, Decimal gross, const std::string& rate)
{
    RateAmount all;
    for (const auto& each : amounts)
        add(all, each);
    if (gross + Decimal::from_cents(2) >= all.gross) // an invoice's rates may miss its total by that
        return amounts;
    std::ranges::stable_partition(amounts, [&](const RateAmount& each) { return each.vat_rate == rate; });
    std::vector<RateAmount> part;
    for (const auto& each : amounts) {
        if (each.gross <= Decimal())
            continue;
        if (gross < each.gross) {
            const auto hundred = Decimal(100);
            const auto net = (gross * hundred).divided_by(hundred + *Decimal::parse(each.vat_rate), 2);
            part.push_back({each.vat_rate, net, gross - net, gross});
            break;
        }
        part.push_back(each);
        gross -= each.gross;
    }
    return part;
}

}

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
    worths_ = read_booked_revenue(all, sales::read_money_received(store, all), read_booked_takings(store));
    for (size_t place = 0; place < all.size(); ++place)
        places_.emplace(all[place].id, place);
    for (size_t entry = 0; entry < worths_.taken.size(); ++entry) {
        const auto& taken = worths_.taken[entry];
        taken_by_[taken.by].push_back(entry);
        if (!taken.whole)
            deducted_from_[taken.account].push_back(entry);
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
    if (!all_[place].deducted.empty())
        booked.taken_back.emplace();
    for (const auto entry : taken_by_[place]) {
        const auto& taken = worths_.taken[entry];
        if (booked.taken_back && !taken.whole)
            booked.taken_back->push_back({all_[taken.from].id, taken.gross, taken.tax_rate});
        const auto& number = all_[taken.from].number;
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
    if (const auto known = taken_rates_.find(entry); known != taken_rates_.end())
        return known->second;
    const auto& taken = worths_.taken[entry];
    auto rates = amounts_of(taken.from).rates;
    if (!taken.whole) {
        std::vector<RateAmount> before;
        for (const auto earlier : deducted_from_[taken.account])
            if (earlier < entry)
                add(before, taken_rates(earlier), 1);
        const auto rate = vat_rate_key(Decimal::from_double(taken.tax_rate));
        if (taken.gross < 0) {
            rates.clear();
            add(rates, part_of(std::move(before), Decimal::from_cents(-taken.gross), rate), -1);
        } else {
            add(rates, before, -1);
            rates = part_of(std::move(rates), Decimal::from_cents(taken.gross), rate);
        }
    }
    return taken_rates_.emplace(entry, std::move(rates)).first->second;
}

const BookedAmounts& BookedInvoices::amounts_of(size_t place)
{
    const auto [known, is_new] = amounts_.try_emplace(place);
    if (is_new)
        sales::read_documents(*job_.source.documents, sales::DocumentType::INVOICE, {all_[place].id},
            [&](const std::string& id, const Json& snapshot) {
                known->second = read_booked_amounts(snapshot, id);
            });
    return known->second;
}

}
