#pragma once

#include "finance/bank/vendor_candidates.h"

#include <optional>

namespace orvedo::finance {

// What a transaction tells about the vendor behind it. Only exports of DKB say enough.
struct VendorSuggestion {
    parties::Vendor prefill; // with a number that is free
    std::vector<VendorCandidate> candidates; // stored ones, the best first

    // Probably the same one: worth a question before another is made.
    const VendorCandidate* likely() const;
};
std::optional<VendorSuggestion> suggest_vendor(const database::SQLiteStore& store, const Json& transaction);

}
