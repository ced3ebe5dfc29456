#pragma once

#include "parties/vendors.h"

#include <memory>
#include <mutex>

namespace orvedo::finance {

struct VendorCandidate {
    std::string vendor_number;
    std::string name;
    int score = 0;
    std::string match_reason;
    parties::Vendor vendor;
};
struct Counterparty {
    std::string name;
    std::string iban;
    std::string iban_raw; // as the bank's export had it, before validation
};

// Which vendor is behind a bank transaction. Matching a statement asks at each of its transactions: keep the
// object meanwhile, it reads the vendors again only when records have changed.
class VendorCandidates {
public:
    explicit VendorCandidates(const database::SQLiteStore& store) : store_(store) { }

    // The best first.
    std::vector<VendorCandidate> find_vendor_candidates_for_bank_tx(
        const Counterparty& counterparty, int limit = 5) const;

private:
    struct IndexedVendor;
    std::shared_ptr<const std::vector<IndexedVendor>> active_vendors() const;

    const database::SQLiteStore& store_;
    mutable std::mutex mutex_;
    mutable std::shared_ptr<const std::vector<IndexedVendor>> vendors_;
    mutable long long revision_ = -1;
};

}
