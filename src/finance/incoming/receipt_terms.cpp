/*
 * Translates stored codes into the words users see, rates how complete a scanned receipt is, and
 * finds the file name to show. The functions work on the given document alone and read no
 * database.
 */
#include "finance/incoming/receipt_terms.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

#include <array>

namespace orvedo::finance {

namespace {

struct Term {
    const char* code;
    const char* text;
};
// Indexed by the value of MetadataState, so the order must follow the enum: `missing` is 1 and
// gives "Metadaten fehlen".
constexpr std::array METADATA
    = {"—", "Metadaten fehlen", "Metadaten teilweise", "Bereit für Abgleich", "Gematcht"};
constexpr Term STATUSES[] = {
    {"CAPTURED", "Erfasst"},
    {"REVIEWED", "Geprüft"},
    {"LINKED", "Verknüpft"},
    {"EXPORTED", "Exportiert"},
    {"ARCHIVED", "Archiviert"},
};

// "C:\Belege\Rechnung.pdf" was written on another system.
std::string last_segment(const std::string& path)
{
    // Both separators count on every platform, which std::filesystem would not do. The path above
    // is cut after position 9.
    const auto cut = path.find_last_of("/\\");
    const auto name = cut == std::string::npos ? path : path.substr(cut + 1);
    // A path that ends in a separator has no last segment and is returned whole.
    return name.empty() ? path : name;
}

// "Import: Rechnung_4711.xml (batch)"
std::string name_from_note(const std::string& note)
{
    for (const std::string_view prefix : {"upload:", "import:"})
        if (to_lower(note).starts_with(prefix)) {
            // The example above loses its prefix, then all from " (" on, which leaves
            // "Rechnung_4711.xml". A note without " (" is kept to its end.
            const auto rest = trimmed(note.substr(prefix.size()));
            return trimmed(rest.substr(0, rest.find(" (")));
        }
    return {};
}

}

const char* metadata_state_text(MetadataState state)
{
    return METADATA[static_cast<size_t>(state)];
}

MetadataState metadata_state(const Json& document, bool has_payment)
{
    const auto type = to_upper(trimmed_at(document, "source_type"));
    // Covers e-invoices too: "ZUGFERD_PDF" is not "PDF" and gets the dash.
    if (type != "PDF" && type != "IMAGE")
        return MetadataState::none;
    // A payment outweighs missing data, so this comes before the fields are looked at.
    if (has_payment)
        return MetadataState::matched;
    const bool has_vendor
        = !trimmed_at(document, "vendor_number").empty() || !trimmed_at(document, "vendor_name_raw").empty();
    const bool has_number = !trimmed_at(document, "invoice_number").empty();
    // A refund is negative.
    const bool has_amount
        = number_at(document, "amount_payable") != 0.0 || number_at(document, "amount_gross") != 0.0;
    if (!has_vendor && !has_number && !has_amount)
        return MetadataState::missing;
    // An amount needs a vendor or a number beside it. Vendor and number without an amount are
    // partial, and so is an amount alone.
    return has_amount && (has_vendor || has_number) ? MetadataState::ready : MetadataState::partial;
}

std::string receipt_status_text(std::string_view status)
{
    const auto code = to_upper(trimmed(status));
    for (const auto& known : STATUSES)
        if (code == known.code)
            return known.text;
    return trimmed(status);
}

std::string receipt_file_name(const Json& document, const std::string& stored_name)
{
    // The order is the preference: the note is searched last, because its name is cut out of free
    // text.
    for (const auto& name : {trimmed_at(document, "file_name"), trimmed_at(document, "source_filename"),
             name_from_note(trimmed_at(document, "note"))})
        if (!name.empty())
            return last_segment(name);
    return text_or(stored_name, "—");
}

}
