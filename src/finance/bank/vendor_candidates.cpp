/*
 * Scores the stored vendors against the counterparty of a bank transaction, by IBAN and by name,
 * and returns the best matches. The vendors are kept with their texts already normalized, so that
 * a search only has to compare strings. active_vendors builds that list at the first call and
 * again when the change journal's revision differs from the one remembered with it.
 */
#include "finance/bank/vendor_candidates.h"

#include "database/change_journal.h"
#include "finance/bank/bank_terms.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::finance {

using namespace database;

// A vendor with name and IBAN ready for comparing.
struct VendorCandidates::IndexedVendor {
    parties::Vendor vendor;
    std::string number;
    std::string name;
    std::string match_name;
    std::string match_iban;
};

namespace {

struct Reason {
    int points = 0;
    const char* code = "";
};

// Two empty texts are no match: otherwise a counterparty without an IBAN would fit each vendor
// that has none.
bool same(const std::string& a, const std::string& b)
{
    return !a.empty() && a == b;
}

// An empty text is found in any other, hence the two checks before the search.
bool one_contains_other(const std::string& a, const std::string& b)
{
    return !a.empty() && !b.empty() && (a.find(b) != std::string::npos || b.find(a) != std::string::npos);
}

}

std::vector<VendorCandidate> VendorCandidates::find_vendor_candidates_for_bank_tx(
    const Counterparty& counterparty, int limit) const
{
    const auto name = normalize_bank_match_text(counterparty.name);
    const auto iban = normalize_bank_match_iban(counterparty.iban);
    const auto raw_iban = normalize_bank_match_iban(counterparty.iban_raw);

    std::vector<VendorCandidate> candidates;
    for (const auto& entry : *active_vendors()) {
        Reason by_iban;
        // Only one of the two IBANs scores, the validated one first: if both fit, the vendor gets
        // 120 and not 230.
        if (same(iban, entry.match_iban))
            by_iban = {120, "iban_exact"};
        else if (same(raw_iban, entry.match_iban))
            by_iban = {110, "iban_raw_exact"};
        Reason by_name;
        if (same(name, entry.match_name))
            by_name = {80, "name_exact"};
        else if (one_contains_other(name, entry.match_name))
            by_name = {40, "name_partial"};

        // The points add up: validated IBAN and exact name give 200 with "iban_exact,name_exact",
        // a partial name alone gives 40. An exact name with a different IBAN, at 80, stays behind
        // an IBAN match.
        if (const int score = by_iban.points + by_name.points; score > 0) {
            const auto* comma = by_iban.points && by_name.points ? "," : "";
            candidates.push_back({entry.number, entry.name, score,
                fmt::format("{}{}{}", by_iban.code, comma, by_name.code), entry.vendor});
        }
    }
    std::ranges::stable_sort(candidates, [](const auto& a, const auto& b) {
        return a.score != b.score ? a.score > b.score : a.name < b.name;
    });
    // A limit of 0 means 5, a negative one is raised to 1.
    const size_t count = limit == 0 ? 5 : std::max(1, limit);
    if (candidates.size() > count)
        candidates.resize(count);
    return candidates;
}

std::shared_ptr<const std::vector<VendorCandidates::IndexedVendor>> VendorCandidates::active_vendors() const
{
    auto db = store_.conn();
    const std::lock_guard lock(mutex_);
    // Taken before the vendors are read: a change made meanwhile then leaves an older revision
    // beside the list, and the next call reads again.
    const auto revision = change_journal_revision(db);
    if (vendors_ && revision == revision_)
        return vendors_;

    std::vector<IndexedVendor> vendors;
    for (auto& vendor : parties::Vendors(store_).list_vendors())
        if (const auto number = trimmed(vendor.vendor_number), name = trimmed(vendor.name);
            !number.empty() || !name.empty()) {
            // Has to be done before the vendor is moved into the list, as its IBAN could be gone
            // afterwards.
            auto match_name = normalize_bank_match_text(name);
            auto match_iban = normalize_bank_match_iban(vendor.iban);
            vendors.push_back(
                {std::move(vendor), number, name, std::move(match_name), std::move(match_iban)});
        }
    vendors_ = std::make_shared<const std::vector<IndexedVendor>>(std::move(vendors));
    revision_ = revision;
    return vendors_;
}

}
