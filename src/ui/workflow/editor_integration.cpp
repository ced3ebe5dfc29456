/*
 * Opens the document editor for a new document or with a follow-up drafted from an existing one.
 * Both ways first ask about unsaved work. The conversion then loads the source, checks its status,
 * builds the draft and shows the editor once it has taken the draft. The result is true only if
 * that came about.
 */
#include "ui/workflow/editor_integration.h"

#include "database/store.h"
#include "foundation/log.h"
#include "foundation/settings/named_settings.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/steps/follow_up.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("editor_integration");

// A missing repository and a missing document both give nullopt, so the caller has one case to
// handle.
std::optional<Json> load_source(AppContext& app, const sales::FollowUp& follow_up)
{
    const auto repository = app.repositories().sales_repo();
    return repository ? repository->load_document(follow_up.source_type, follow_up.source_id) : std::nullopt;
}

}

bool DocumentEditorIntegration::open_new_document(const QString& doc_type)
{
    // The order matters: without an editor the user isn't asked to discard anything.
    if (!app_.document_editor() || !app_.confirm_discard_if_needed("Neues Dokument"))
        return false;
    app_.new_invoice(doc_type, false);
    return true;
}

bool DocumentEditorIntegration::create_from_template_with_status_validation(
    const QString& source_type, const QString& source_id, const QString& target_type)
{
    // Stands outside the try block because the handler needs the target type for its message.
    sales::FollowUp follow_up{from_qt(source_type), from_qt(source_id), from_qt(target_type)};
    try {
        auto* editor = app_.document_editor();
        if (!editor || !app_.confirm_discard_if_needed("Dokument umwandeln"))
            return false;
        const auto source = load_source(app_, follow_up); // may be the document that was just saved
        if (!source) {
            LOG.error("Quell-Dokument {} {} nicht gefunden", follow_up.source_type, follow_up.source_id);
            notify_warning("Dokument nicht gefunden",
                "Das Quell-Dokument (" + source_type + " " + source_id
                    + ") konnte nicht geladen werden.\nBitte die Auswahl im Workflow aktualisieren und "
                      "erneut versuchen.");
            return false;
        }
        // Taken from the document just loaded, not from the list, whose row may be older than the
        // last change.
        const auto status = sales::document_status(*source);
        if (const auto refusal = sales::conversion_refusal(follow_up, status)) {
            LOG.error("Transformation {}({}) -> {} nicht erlaubt", follow_up.source_type, status,
                follow_up.target_type);
            notify_error("Transformation nicht möglich", to_qt(*refusal));
            return false;
        }
        // Has to be set before build_follow_up(), which receives it as part of follow_up.
        follow_up.payment_days = app_.repositories().repo()->get(settings::DUE_DAYS);
        // If the editor doesn't take the draft, the user stays in the present view.
        if (!editor->open_draft(sales::build_follow_up(*source, follow_up)))
            return false;
        LOG.info(
            "Workflow-Dokument {} aus {} im Editor geöffnet", follow_up.target_type, follow_up.source_type);
        app_.show_neighbour<DocumentEditorAccess>();
        return true;
    } catch (const std::exception& error) {
        LOG.error("Fehler bei der Umwandlung: {}", error.what());
        // Every target other than an OC is called "Rechnung" here. The QString is needed because
        // two plain character pointers can't be joined with +.
        notify_error("Fehler",
            QString(follow_up.target_type == sales::DocumentType::OC ? "AB" : "Rechnung")
                + " erstellen fehlgeschlagen: " + reason_of(error));
        return false;
    }
}

}
