#include "ui/contracts/stored_document.h"

#include "platform/open_document.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

bool open_as_template(
    AppContext& app, const std::string& doc_type, const std::string& doc_id, QWidget* window)
{
    const auto repository = app.repositories().sales_repo();
    const auto document = repository ? repository->load_document(doc_type, doc_id) : std::nullopt;
    if (!document) {
        notify_error(
            "Als Vorlage", "Das Dokument " + to_qt(doc_id) + " konnte nicht geladen werden.", window);
        return false;
    }
    auto* editor = app.document_editor();
    if (!editor || !app.confirm_discard_if_needed("Als Vorlage laden"))
        return false;
    if (!editor->open_draft(sales::SalesRepository::build_template_from_snapshot(*document))) {
        notify_error("Als Vorlage", "Der Dokumenteditor konnte die Vorlage nicht öffnen.", window);
        return false;
    }
    app.select_tab("Dokumenteditor");
    app.notify("Dokument als Vorlage geladen", Notice::ok);
    return true;
}

void open_stored_file(const std::filesystem::path& file, QWidget* window)
{
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error)) {
        notify_info("Nicht gefunden", "Die Datei wurde nicht gefunden.", window);
        return;
    }
    if (platform::is_known_document(file) && platform::open_document(file))
        return;
    if (notify_confirm("Datei nicht geöffnet",
            to_qt(file.filename()) + " lässt sich nicht direkt öffnen.\n\nSoll der Ordner gezeigt werden?",
            window, {NoticeKind::info, "Ordner zeigen", "Abbrechen"}))
        platform::show_in_folder(file);
}

}
