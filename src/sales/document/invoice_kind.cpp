/*
 * Works out variant, title, type code and credit note flag of an invoice, in an order where each
 * step may use the one before. The variant comes first, as the title and a missing type code
 * follow from it; the flag comes last because it looks at both codes and the storno mode.
 */
#include "sales/document/invoice_kind.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

// By its key or its German label, in upper case.
const Label* find_variant(const std::string& name)
{
    const auto variant = std::ranges::find_if(INVOICE_VARIANT_LABELS_DE,
        [&](const Label& label) { return name == label.key || name == to_upper(label.text); });
    return variant == INVOICE_VARIANT_LABELS_DE.end() ? nullptr : &*variant;
}

}

InvoiceKind resolve_invoice_kind(const Json& document)
{
    const auto upper = [&](std::initializer_list<std::string_view> paths, std::string_view otherwise) {
        const auto text = first_text(document, paths);
        return to_upper(trimmed(text.empty() ? otherwise : text));
    };
    const auto* variant = find_variant(upper({"invoice.invoice_variant", "doc.invoice_variant"}, "STANDARD"));
    const auto storno_mode = upper({"invoice.storno_mode"}, "CREDIT_NOTE");

    InvoiceKind kind;
    const std::string standard_title = variant ? variant->text : "Rechnung";
    kind.title = trimmed(first_text(document, {"invoice.display_title", "doc.display_title"}));
    // A title equal to the label of the variant does not count as the user's own. For
    // DOWN_PAYMENT, "Abschlagsrechnung" is the standard title, while "Rechnung" counts as written
    // by the user.
    kind.has_own_title = !kind.title.empty() && kind.title != standard_title;
    if (kind.title.empty())
        kind.title = standard_title;

    // The type code decides just where the variant text is unknown; a document that names no
    // variant has already become STANDARD.
    kind.variant = variant ? variant->key
                           : get_invoice_variant_from_type_code(first_text(document,
                               {"invoice.invoice_type_code", "invoice.type_code", "doc.type_code"}));
    kind.type_code = trimmed(first_text(document, {"invoice.invoice_type_code", "invoice.type_code"}));
    if (kind.type_code.empty())
        kind.type_code = derive_invoice_type_code(kind.variant, storno_mode);
    // A cancellation in the mode CORRECTION is no credit note, unless its type code is 381.
    kind.is_credit_note = kind.type_code == "381" || kind.variant == "CREDIT_NOTE"
        || (kind.variant == "CANCELLATION_INVOICE" && storno_mode != "CORRECTION");
    return kind;
}

}
