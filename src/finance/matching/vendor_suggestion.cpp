/*
 * Prepares a new vendor from a bank transaction and looks for existing vendors that may be the
 * same. It works only on transactions that `is_dkb` accepts and gives nothing for others. Nothing
 * is saved here.
 */
#include "finance/matching/vendor_suggestion.h"

#include "finance/bank/bank_terms.h"
#include "finance/bank/booking_refs.h"
#include "foundation/json_access.h"

#include <fmt/format.h>

namespace orvedo::finance {

namespace {

constexpr int SAME_NAME = 80;
constexpr size_t SHORTEST_IBAN = 15;

// Deleted vendors keep their numbers.
std::string free_number(const database::SQLiteStore& store, const std::string& base)
{
    const parties::Vendors vendors(store);
    auto number = base;
    // If "X" is taken, "X-2" is tried, then "X-3", until a number is free.
    for (int next = 2; vendors.get_vendor_by_number(number); ++next)
        number = fmt::format("{}-{}", base, next);
    return number;
}

}

const VendorCandidate* VendorSuggestion::likely() const
{
    // Looks at the first candidate only, and the pointer is valid only as long as `candidates` is
    // unchanged.
    return !candidates.empty() && candidates.front().score >= SAME_NAME ? &candidates.front() : nullptr;
}

std::optional<VendorSuggestion> suggest_vendor(const database::SQLiteStore& store, const Json& transaction)
{
    const BookingRefs refs(transaction);
    if (!refs.is_dkb())
        return std::nullopt;
    const auto raw_iban = refs.raw_iban();
    VendorSuggestion suggestion;
    auto& vendor = suggestion.prefill;
    vendor.name = trimmed_at(transaction, "counterparty_name");
    vendor.iban = trimmed_at(transaction, "counterparty_iban");
    // The transaction's own IBAN goes first; the raw one fills in only when it is long enough
    // after normalising.
    if (vendor.iban.empty())
        if (const auto iban = normalize_bank_match_iban(raw_iban); iban.size() >= SHORTEST_IBAN)
            vendor.iban = iban;
    vendor.vendor_number = free_number(store, "DKB-" + text_at(transaction, "id"));
    suggestion.candidates
        = VendorCandidates(store).find_vendor_candidates_for_bank_tx({vendor.name, vendor.iban, raw_iban});
    return suggestion;
}

}
