#pragma once

#include "parties/vendors.h"

#include <string>
#include <vector>

namespace orvedo::ui {

// What a payment or a received document knows about a stored vendor. Only empty fields are filled in.
struct VendorEnrichment {
    struct Update {
        std::string field;
        std::string value;
    };
    struct Conflict {
        std::string label;
        std::string stored;
        std::string proposed;
    };

    std::vector<Update> updates;
    std::vector<Conflict> conflicts;
    parties::Vendor enriched; // the stored vendor with the updates

    bool empty() const { return updates.empty() && conflicts.empty(); }
    // The question whether to go on, with both lists.
    std::string question() const;
};

VendorEnrichment build_vendor_enrichment(const parties::Vendor& stored, const parties::Vendor& prefill);

}
