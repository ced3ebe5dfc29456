/*
 * Brings back what was stored, either as a new draft in the editor or as a file in the desktop's
 * program. For a draft the user is first asked about open changes, then the document is loaded,
 * turned into a template and handed to the editor, which is shown only if it took it. A file has
 * to pass questions of place, existence and kind in that order, and its folder is the last resort.
 */
#include "ui/contracts/stored_document.h"

#include "foundation/json_access.h"
#include "foundation/settings/mode_paths.h"
#include "pdf/letter/default_texts.h"
#include "platform/desktop.h"
#include "sales/document/document_facts.h"
#include "sales/form/form_load.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

Json build_template(const Json& document)
{
    auto draft = sales::SalesRepository::build_template_from_snapshot(document);
    // The usual introduction of a correction names an invoice that the draft does not correct.
    const auto intro = text_at(document, "texts.intro_text");
    // The kind of letter comes from the stored document and serves for both places, so the
    // introduction is fitted from the old place to the new one within the same kind. An empty
    // introduction stays empty.
    const auto kind = pdf::letter_kind(sales::document_type(document));
    if (!intro.empty())
        set_path(draft, "texts.intro_text",
            pdf::DefaultTexts().fitting(intro, pdf::text_place(draft, kind),
                pdf::LetterLanguage(text_at(document, "settings.pdf_lang")),
                pdf::text_place(document, kind)));
    return draft;
}

}

bool open_as_template(AppContext& app, const std::string& doc_type, const std::string& doc_id,
    QWidget* window, const QString& notice)
{
    // These two carry the result out of the lambda. They keep false and empty when it returns
    // early or throws.
    bool is_open = false;
    QString files;
    attempt(window, {"Fehler", "Laden als Vorlage fehlgeschlagen:\n"}, [&] {
        auto* editor = app.document_editor();
        if (!editor || !app.confirm_discard_if_needed("Als Vorlage laden"))
            return;
        // It may be the document that was just saved.
        const auto repository = app.repositories().sales_repo();
        // A missing repository is treated like a missing document: both end in the exception
        // below.
        const auto document = repository ? repository->load_document(doc_type, doc_id) : std::nullopt;
        if (!document)
            throw sales::SalesError("Snapshot für " + doc_id + " nicht gefunden");
        // The editor itself tells why it cannot open a document.
        const auto draft = build_template(*document);
        files = to_qt(sales::reminder_of_files(draft));
        is_open = editor->open_draft(draft);
    });
    if (is_open) {
        app.show_neighbour<DocumentEditorAccess>();
        app.notify(notice + files, Notice::ok);
    }
    return is_open;
}

bool open_stored_file(const std::filesystem::path& file, QWidget* window, const MissingFileText& missing)
{
    // It may lie on any server, and asking there would already tell who asks.
    if (!file.empty() && !is_own_path(file)
        && !notify_confirm("Datei außerhalb von Orvedo",
            "Die Datei liegt außerhalb der Ordner von Orvedo:\n\n" + to_qt(file)
                + "\n\nSoll sie trotzdem geöffnet werden?",
            window, {NoticeKind::warning, "Öffnen", "Abbrechen"}))
        return false;
    // With the error code a path that cannot be read counts as no file instead of throwing. An
    // empty path skips the question above and ends here too.
    std::error_code error;
    if (!std::filesystem::is_regular_file(file, error)) {
        notify_info(missing.title, missing.text, window);
        return false;
    }
    // The order matters: a file that is no known document is never handed to `open_document`. If
    // either says no, the folder is offered.
    if (platform::is_known_document(file) && platform::open_document(file))
        return true;
    if (notify_confirm("Datei nicht geöffnet",
            to_qt(file.filename()) + " lässt sich nicht direkt öffnen.\n\nSoll der Ordner gezeigt werden?",
            window, {NoticeKind::info, "Ordner zeigen", "Abbrechen"}))
        platform::show_in_folder(file);
    // False even when the folder was shown, because no program has the file.
    return false;
}

}
