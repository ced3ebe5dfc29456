/*
 * Starts, closes and fills the open document, asking about unsaved work before it is given up. A
 * draft is opened from its snapshot first; then copies of form and parties are brought up to date
 * and handed back through the document, and the number comes last.
 */
#include "ui/editor/load.h"

#include "foundation/json_access.h"
#include "foundation/settings/doc_texts.h"
#include "foundation/text.h"
#include "sales/form/form_presets.h"
#include "sales/form/form_texts.h"
#include "sales/parties/change/draft_parties.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/editor/document_number.h"
#include "ui/editor/document_settings.h"
#include "ui/editor/party_sync.h"
#include "ui/editor/save.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

void start_new_document(ShownDocument& shown)
{
    if (shown.app().confirm_discard_if_needed("Neues Dokument"))
        attempt(shown.window(), {"Neues Dokument", "Fehler bei Neu: "},
            [&] { shown.begin(shown.form().current_doc_type); });
}

bool close_open_document(ShownDocument& shown)
{
    if (!shown.has_active_document())
        return true;
    if (!confirm_leaving_tabs(shown.app(), "Dokument schließen", true))
        return false;
    if (shown.has_unsaved_changes()) {
        const auto answer = ask_about_changes(shown, "Dokument schließen", shown.window());
        if (answer == Answer::cancel)
            return false;
        // A save that reports success is not enough: if changes are still pending afterwards, the
        // document stays open.
        if (answer == Answer::yes && (!save_open_document(shown) || shown.has_unsaved_changes()))
            return false;
    }
    shown.close();
    shown.app().notify("Dokument geschlossen.", Notice::info);
    return true;
}

bool show_draft(ShownDocument& shown, const Json& snapshot)
{
    const auto choices = default_choices(shown.app());
    if (!shown.open_snapshot(snapshot))
        return false;
    // Copies, because take_present_parties changes both; the document gets them back through
    // set_parties and change_form.
    auto form = shown.form();
    auto parties = shown.parties();
    // Kept from before the update, as tell_replaced_address compares the buyer of the snapshot
    // with the stored one.
    const auto buyer = parties.buyer;
    sales::take_present_parties(shown.app().repositories().repo().get(), form, parties);
    shown.set_parties(parties, ChangedBy::program);
    // The texts of an offer do not fit its invoice; those of a template are what it was made for.
    const bool is_follow_up = flag_at(snapshot, "meta.workflow_link_context.auto_link_enabled");
    if (is_follow_up)
        tell_replaced_address(shown.app(), buyer, parties.buyer);
    shown.change_form(
        [&](sales::EditorForm& changed) {
            // This replaces the whole form, so the changes to single fields have to follow it.
            changed = std::move(form);
            changed.edit_mode = false;
            if (changed.doc_date.empty()) // a copy
                sales::date_anew(changed, choices.payment, choices.due_days);
            if (is_follow_up)
                sales::apply_text_policy(changed, *current_doc_texts(), choices.any());
        },
        ChangedBy::program);
    // A number of blanks counts as none; one that the snapshot brought along stays.
    if (trimmed(shown.form().doc_number).empty())
        generate_number(shown);
    // It is stored nowhere: closing it asks first.
    shown.mark_dirty();
    shown.count_dates();
    return true;
}

}
