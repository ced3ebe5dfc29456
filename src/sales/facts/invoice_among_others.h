#pragma once

#include "sales/facts/same_job.h"
#include "sales/worth/invoice_chains.h"
#include "sales/worth/invoice_finder.h"
#include "sales/worth/invoice_worth.h"

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace orvedo::sales {

class SalesRepository;

// Of an invoice in the rows.
using Place = size_t;

// One invoice among all others, as they stand before it is issued. Repository and invoice must outlive it.
struct InvoiceAmongOthers {
    InvoiceAmongOthers(const SalesRepository& repository, const Json& invoice);
    InvoiceAmongOthers(const InvoiceAmongOthers&) = delete; // chains and finders point into the rows

    const SalesRepository& repository;
    const Json& invoice;
    ArchiveRow own;
    std::vector<std::string> customer_numbers; // his former ones, too
    std::vector<std::string> customer_names; // of today and before, folded
    std::vector<ArchiveRow> rows; // all others
    InvoiceChains chains;
    InvoiceFinder issued;
    InvoiceFinder drafts;
    std::optional<Place> named; // the issued invoice that this one corrects, cancels or credits
    std::set<std::string> of_order; // ids of those made from the same order, whoever pays them

    static std::optional<Place> find(const InvoiceFinder& numbers, const std::string& number);
    static std::optional<Place> find(const InvoiceFinder& numbers, const DeductedPayment& payment);

    // Whether it names another one at all, known or not.
    bool names_another() const;
    // What this one corrects deducts nothing any longer.
    bool is_corrected(Place place) const
    {
        return named && chains.chain_of(*named) == chains.chain_of(place);
    }

    // What stands of the named invoice. Who names a difference means the invoice that it has changed.
    Place corrected() const;

    // What an invoice comes to with all that name it, in cents.
    long long sum_of(Place chain, double ArchiveRow::*amount = &ArchiveRow::gross) const;
    // What a down payment has asked for beside the earlier ones that it contains, whether it was paid later
    // or at once.
    long long asked_by(Place chain) const;
    // Some people enter what was paid, and no number.
    std::vector<long long> deducted_without_number(const ArchiveRow& by) const;
    // Of all others, with what was paid until now.
    std::vector<InvoiceWorth> worths() const;
    // Invoices that stand and deduct something of that chain. A later down payment may contain an earlier
    // one.
    std::vector<Place> deducted_by(Place chain) const;
    // What it deducts counts still, once this invoice is issued.
    bool still_deducts(Place by) const;
    // What this invoice deducts, in cents by the chain that asked for it.
    std::map<Place, long long> deducted() const;
    std::optional<Json> load_order() const;
    // Issued invoices for the same order, to the same customer or to who pays for him. Only those that fit
    // are read: all that were made from it, and the last ones of the customer.
    std::vector<Place> of_same_order(
        const std::function<bool(Place)>& fits, JobRule belongs = is_same_order) const;

    // Ids of the last issued invoices to the same customer that fit. A counter sells to nobody in particular:
    // thousands of them tell no more.
    std::vector<std::string> last_to_customer(const std::function<bool(Place)>& fits) const;

    // What a checkout brings home of a draft that the firm has issued meanwhile lies beside it as "RE-7-2".
    bool is_of_same_draft(const ArchiveRow& row) const;
    bool is_same_customer(const ArchiveRow& row) const;
    // Also when he is stored twice: only the documents tell.
    bool may_be_same_customer(const ArchiveRow& row) const;
    // Says that an invoice went to another customer than this one; empty when it did not.
    std::string other_customer(Place place) const;
};

// What came in is the sum that was asked for, less a discount which the invoice offers.
bool is_discounted(const ArchiveRow& row, long long asked, long long cents);
// "119,00 EUR", without a sign.
std::string money(long long cents, const std::string& currency);

}
