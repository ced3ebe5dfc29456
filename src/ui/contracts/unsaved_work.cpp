#include "ui/contracts/unsaved_work.h"

#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/qt_text.h"

#include <QApplication>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

bool confirm_leaving_tabs(const AppContext& app, const QString& action_name, bool of_document)
{
    if (const auto* field = QApplication::focusWidget())
        finish_typing(*field->window());
    return std::ranges::all_of(app.neighbours<UnsavedWork>(), [&](UnsavedWork* tab) {
        return tab->is_of_document() != of_document || tab->confirm_leaving(action_name);
    });
}

bool confirm_leaving_database(AppContext& app, const QString& action_name)
{
    if (!confirm_leaving_tabs(app, action_name, false) || !app.confirm_discard_if_needed(action_name))
        return false;
    if (auto* editor = app.neighbour<DocumentEditorAccess>();
        editor && editor->document().has_unsaved_changes())
        editor->drop_document();
    return true;
}

Answer ask_about_changes(const OpenDocument& document, const QString& action_name, QWidget* window)
{
    const auto& form = document.form();
    const auto name = fmt::format("{} {}", sales::get_doc_type_label(form.current_doc_type),
        text_or(trimmed(form.doc_number), "ohne Nummer"));
    if (document.can_edit() || form.last_saved_snapshot_id.empty())
        return ask_to_save(action_name, to_qt("Es gibt ungespeicherte Änderungen.\n\n" + name), window);
    const bool lets_go = notify_confirm(action_name,
        to_qt(fmt::format("{} hat den Status „{}“ und wird nicht mehr geändert. Was Sie eingegeben haben, "
                          "geht verloren.",
            name, sales::get_status_label(form.status))),
        window, {.ok_text = "Verwerfen", .cancel_text = "Abbrechen", .loses_data = true});
    return lets_go ? Answer::no : Answer::cancel;
}

}
