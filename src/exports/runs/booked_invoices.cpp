#include "exports/runs/booked_invoices.h"

#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/store/document_reader.h"

#include <set>

namespace orvedo::exports {

namespace {

void add(RateAmount& sum, const std::vector<RateAmount>& rates)
{
    for (const auto& each : rates) {
        sum.net += each.net;
        sum.tax += each.tax;
        sum.gross += each.gross;
    }
}

}

RateAmount BookedInvoice::sum() const
{
    RateAmount sum;
    add(sum, amounts.rates);
    for (const auto& deduction : deductions)
        add(sum, deduction.rates);
    return sum;
}

BookedInvoices::BookedInvoices(const ExportJob& job, std::span<const sales::ArchiveRow> all) : job_(job)
{
    for (const auto& row : all)
        by_number_.emplace(fold(row.number), &row);
}

void BookedInvoices::read(const std::vector<std::string>& ids, const Use& use)
{
    size_t done = 0;
    sales::read_documents(*job_.source.documents, sales::DocumentType::INVOICE, ids,
        [&](const std::string& id, const Json& snapshot) {
            job_.report("Rechnungen werden gelesen", done++, ids.size());
            BookedInvoice booked;
            booked.amounts = read_booked_amounts(snapshot, id);
            deduct(booked, id);
            use(id, snapshot, booked);
        });
}

void BookedInvoices::deduct(BookedInvoice& booked, const std::string& id)
{
    auto& amounts = booked.amounts;
    booked.has_payment_without_invoice = amounts.payments_without_invoice > 0;
    std::set<std::string> done;
    for (auto& [number, reference] : amounts.deducted_invoices) {
        if (!find_down_payment(number, id))
            number = reference;
        // A later down payment may ask for the whole work done so far, and contain the earlier ones.
        if (const auto* down_payment = find_down_payment(number, id))
            for (const auto& earlier : down_payment->deducted_invoices)
                done.insert({fold(earlier.number), fold(earlier.reference)});
    }
    for (const auto& [number, reference] : amounts.deducted_invoices) {
        const auto* down_payment = find_down_payment(number, id);
        if (!down_payment) {
            booked.has_payment_without_invoice = true;
            continue;
        }
        if (!done.insert(fold(number)).second) // it may be paid in parts
            continue;
        amounts.blockers.insert(
            amounts.blockers.end(), down_payment->blockers.begin(), down_payment->blockers.end());
        auto& deduction = booked.deductions.emplace_back(number, down_payment->rates);
        if (!amounts.total.is_negative()) // else the final invoice is taken back, and its deductions with it
            for (auto& rate : deduction.rates)
                rate = {rate.vat_rate, -rate.net, -rate.tax, -rate.gross};
    }
}

const BookedAmounts* BookedInvoices::find_down_payment(
    const std::string& number, const std::string& final_invoice)
{
    const auto row = by_number_.find(fold(number));
    if (row == by_number_.end() || row->second->id == final_invoice || !is_issued(row->second->status)
        || takes_revenue_back(row->second->type_code, row->second->variant))
        return nullptr;
    const auto& id = row->second->id;
    const auto [known, is_new] = down_payments_.try_emplace(id);
    if (is_new)
        sales::read_documents(*job_.source.documents, sales::DocumentType::INVOICE, {id},
            [&](const std::string&, const Json& snapshot) {
                known->second = read_booked_amounts(snapshot, number);
            });
    return &known->second;
}

}
