#include "ui/editor/recovered.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "sales/document/document_ids.h"
#include "sales/document/snapshot_model.h"
#include "sales/store/recovery_copies.h"
#include "sales/store/sales_repository.h"
#include "ui/editor/document_editor.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("recovered_documents");

constexpr const char* COPIES = "recovery_copies"; // of the open document, on the editor

// It stays unsaved work, whether it changes a stored document or is a new one.
bool open_unsaved(DocumentEditor& editor, const sales::RecoveryCopy& copy, bool is_stored)
{
    if (!(is_stored ? editor.open_snapshot(copy.snapshot) : editor.open_copy(copy.snapshot)))
        return false;
    editor.mark_dirty();
    keep_until_saved(editor, copy.file);
    editor.app().show_tab(editor);
    return true;
}

}

void offer_recovered_documents(DocumentEditor& editor)
{
    const auto repository = editor.app().repositories().sales_repo();
    if (!repository || !repository->use_db() || editor.has_unsaved_changes())
        return;
    for (const auto& copy : sales::recovery_copies(*repository)) {
        const auto number = sales::snapshot_primary_id(copy.snapshot);
        const bool is_stored = repository->document_exists(sales::snapshot_doc_type(copy.snapshot), number);
        const auto answer = notify_question("Nicht gespeichertes Dokument",
            "Das Dokument " + to_qt(number)
                + " konnte zuletzt nicht gespeichert werden. Ihre Eingaben sind noch da.\n\n"
                  "Möchten Sie es öffnen und erneut speichern?",
            &editor, {.yes = "Öffnen", .no = "Löschen", .cancel = "Später"});
        if (answer == Answer::cancel || (answer == Answer::yes && open_unsaved(editor, copy, is_stored)))
            return;
        std::error_code error;
        if (answer == Answer::no && !std::filesystem::remove(copy.file, error))
            LOG.warning("Not removed: {} ({})", from_path(copy.file), error.message());
    }
}

void keep_until_saved(DocumentEditor& editor, const std::filesystem::path& copy)
{
    editor.setProperty(COPIES, editor.property(COPIES).toStringList() << to_qt(copy));
}

// The user may have opened another document since: a copy goes only with its own.
void remove_recovery_copies(DocumentEditor& editor)
{
    const auto saved = editor.identity();
    for (const auto& name : editor.property(COPIES).toStringList()) {
        const auto file = to_path(from_qt(name));
        const auto snapshot = read_json_file(file).value;
        std::error_code ignored;
        if (snapshot.is_object() && sales::snapshot_primary_id(snapshot) == saved.doc_id
            && sales::snapshot_doc_type(snapshot) == saved.doc_type)
            std::filesystem::remove(file, ignored);
    }
    editor.setProperty(COPIES, {});
}

}
