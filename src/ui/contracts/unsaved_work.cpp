/*
 * Asks the user before typed work would be lost by leaving a document, a database or a team. Tabs
 * with work of their own are asked one by one, the open document separately, and the first refusal
 * stops the whole action. The functions give back the decision; the switch itself is left to the
 * caller.
 */
#include "ui/contracts/unsaved_work.h"

#include "foundation/paths.h"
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
    // The text in the focused field may not have reached its tab yet. Without this the tab could
    // report no changes and the last input would be lost.
    if (const auto* field = QApplication::focusWidget())
        finish_typing(*field->window());
    // Stops at the first tab where the user wants to stay. Tabs of the other kind count as agreed
    // without being asked.
    return std::ranges::all_of(app.neighbours<UnsavedWork>(), [&](UnsavedWork* tab) {
        return tab->is_of_document() != of_document || tab->confirm_leaving(action_name);
    });
}

bool confirm_leaving_database(AppContext& app, const QString& action_name)
{
    if (!confirm_leaving_tabs(app, action_name, false) || !app.confirm_discard_if_needed(action_name))
        return false;
    // Changes that are still there after the user agreed are the ones given up. A document that
    // was just saved has none and stays open.
    if (auto* editor = app.neighbour<DocumentEditorAccess>();
        editor && editor->document().has_unsaved_changes())
        editor->drop_document();
    return true;
}

bool confirm_leaving_team(const std::string& team_db, QWidget* parent)
{
    return notify_confirm("Ohne Team weiterarbeiten",
        "Was im Team geschrieben wurde, fehlt in der lokalen Datenbank, und seine Nummern würden dort "
        "noch einmal vergeben.\n\nMöchten Sie damit weiterarbeiten, wählen Sie nach dem Umstellen in den "
        "Einstellungen unter „System“ „DB wiederherstellen“ und dort diese Datei:\n"
            + to_qt(team_db)
            + "\n\nPDF- und XML-Dateien und Anhänge liegen in den Ordnern daneben. Kopieren Sie diese "
              "Ordner hierher:\n"
            + to_qt(get_data_dir()),
        parent, {.ok_text = "Umstellen", .cancel_text = "Abbrechen"});
}

Answer ask_about_changes(const OpenDocument& document, const QString& action_name, QWidget* window)
{
    const auto& form = document.form();
    const auto name = fmt::format("{} {}", sales::get_doc_type_label(form.current_doc_type),
        text_or(trimmed(form.doc_number), "ohne Nummer"));
    // A document that was never stored gets the question about saving even if it cannot be edited,
    // since it exists nowhere else.
    if (document.can_edit() || form.last_saved_snapshot_id.empty())
        return ask_to_save(action_name, to_qt("Es gibt ungespeicherte Änderungen.\n\n" + name), window);
    const bool lets_go = notify_confirm(action_name,
        to_qt(fmt::format("{} hat den Status „{}“ und wird nicht mehr geändert. Was Sie eingegeben haben, "
                          "geht verloren.",
            name, sales::get_status_label(form.status))),
        window, {.ok_text = "Verwerfen", .cancel_text = "Abbrechen", .loses_data = true});
    // There is nothing to save here, so the answer is never yes.
    return lets_go ? Answer::no : Answer::cancel;
}

}
