#include "ui/editor/recovered.h"

#include "foundation/log.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/store/recovery_copies.h"
#include "sales/store/sales_repository.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("recovered_documents");

// It stays unsaved work, whether it changes a stored document or is a new one.
bool open_unsaved(ShownDocument& shown, const sales::RecoveryCopy& copy)
{
    const auto repository = shown.app().repositories().sales_repo();
    const bool is_stored = repository
        && repository->document_exists(
            sales::document_type(copy.snapshot), sales::snapshot_primary_id(copy.snapshot));
    if (!(is_stored ? shown.open_snapshot(copy.snapshot) : shown.open_copy(copy.snapshot)))
        return false;
    shown.mark_dirty();
    shown.keep_until_saved(copy.file);
    shown.app().show_tab(*shown.window());
    return true;
}

}

void offer_recovered_documents(ShownDocument& shown)
{
    const auto repository = shown.app().repositories().sales_repo();
    if (!repository || !repository->use_db() || shown.has_unsaved_changes())
        return;
    for (const auto& copy : sales::recovery_copies(*repository)) {
        const auto answer = notify_question("Nicht gespeichertes Dokument",
            "Das Dokument " + to_qt(sales::snapshot_primary_id(copy.snapshot))
                + " konnte zuletzt nicht gespeichert werden. Ihre Eingaben sind noch da.\n\n"
                  "Möchten Sie es öffnen und erneut speichern?",
            shown.window(), {.yes = "Öffnen", .no = "Löschen", .cancel = "Später"});
        if (answer == Answer::cancel || (answer == Answer::yes && open_unsaved(shown, copy)))
            return;
        std::error_code error;
        if (answer == Answer::no && !std::filesystem::remove(copy.file, error))
            LOG.warning("Not removed: {} ({})", from_path(copy.file), error.message());
    }
}

void remove_recovery_copies(const sales::EditorState& document)
{
    std::error_code ignored;
    for (const auto& file : document.recovery_copies)
        std::filesystem::remove(file, ignored);
}

}
