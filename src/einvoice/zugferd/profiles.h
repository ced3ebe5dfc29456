#pragma once

#include "einvoice/model/finding.h"
#include "einvoice/model/terms.h"
#include "einvoice/zugferd/pack_store.h"

// The profiles in which a ZUGFeRD invoice can leave, and its XML in each of them.
namespace orvedo::einvoice {

inline constexpr const char* XRECHNUNG_PROFILE = "XRECHNUNG";
inline constexpr const char* USUAL_PROFILE = "EN16931";

struct ZugferdProfile {
    std::string name; // as the pack names it: "BASIC WL"
    std::string guideline_id; // stands in the XML (BT-24)
    Profile terms = Profile::en16931; // what its XML carries
    std::filesystem::path schema; // this and the rules are empty for XRECHNUNG, which has its own validator
    std::filesystem::path rules; // a compiled style sheet

    bool is_xrechnung() const;
    // MINIMUM and BASIC WL are no invoices by law.
    bool is_for_customers() const { return terms >= Profile::basic; }
};

std::vector<std::string> list_profile_options(const std::optional<PackInfo>& pack);
// By its name in any case; without one, the lowest profile. XRECHNUNG needs no entry in the pack.
std::optional<ZugferdProfile> select_profile(const PackInfo& pack, std::string_view requested);
std::optional<ZugferdProfile> profile_of_guideline(const PackInfo& pack, std::string_view guideline_id);
// The profile XRECHNUNG, which is there without any pack.
ZugferdProfile xrechnung_profile();

// What keeps the invoice from being written in this profile; the pack's own rules come later, over the XML.
Findings check_for_profile(const EInvoice& invoice, const ZugferdProfile& profile);
// Throws std::runtime_error when the profile's schema cannot be read.
std::string write_profile_xml(EInvoice invoice, const ZugferdProfile& profile);

}
