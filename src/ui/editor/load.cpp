#include "ui/editor/load.h"

#include "foundation/json_access.h"
#include "foundation/settings/doc_texts.h"
#include "foundation/text.h"
#include "sales/form/form_texts.h"
#include "sales/form/present_parties.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/document_number.h"
#include "ui/editor/document_settings.h"

namespace orvedo::ui {

bool show_draft(DocumentEditor& editor, const Json& snapshot)
{
    if (!editor.open_snapshot(snapshot))
        return false;
    auto form = editor.form();
    auto parties = editor.parties();
    sales::take_present_parties(editor.app().repositories().repo().get(), form, parties);
    editor.set_parties(parties, ChangedBy::program);
    // The texts of an offer do not fit its invoice; those of a template are what it was made for.
    const bool is_follow_up = flag_at(snapshot, "meta.workflow_link_context.auto_link_enabled");
    editor.change_form(
        [&](sales::EditorForm& shown) {
            shown = std::move(form);
            shown.edit_mode = false;
            if (is_follow_up)
                sales::apply_text_policy(shown, *current_doc_texts(), default_choices(editor.app()).any());
        },
        ChangedBy::program);
    if (trimmed(editor.form().doc_number).empty())
        generate_number(editor);
    // It is stored nowhere: closing it asks first.
    editor.mark_dirty();
    return true;
}

}
