/*
 * Compares a stored vendor with proposed data and sorts the differences into updates for empty
 * fields and conflicts for filled ones. build_vendor_enrichment walks one table of fields and
 * writes the updates into a copy of the stored vendor; question() puts both lists into a text for
 * the user.
 */
#include "ui/contacts/vendor_enrichment.h"

#include "finance/bank/bank_terms.h"
#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using parties::Vendor;

// The member pointer serves for reading both vendors and for writing the result, so a new field
// needs only a row in the table below. Updates carry the name, conflicts the label.
struct EnrichedField {
    const char* name;
    const char* label;
    std::string Vendor::*member;
};
constexpr EnrichedField ENRICHED_FIELDS[] = {
    {"name", "Name", &Vendor::name},
    {"iban", "IBAN", &Vendor::iban},
    {"bic", "BIC", &Vendor::bic},
    {"bank_name", "Bankname", &Vendor::bank_name},
    {"datev_creditor_number", "DATEV Kreditor-Nr.", &Vendor::datev_creditor_number},
    {"contact_name", "Kontaktperson", &Vendor::contact_name},
    {"contact_email", "E-Mail", &Vendor::contact_email},
    {"contact_phone", "Telefon", &Vendor::contact_phone},
};

// Makes values that differ only in case or blanks count as equal, so they raise no conflict.
std::string comparable(const EnrichedField& field, const std::string& value)
{
    return field.member == &Vendor::iban ? finance::normalize_bank_match_iban(value)
                                         : to_lower(collapse_blanks(value));
}

}

std::string VendorEnrichment::question() const
{
    auto text = fmt::format("Lieferant: {} ({})\n", enriched.name, enriched.vendor_number);
    if (!updates.empty())
        text += "\nÜbernehmbare fehlende Felder:\n";
    for (const auto& update : updates)
        text += fmt::format("- {}: {}\n", update.field, update.value);
    if (!conflicts.empty())
        text += "\nKonflikte (werden NICHT automatisch überschrieben):\n";
    for (const auto& conflict : conflicts)
        text += fmt::format(
            "- {}: vorhanden='{}' | Vorschlag='{}'\n", conflict.label, conflict.stored, conflict.proposed);
    return text + "\nVendor-Dialog mit fehlenden Feldern vorbefüllen?";
}

VendorEnrichment build_vendor_enrichment(const Vendor& stored, const Vendor& prefill)
{
    VendorEnrichment result{.enriched = stored};
    const auto iban_of = [](const Vendor& vendor) { return finance::normalize_bank_match_iban(vendor.iban); };
    // Also true when the proposal has no IBAN at all: its bank data then cannot be tied to the
    // stored account.
    const bool is_other_account = !iban_of(stored).empty() && iban_of(stored) != iban_of(prefill);
    for (const auto& field : ENRICHED_FIELDS) {
        const auto proposed = trimmed(prefill.*field.member);
        const auto known = trimmed(stored.*field.member);
        const bool is_bank = field.member == &Vendor::bic || field.member == &Vendor::bank_name;
        // With IBAN A stored, IBAN B proposed and no BIC stored, the IBAN becomes a conflict and
        // the proposed BIC is dropped, as it would otherwise stand beside account A. A BIC that is
        // already stored is still compared.
        if (proposed.empty() || (known.empty() && is_bank && is_other_account))
            continue;
        if (known.empty()) {
            result.updates.push_back({field.name, proposed});
            result.enriched.*field.member = proposed;
        } else if (comparable(field, known) != comparable(field, proposed)) {
            result.conflicts.push_back({field.label, known, proposed});
        }
    }
    return result;
}

}
