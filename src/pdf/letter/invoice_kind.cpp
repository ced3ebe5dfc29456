/*
 * Works out from a snapshot which kind of invoice a letter is: its variant, title, type code and
 * whether it credits. The variant's name leads, and a type code helps to find the variant only
 * when that name is unknown. For the printed type code it is the other way round: a stored one
 * wins over the one in the table.
 */
#include "pdf/letter/invoice_kind.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

namespace orvedo::pdf {

namespace {

struct Variant {
    std::string_view name;
    std::string_view alias;
    std::string_view title;
    std::string_view type_code;
};

constexpr Variant VARIANTS[] = {
    {"STANDARD", "RECHNUNG", "Rechnung", "380"},
    {"DOWN_PAYMENT", "ABSCHLAGSRECHNUNG", "Abschlagsrechnung", "326"},
    {"FINAL_INVOICE", "SCHLUSSRECHNUNG", "Schlussrechnung", "380"},
    {"CORRECTION_INVOICE", "KORREKTURRECHNUNG", "Korrekturrechnung", "384"},
    {"CANCELLATION_INVOICE", "STORNORECHNUNG", "Stornorechnung", "381"},
    {"CREDIT_NOTE", "GUTSCHRIFT", "Gutschrift", "381"},
};

// Matches the upper-case name or its German alias; the pointer leads into the constant table and
// is null for an unknown name.
const Variant* find_variant(std::string_view name)
{
    for (const auto& variant : VARIANTS)
        if (name == variant.name || name == variant.alias)
            return &variant;
    return nullptr;
}

// The way back from a code is not unique, as 380 and 381 each belong to two variants. An unknown
// or empty code gives STANDARD. Each name returned here must exist in VARIANTS, because the caller
// uses the variant found without a null check.
std::string_view variant_of_type_code(std::string_view type_code)
{
    if (type_code == "326")
        return "DOWN_PAYMENT";
    if (type_code == "381")
        return "CREDIT_NOTE";
    return type_code == "384" ? "CORRECTION_INVOICE" : "STANDARD";
}

}

InvoiceKind resolve_invoice_kind(const Json& snapshot)
{
    const auto upper = [&](std::initializer_list<std::string_view> paths, std::string_view otherwise) {
        const auto text = first_text(snapshot, paths);
        return to_upper(trimmed(text.empty() ? otherwise : text));
    };
    // A missing variant counts as STANDARD and is therefore found; only a name outside the table
    // leaves a null pointer here.
    const auto* variant = find_variant(upper({"invoice.invoice_variant", "doc.invoice_variant"}, "STANDARD"));
    const bool corrects = upper({"invoice.storno_mode"}, "CREDIT_NOTE") == "CORRECTION";

    InvoiceKind kind;
    const auto standard_title = variant ? variant->title : "Rechnung";
    kind.title = trimmed(first_text(snapshot, {"invoice.display_title", "doc.display_title"}));
    // A stored title that merely repeats the standard one is not an own title, so the heading may
    // still be translated.
    kind.has_own_title = !kind.title.empty() && kind.title != standard_title;
    if (kind.title.empty())
        kind.title = standard_title;

    if (!variant) {
        const auto hint
            = first_text(snapshot, {"invoice.invoice_type_code", "invoice.type_code", "doc.type_code"});
        variant = find_variant(variant_of_type_code(trimmed(hint)));
    }
    kind.variant = variant->name;
    const bool cancels = kind.variant == "CANCELLATION_INVOICE";

    kind.type_code = trimmed(first_text(snapshot, {"invoice.invoice_type_code", "invoice.type_code"}));
    // A cancellation in CORRECTION mode gets 384 in place of the 381 from its table row.
    if (kind.type_code.empty())
        kind.type_code = cancels && corrects ? "384" : variant->type_code;
    // The code alone is enough: a cancellation in CORRECTION mode with a stored 381 still counts
    // as a credit note.
    kind.is_credit_note = kind.type_code == "381" || kind.variant == "CREDIT_NOTE" || (cancels && !corrects);
    return kind;
}

}
