#include "ui/editor/load.h"

#include "foundation/json_access.h"
#include "foundation/settings/doc_texts.h"
#include "foundation/text.h"
#include "sales/form/form_rules.h"
#include "sales/form/form_texts.h"
#include "ui/editor/document_editor.h"
#include "ui/editor/document_number.h"
#include "ui/editor/document_settings.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

// Without a preset of that name the seller stays as the source document has him.
void take_current_seller(DocumentEditor& editor)
{
    const auto profile = to_qt(editor.parties().seller_profile);
    auto* tab = editor.app().neighbour<PartyAccess>();
    if (tab && tab->company_names().contains(profile))
        tab->load_company_preset(profile);
}

}

bool show_draft(DocumentEditor& editor, const Json& snapshot)
{
    if (!editor.open_snapshot(snapshot))
        return false;
    take_current_seller(editor);
    // The texts of an offer do not fit its invoice; those of a template are what it was made for.
    const bool is_follow_up = flag_at(snapshot, "meta.workflow_link_context.auto_link_enabled");
    editor.change_form(
        [&](sales::EditorForm& form) {
            form.edit_mode = false;
            sales::sync_payment_from_company(form, editor.parties().company);
            if (is_follow_up)
                sales::apply_text_policy(form, *current_doc_texts(), default_choices(editor.app()).any());
        },
        ChangedBy::program);
    if (trimmed(editor.form().doc_number).empty())
        generate_number(editor);
    // It is stored nowhere: closing it asks first.
    editor.mark_dirty();
    return true;
}

}
