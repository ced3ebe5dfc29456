/*
 * Merges document counts by vendor number with unmatched payments, which are found by the vendor's
 * IBAN.
 */
#include "finance/incoming/vendor_figures.h"

#include "finance/bank/allocations.h"
#include "finance/bank/bank_terms.h"
#include "finance/incoming/vendor_documents.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::finance {

std::map<std::string, VendorFinanceSummary> read_vendor_figures(
    const database::SQLiteStore& store, std::span<const parties::Vendor> vendors)
{
    std::map<std::string, VendorFinanceSummary> result;
    for (const auto& [number, documents] : read_vendor_documents(store)) {
        // Added up rather than assigned, in case two keys become equal once trimmed.
        auto& summary = result[trimmed(number)];
        summary.incoming_docs_count_total += documents.total;
        summary.incoming_docs_unlinked_count += documents.unlinked;
    }
    const auto payments = read_unmatched_payments(store);
    for (const auto& vendor : vendors) {
        const auto iban = normalize_bank_match_iban(vendor.iban);
        const auto found = iban.empty() ? payments.end() : payments.find(iban);
        if (found == payments.end())
            continue;
        // Reached only after a match, since result[] would otherwise create an empty entry.
        // Vendors that share an IBAN each get its full count.
        auto& summary = result[trimmed(vendor.vendor_number)];
        summary.unmatched_bank_tx_count += found->second.count;
        // The dates are compared as text; an empty one loses to any other.
        summary.last_bank_tx_date = std::max(summary.last_bank_tx_date, found->second.last_date);
    }
    return result;
}

}
