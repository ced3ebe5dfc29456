/*
 * Derives from the form and the editor's flags what the title says, whether the stored document
 * matches the form, and whether closing would lose work.
 */
#include "sales/form/editor_state.h"

#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"

#include <fmt/format.h>

namespace orvedo::sales {

std::string editor_title(const EditorForm& form, const EditorState& state)
{
    if (!state.active)
        return "Kein Dokument geöffnet";
    const auto type = form.current_doc_type == DocumentType::INVOICE
        ? get_invoice_variant_label_de(form.invoice_variant)
        : get_doc_type_label(form.current_doc_type);
    return fmt::format(
        "{} {}{}", type, form.doc_number.empty() ? "NEU" : form.doc_number, state.dirty ? " *" : "");
}

bool is_saved_state(const EditorForm& form, const EditorState& state)
{
    const auto& saved_number = form.last_saved_doc_number;
    // A document saved without a number has none to compare. Otherwise a different number in the
    // form counts as unsaved, even while dirty is not set.
    return !form.current_doc_id.empty() && !form.last_saved_snapshot_id.empty() && !state.dirty
        && (saved_number.empty() || trimmed(form.doc_number) == saved_number);
}

bool has_meaningful_unsaved_state(const EditorForm& form, const PartyForms& parties, const EditorState& state)
{
    if (!state.active || !state.dirty)
        return false;
    // Being dirty is not enough: one of these texts or a described position must be there before
    // the user is asked.
    for (const auto* text :
        {&form.current_doc_id, &form.doc_number, &parties.buyer.name, &parties.seller_profile})
        if (!trimmed(*text).empty())
            return true;
    return has_described_position(form.positions);
}

}
